// Stacking order of the window, and the colours of speakers and call services.

/** Everything that floats over a screen is a direct child of the frame, so that these levels compare. */
export const Z = {
  screen: 1,
  player: 20,
  patchnotes: 40,
  bug: 41,
  callsPicker: 60,
  audioFilters: 61,
  permissions: 62,
  aiSetup: 65,
  onboarding: 70,
  overWizard: 71,
  anchor: 72,
  titlebar: 75,
  confirm: 80,
  drop: 85,
  toast: 90,
  resize: 95,
};

export const SPEAKER_COLORS = ['#ff8a75', '#63c9f5', '#b98af0', '#f5c261', '#6ee7b7', '#f472b6'];

// Programs go by the name of their file or, where the system knows one, by their id.
const SERVICE_COLORS = {
  'discord.exe': '#5865F2', 'com.hnc.discord': '#5865F2',
  'ktalk.exe': '#22C1A6', 'talk.exe': '#22C1A6', 'kontur.talk.exe': '#22C1A6', 'kontur.talk': '#22C1A6',
  'zoom.exe': '#2D8CFF', 'cpthost.exe': '#2D8CFF', 'us.zoom.xos': '#2D8CFF',
  'teams.exe': '#6264A7', 'ms-teams.exe': '#6264A7', 'com.microsoft.teams': '#6264A7', 'com.microsoft.teams2': '#6264A7',
  'telemost.exe': '#FC3F1D', 'ru.yandex.desktop.telemost': '#FC3F1D',
  'sberjazz.exe': '#21A038', 'jazz.exe': '#21A038', 'ru.sberbank.jazz': '#21A038',
  'skype.exe': '#00AFF0', 'com.skype.skype': '#00AFF0',
  'telegram.exe': '#29A9EB', 'ru.keepcoder.telegram': '#29A9EB',
  'slack.exe': '#611F69', 'com.tinyspeck.slackmacgap': '#611F69',
  'webexmta.exe': '#00BCEB', 'com.cisco.webexmeetingsapp': '#00BCEB',
  'googlemeet.exe': '#00897B',
  'chrome.exe': '#4285F4', 'google-chrome': '#4285F4',
  'msedge.exe': '#0F7BC0', 'microsoft-edge': '#0F7BC0',
  'firefox.exe': '#FF7139', 'firefox': '#FF7139', 'firefox-esr': '#FF7139',
};

/** What stands for a program without an icon; `none` is the letter of one without a title. */
export const programLook = (exe, title, none) => ({
  exe, color: serviceColor(exe, title), initial: String(title || '').trim().charAt(0).toUpperCase() || none,
});

/** The colour of a program's initial: its brand's, else a hue that stays the same for the same name. */
export function serviceColor(exe, title) {
  const key = String(exe || '').toLowerCase();
  if (Object.hasOwn(SERVICE_COLORS, key)) return SERVICE_COLORS[key];
  const source = key || String(title || '');
  let hue = 0;
  for (let i = 0; i < source.length; i++) hue = (hue * 31 + source.charCodeAt(i)) % 360;
  return `hsl(${hue} 55% 52%)`;
}
