// Rows of the table that ./bench prints; measure.h writes the same ones.
import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

const TRIAL = Boolean(process.env.KORVEL_BENCH_TRIAL); // as in measure.h

export const sized = (whole, inTrial) => (TRIAL ? inTrial : whole);

const figure = (value, unit) => `${value < 1000 ? Number((Math.round(value * 1000) / 1000).toPrecision(3)) : Math.round(value)} ${unit}`;

function row(what, ours, bare, ratio, goal, met) {
  const figures = ours.padStart(11) + bare.padStart(11) + ratio.padStart(8) + goal.padStart(12);
  console.log(`${what.padEnd(52)}${figures}${met ? '' : '  missed'}`.trimEnd());
  if (!met) process.exitCode = 1;
}

/** Ours beside the nearest raw thing; the goal is the highest ratio. */
export function compare(what, ours, bare, unit, goal) {
  const met = TRIAL ? [ours, bare].every(Number.isFinite) : ours / bare <= goal;
  row(what, figure(ours, unit), figure(bare, unit), (ours / bare).toFixed(2), String(goal), met);
}

/** A figure of its own; the goal is the highest value. */
export function value(what, amount, unit, goal) {
  const met = TRIAL ? Number.isFinite(amount) : goal === undefined || amount <= goal;
  row(what, figure(amount, unit), '', '', goal === undefined ? '' : `${goal} ${unit}`, met);
}

/** One that ends meanwhile has nothing more. */
const ofChildren = (pid, figure) => (String(spawnSync('pgrep', ['-P', pid]).stdout).match(/\d+/g) ?? []).map((child) => {
  try {
    return figure(child);
  } catch {
    return 0;
  }
});

/** Of a process and all that it started, its pages too, in hundredths of a second. */
export function processorTime(pid) {
  const ticks = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1].split(' ').slice(11, 15); // with its ended children
  return [...ticks.map(Number), ...ofChildren(pid, processorTime)].reduce((sum, n) => sum + n);
}

/** Of the same processes, in MB; what several share is counted once. */
export function memory(pid) {
  const own = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))[1] / 1000;
  return ofChildren(pid, memory).reduce((sum, n) => sum + n, own);
}
