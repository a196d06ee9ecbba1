// The main page's one road to the back end: events in, commands out.
import { assistantMethods } from './backend/assistant.js';
import { captureMethods } from './backend/capture.js';
import { eventMethods } from './backend/events.js';
import { historyMethods } from './backend/history.js';
import { mediaMethods } from './backend/media.js';
import { recordMethods } from './backend/records.js';
import { startMethods } from './backend/start.js';
import { systemMethods } from './backend/system.js';
import { errorText } from './format.js';
import { addMethods } from './methods.js';

const METHODS = [
  startMethods, eventMethods, historyMethods, recordMethods, mediaMethods, captureMethods, assistantMethods, systemMethods,
];

export class Backend {
  constructor(app, api) {
    this.app = app;
    this.dialog = api.dialog;
    this.opener = api.opener;
    this.webview = api.webview;
    this.fileUrl = (path, scheme) => api.fileUrl(path, scheme);
    this.invoke = (name, args = {}) => api.invoke(name, args);
    this.listen = (event, handler) => api.listen(event, handler);

    this._configWrite = null;
    this._askedIcons = new Set();
    this._hlsLoad = null;
    this._heldFiles = null;  // that the next question is about
    this._askedFiles = null;
    this._historyLoading = false;
    this._headSyncing = false;
    this._headSyncAt = 0;
    this._searches = 0;
    this._historyWrites = new Map();
    this._voicesTold = new Map();
    this._dragsFiles = false;
    this._scansEnded = 0;
    addMethods(this, METHODS);
  }

  attach() {
    this.subscribe();
    this.syncUpdateStatus();
    this.loadInitial();
  }

  /** A read in the background: a failure leaves the state as it was and gives null. */
  async quietly(name, args, toPatch) {
    try {
      const reply = await this.invoke(name, args);
      const patch = toPatch && toPatch(reply);
      if (patch) this.app.setState(patch);
      return reply;
    } catch {
      return null;
    }
  }

  /** What the user asked for: a failure is shown and gives undefined. */
  async loudly(name, args, { label = '', length = 200, done, failed } = {}) {
    let reply;
    try {
      reply = await this.invoke(name, args);
    } catch (error) {
      if (failed) failed(error);
      this.app.addError(label + errorText(error, length));
      return undefined;
    }
    if (done) done(reply);
    return reply;
  }

  /** Paths chosen in the system's dialog; none when it was closed. */
  async pick(options, label = '') {
    try {
      const chosen = await this.dialog.open(options);
      return (Array.isArray(chosen) ? chosen : [chosen]).filter(Boolean);
    } catch (error) {
      this.app.addError(label + errorText(error));
      return [];
    }
  }
}
