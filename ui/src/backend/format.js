// Numbers of job and history payloads as the rows show them.
import { clockLabel, two } from '../util.js';

/** 3:38:12 from one hour on, else 7:05. */
export const mmss = (seconds) => clockLabel(Math.round(Number(seconds) || 0) * 1000);

/** The time of a transcript line: 07:05, 75:03. */
export function mmss0(seconds) {
  const total = Math.max(0, Math.floor(Number(seconds) || 0));
  return `${two(Math.floor(total / 60))}:${two(total % 60)}`;
}

/** How long a job took and how many times faster than real time that is. */
export function timing(payload, fallback = {}) {
  const { elapsed_sec: elapsed, duration_sec: duration } = payload;
  if (!elapsed) {
    return { transcribeTime: fallback.transcribeTime ?? null, speedFactor: fallback.speedFactor ?? null };
  }
  return {
    transcribeTime: mmss(elapsed),
    speedFactor: duration ? `${(duration / elapsed).toFixed(1).replace(/\.0$/, '')}x` : fallback.speedFactor ?? null,
  };
}

/** A mixer level in percent; anything that isn't a number is the normal level. */
export function pct200(value) {
  return typeof value === 'number' && Number.isFinite(value)
    ? Math.min(200, Math.max(0, Math.round(value)))
    : 100;
}

export const NO_LINE = 'нет интернета — жду связи';

/** Whether a download waits for the internet, be it half-way or before its first byte. */
export const waitsForLine = ({ componentError, lineGone }) => (componentError ? componentError === NO_LINE : lineGone);

export const basename = (path) => String(path || '').split(/[/\\]/).pop();

export function fmtBytes(bytes) {
  if (bytes === null || bytes === undefined) return null;
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(1).replace('.', ',')} ГБ`;
  if (bytes >= 1e6) return `${Math.round(bytes / 1e6)} МБ`;
  if (bytes >= 1e3) return `${Math.round(bytes / 1e3)} КБ`;
  return `${bytes} Б`;
}

/** What a user sees of an error: its text, cut to a length a notice can hold. */
export const errorText = (error, length = 200) => String(error?.message ?? error ?? '').slice(0, length);
