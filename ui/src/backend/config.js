// Which setting a field of the page's state stands for, and what holds without it.
import { clamp } from '../common.js';

/** A setting by its dotted path; missing and null give the default. */
export function readSetting(config, path, fallback) {
  let value = config;
  for (const part of path.split('.')) {
    value = value && typeof value === 'object' ? value[part] : undefined;
  }
  return value ?? fallback;
}

/** A mixer level in percent; anything that isn't a number is the normal level. */
export const pct200 = (value) => (Number.isFinite(value) ? clamp(Math.round(value), 0, 200) : 100);

export const isOn = (value) => Number(value) >= 0.5;
const text = (value) => String(value);
const oneOf = (...allowed) => (value, fallback) => (allowed.includes(value) ? value : fallback);

// [state field, setting, default, reading]
const FROM_CONFIG = [
  ['onbPermsRestarted', 'onboarding.perms_restarted', false, Boolean],
  ['transcribeOn', 'switches.transcription', 1, isOn],
  ['compressOn', 'switches.compression', 0, isOn],
  ['diarizeOn', 'switches.diarization', 1, isOn],
  ['savedOn', 'speakers.recognize_saved', 1, isOn],
  ['telemetry', 'telemetry.enabled', 1, isOn],
  ['device', 'model.device', 'auto', oneOf('auto', 'gpu', 'cpu')],
  ['codec', 'compression.codec', 'h265', oneOf('h264', 'h265', 'av1')],
  ['nvenc', 'compression.hardware', 1, isOn],
  ['autoInstall', 'update.auto', 1, isOn],
  ['soundsOn', 'sounds.enabled', 1, isOn],
  ['mixerMic', 'mixer.mic', 100, pct200],
  ['mixerSys', 'mixer.sys', 100, pct200],
  ['bgAnimated', 'ui.background_animation', 1, isOn],
  ['qualityDef', 'compression.height', 720, text],
  ['suffixTemplate', 'compression.suffix', '_compressed', text],
  ['namingTemplate', 'output.naming', '{date} · {name}', text],
  ['deleteSourceAfterSuccess', 'output.delete_source_after_success', 0, isOn],
  ['langMode', 'language', 'auto', oneOf('auto', 'ru', 'en')],
  ['autostartMinimized', 'ui.start_minimized', 1, isOn],
  ['watchAction', 'watch.action', 'transcribe', oneOf('transcribe', 'both', 'compress')],
  ['obsidianOn', 'integrations.obsidian.enabled', false, Boolean],
  ['obsidianPath', 'integrations.obsidian.folder', '', text],
  ['webhookOn', 'integrations.webhook.enabled', false, Boolean],
  ['webhookUrl', 'integrations.webhook.url', '', text],
  ['notionOn', 'integrations.notion.enabled', false, Boolean],
  ['notionKeyPresent', 'integrations.notion.token_present', false, Boolean],
  ['notionKeyError', 'integrations.notion.token_error', '', text],
  ['notionUrl', 'integrations.notion.parent_page', '', text],
  ['destFolder', 'output.kb_folder', '', text],
  ['aiOptTimestamps', 'ai.summary.timestamps', 1, isOn],
  ['aiOptSpeakers', 'ai.summary.speakers', 1, isOn],
  ['aiOptActions', 'ai.summary.actions', 0, isOn],
  ['aiOptAutostart', 'ai.summary.autostart', 0, isOn],
  ['aiOptSections', 'ai.summary.sections', 0, isOn],
  ['aiOptBullets', 'ai.summary.bullets', 0, isOn],
  ['aiLastCloud', 'ai.last_cloud', '', text],
  ['aiOptLang', 'ai.summary.lang', 'ru', oneOf('ru', 'en', 'auto')],
  // The statuses of dictation and calls tell these again whenever they change.
  ['dictationMode', 'dictation.mode', 'hybrid', oneOf('toggle', 'hold', 'hybrid')],
  ['dictationClipboard', 'dictation.clipboard', 1, isOn],
  ['dictationLiveInsert', 'dictation.live_insert', 0, isOn],
  ['dictationCommands', 'dictation.commands', 1, isOn],
  ['callsIndicator', 'calls.indicator', 'float', oneOf('float', 'tray')],
  ['callsAppAudioOnly', 'calls.app_audio_only', 0, isOn],
  ['callsCleanMic', 'calls.clean_mic', 1, isOn],
  ['liveFilters', 'audio.live_filters', 0, isOn],
];

/** The setting that a field is written to. */
export const settingOf = (field) => FROM_CONFIG.find(([name]) => name === field)[1];

const stateFrom = (config, settings) => Object.fromEntries(settings.map(([field, path, fallback, read]) => (
  [field, read(readSetting(config, path, fallback), fallback)])));

const destMode = (config) => oneOf('app', 'near', 'folder')(
  readSetting(config, 'output.dest'), isOn(readSetting(config, 'output.kb_enabled', 0)) ? 'folder' : 'app');

/** What the setting's switch or choice stands at; nothing for a text, which may be half typed. */
export const choiceFromConfig = (config, setting) => (setting === 'output.dest' ? { destMode: destMode(config) }
  : stateFrom(config, FROM_CONFIG.filter(([, path, , read]) => path === setting && read !== text)));

export function stateFromConfig(config) {
  const state = { ...stateFrom(config, FROM_CONFIG), destMode: destMode(config) };
  // A stored key never reaches the field: it holds only what is being typed.
  state.notionSecret = '';
  return state;
}
