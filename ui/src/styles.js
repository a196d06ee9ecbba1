// Stacking order, colours of speakers and call services, and the style functions the App hands to its screens.
import { C, F, R, T, cornerPop, pill, toggleKnob, toggleTrack } from './ds.js';
import { hexToRgba } from './util.js';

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
  callsPickerOverWizard: 71,
  anchor: 72,
  titlebar: 75,
  confirm: 80,
  drop: 85,
  toast: 90,
  resize: 95,
};

export const SPEAKER_COLORS = ['#ff8a75', '#63c9f5', '#b98af0', '#f5c261', '#6ee7b7', '#f472b6'];

const SERVICE_COLORS = {
  'discord.exe': '#5865F2',
  'ktalk.exe': '#22C1A6', 'talk.exe': '#22C1A6', 'kontur.talk.exe': '#22C1A6',
  'zoom.exe': '#2D8CFF', 'cpthost.exe': '#2D8CFF',
  'teams.exe': '#6264A7', 'ms-teams.exe': '#6264A7',
  'telemost.exe': '#FC3F1D',
  'sberjazz.exe': '#21A038', 'jazz.exe': '#21A038',
  'skype.exe': '#00AFF0',
  'telegram.exe': '#29A9EB',
  'slack.exe': '#611F69',
  'webexmta.exe': '#00BCEB',
  'googlemeet.exe': '#00897B',
  'chrome.exe': '#4285F4',
  'msedge.exe': '#0F7BC0',
  'firefox.exe': '#FF7139',
};

/** The colour of a program's initial: its brand's, else a hue that stays the same for the same name. */
export function serviceColor(exe, title) {
  const key = String(exe || '').toLowerCase();
  if (Object.hasOwn(SERVICE_COLORS, key)) return SERVICE_COLORS[key];
  const source = key || String(title || '');
  let hue = 0;
  for (let i = 0; i < source.length; i++) hue = (hue * 31 + source.charCodeAt(i)) % 360;
  return `hsl(${hue} 55% 52%)`;
}

export const settingsGroupStyle = {
  display: 'block', padding: '0 12px', margin: '14px 0 4px', fontSize: 11, lineHeight: '16px', fontWeight: 600,
  letterSpacing: '.06em', color: C.faint, whiteSpace: 'nowrap', userSelect: 'none',
};

export const toggleStyle = toggleTrack;
export const toggleKnobStyle = toggleKnob;
export const destOptStyle = pill;
export const popStyle = cornerPop;

export const pillTabStyle = (on) => ({
  fontSize: 20, lineHeight: '28px', fontWeight: 700, letterSpacing: '0.02em', color: on ? C.text : C.ink(0.4),
  cursor: 'pointer', transition: 'color .15s',
});

/** A label over the sliding highlight of a segmented switch. */
export const seg = (on, gap = 7) => ({
  position: 'relative', zIndex: 1, display: 'flex', alignItems: 'center', justifyContent: 'center', gap,
  padding: '11px 18px', borderRadius: R.pill, fontSize: 14, lineHeight: '20px', fontWeight: 500, whiteSpace: 'nowrap',
  userSelect: 'none', cursor: 'pointer', color: on ? C.onDeep : C.white(0.55), transition: 'color .28s cubic-bezier(.4,0,.2,1)',
});

export const jobTabStyle = (on) => ({
  flex: 1, height: 34, display: 'flex', alignItems: 'center', justifyContent: 'center', borderRadius: R.chip,
  cursor: 'pointer', background: on ? C.sel : 'transparent', color: on ? C.text : C.ink(0.5),
});

export const menuOptStyle = (active, color) => ({
  display: 'flex', alignItems: 'center', gap: 8, width: '100%', padding: '8px 10px', borderRadius: R.chip, fontSize: 13,
  lineHeight: '18px', cursor: 'pointer', color: active ? color : C.text2,
  background: active ? C.cyan(0.14) : 'var(--hb, transparent)',
});

export const optStyle = (on) => ({
  display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 10, width: '100%', padding: '7px 10px',
  margin: '1px 0', borderRadius: 7, fontSize: 15, lineHeight: '20px', whiteSpace: 'nowrap', cursor: 'pointer',
  color: on ? C.ink(0.98) : C.white(0.85), background: on ? C.cyan(0.14) : 'var(--hb, transparent)',
  fontWeight: on ? 600 : 400,
});

// The border is always one pixel; the selected card gets its second from the shadow and so never changes size.
export const jobViewCardStyle = (on) => ({
  flex: 1, display: 'flex', flexDirection: 'column', gap: 9, padding: 10, borderRadius: 14, cursor: 'pointer',
  background: on ? C.selSoft : C.sunken, border: `1px solid ${on ? C.cyan(0.85) : C.line}`,
  boxShadow: on ? `inset 0 0 0 1px ${C.cyan(0.85)},0 6px 18px ${C.cyan(0.15)}` : 'none', color: on ? C.text : C.text3,
});

export function segContentStyle(selected, color, isFirstInRun, isLastInRun, isPlaying) {
  const top = isFirstInRun ? 10 : 0;
  const bottom = isLastInRun ? 10 : 0;
  return {
    flex: 1, minWidth: 0, display: 'flex', flexDirection: 'column', gap: 4, padding: '9px 14px',
    borderRadius: `${top}px ${top}px ${bottom}px ${bottom}px`, background: hexToRgba(color, isPlaying ? 0.2 : 0.08),
    border: `1px solid ${selected ? hexToRgba(color, 0.55) : 'transparent'}`,
    boxShadow: isPlaying ? `inset 2px 0 0 ${hexToRgba(color, 0.9)}` : 'none',
    transition: 'border-color .12s,background .15s,box-shadow .15s',
  };
}

export const segRowStyle = () => ({ position: 'relative', display: 'flex', gap: 12, cursor: 'pointer' });

export const segLabelStyle = (isFirstInRun, selected, color) => ({
  ...F.body, fontWeight: 700, color, opacity: isFirstInRun || selected ? 1 : 'var(--rh, 0)', transition: `opacity ${T.fast}`,
});

export const historyChipStyle = (on) => ({
  height: 32, padding: '0 13px', borderRadius: R.pill, ...F.small, whiteSpace: 'nowrap', cursor: 'pointer',
  border: `1px solid ${on ? C.cyan(0.4) : `var(--bc, ${C.hoverUp})`}`, background: on ? C.sel : C.sunken,
  color: on ? C.text : C.text3,
});
