// How soon the recording controls answer on the screen, and what they cost once they are closed.
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Korvel } from '../../tests/e2e/korvel.mjs';
import { gone, pointAt, press, shown } from '../../tests/e2e/panels.mjs';
import { run, xdotool } from '../../tests/e2e/programs.mjs';
import { showWindow } from '../../tests/e2e/screen.mjs';
import { processorTime, sized, value } from '../measure.mjs';

const build = process.argv[2];
const ROUNDS = sized(7, 2);
const ON_STRIP = [1000, 922];
const [LEFT, RIGHT] = [[200, 200], [1000, 200]];

const endings = [];
const t = { after: (ending) => endings.push(ending) };
const reaction = (...words) => Number(run(join(build, 'bench/bench_reaction'), ...words.flat()));
const median = (values) => values.sort((a, b) => a - b)[values.length >> 1];

async function round(app, times) {
  times.panel.push(reaction(ON_STRIP, 'key', 'F9'));
  await sleep(1500);
  await pointAt(app, 'capture', 'document.querySelector("[data-kind=window]")');
  times.picker.push(reaction(RIGHT, 'click'));
  for (const place of [RIGHT, LEFT, RIGHT]) {
    await sleep(400);
    times.highlight.push(reaction(place, 'move', place));
  }
  xdotool('click', 3);
  await shown('capture');
  await press(app, 'capture', 'Закрыть · Esc');
  await gone('capture');
  await sleep(500);
}

try {
  const app = await Korvel.start(t, { args: ['--autostart'], page: false, settings: { hotkeys: { capture: 'f9' } } });
  await showWindow(t, { colour: 'red', tone: 0, x: 50, y: 50, width: 700, height: 950 });
  await showWindow(t, { colour: 'blue', tone: 0, x: 800, y: 50, width: 700, height: 950 });
  await sleep(2000);
  const times = { panel: [], picker: [], highlight: [] };
  for (let i = 0; i < ROUNDS; i += 1) await round(app, times);
  value('capture panel after its key, the first time', times.panel.shift(), 'ms');
  value('capture panel after its key', median(times.panel), 'ms', 150);
  value('picker after the click', median(times.picker), 'ms', 250);
  value('its highlight after the pointer', median(times.highlight), 'ms', 34);
  const share = async (seconds) => {
    const before = processorTime(app.child.pid);
    await sleep(seconds * 1000);
    return (processorTime(app.child.pid) - before) / seconds;
  };
  // The web view collects its garbage then, and the covers' pages are released.
  value('processor in the 70 s after the controls close', await share(sized(70, 1)), '%');
  value('  from then on', await share(sized(20, 1)), '%', 0.5);
} finally {
  for (const ending of endings) await ending();
}
