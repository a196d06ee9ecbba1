// Rows of the table that ./bench prints; measure.h writes the same ones.
const figure = (value, unit) => `${value < 1000 ? Number((Math.round(value * 1000) / 1000).toPrecision(3)) : Math.round(value)} ${unit}`;

function row(what, ours, bare, ratio, goal, met) {
  const figures = ours.padStart(11) + bare.padStart(11) + ratio.padStart(8) + goal.padStart(12);
  console.log(`${what.padEnd(52)}${figures}${met ? '' : '  missed'}`.trimEnd());
  if (!met) process.exitCode = 1;
}

/** Ours beside the nearest raw thing; the goal is the highest ratio. */
export function compare(what, ours, bare, unit, goal) {
  row(what, figure(ours, unit), figure(bare, unit), (ours / bare).toFixed(2), String(goal), ours / bare <= goal);
}

/** A figure of its own; the goal is the highest value. */
export function value(what, amount, unit, goal) {
  row(what, figure(amount, unit), '', '', goal === undefined ? '' : `${goal} ${unit}`, goal === undefined || amount <= goal);
}
