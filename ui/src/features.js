// Parts of the interface that wait for their back end. A hidden part asks the back end for nothing.
// In an ordinary browser, on sample data, everything is shown.
import { IS_NATIVE } from './util.js';

/** The tab "Планы" of the release notes: votes for planned features. */
export const PLANS_TAB = false;

const READY = {
  audio: true,        // microphone choice, levels, filters
  calls: true,        // call recording
  recording: true,    // screen recording
  dictation: true,    // voice input and the global keys
  assistant: true,    // summaries and the AI chat
  video: true,        // the editor of a record's video
};

export const featureOn = (name) => !IS_NATIVE || READY[name];
