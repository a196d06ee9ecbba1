// How fast the record screen answers with a text of three hours: `./bench pages`.
import { openRecord, record, utterances } from '../tests/ui/job-page.mjs';
import { sized, value } from './measure.mjs';

const LINES = 3000;
const HOURS = 3;
const RUNS = sized(5, 1);
const GOALS = { open: 150, frame: 50, key: 50 };

const long = { key: '/media/long.mp4', file: '/media/long.mp4', title: 'Три часа', utterances: utterances(LINES), duration_sec: HOURS * 3600 };
const short = record({ title: 'Короткая', created_at: 1766000000, updated_at: 1766000000 });

const middle = (values) => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)];
const most = (values) => Math.max(...values);

/** From the click on the record's line to the first picture with its text; another record was open before. */
const openOnce = (page) => page.evaluate(async () => {
  const frame = () => new Promise((resolve) => { requestAnimationFrame(resolve); });
  const drawn = () => document.querySelectorAll('.job [data-idx]').length;
  const shown = async (name) => {
    app.goHome();
    await new Promise((resolve) => { setTimeout(resolve, 300); });
    const start = performance.now();
    [...document.querySelectorAll('.nm')].find(({ textContent }) => textContent === name).click();
    while (document.querySelector('.jhead h1')?.textContent !== name || !drawn()) await frame();
    // The frame is on its way when the task after it begins.
    await new Promise((resolve) => { requestAnimationFrame(() => setTimeout(resolve)); });
    return { start, took: performance.now() - start };
  };
  await shown('Короткая');
  const { start, took } = await shown('Три часа');
  while (drawn() < app.activeJob().transcript.length) await frame();
  return { shown: took, whole: performance.now() - start };
});

/** The nearest raw thing: the same lines as plain paragraphs of an empty page, in one piece. */
const plainText = (page) => page.evaluate(async (lines) => {
  const frame = document.createElement('iframe');
  frame.style.cssText = 'position:fixed;inset:0;width:800px;height:700px;z-index:999;font:15px/24px sans-serif';
  document.body.append(frame);
  const start = performance.now();
  frame.contentDocument.body.append(...lines.map(({ text }) => {
    const paragraph = frame.contentDocument.createElement('p');
    paragraph.textContent = text;
    return paragraph;
  }));
  await new Promise((resolve) => { requestAnimationFrame(() => setTimeout(resolve)); });
  const took = performance.now() - start;
  frame.remove();
  return took;
}, utterances(LINES));

/** Frame times while the text runs from its beginning to its end. */
const scroll = (page) => page.evaluate(async () => {
  const box = app.transcriptScrollRef.current;
  const times = [];
  const step = box.scrollHeight / 120;
  box.scrollTop = 0;
  let last = await new Promise((resolve) => { requestAnimationFrame(resolve); });
  for (let i = 1; i <= 120; i += 1) {
    box.scrollTop = step * i;
    const now = await new Promise((resolve) => { requestAnimationFrame(resolve); });
    times.push(now - last);
    last = now;
  }
  return times;
});

/** From each key in a line to the end of the frame that shows it. */
async function type(page) {
  await page.evaluate(() => {
    app.setViewMode(app.state.activeJobId, 'segments');
    window.keyTimes = [];
    document.addEventListener('keydown', () => {
      const start = performance.now();
      requestAnimationFrame(() => setTimeout(() => window.keyTimes.push(performance.now() - start)));
    }, true);
  });
  await page.waitForTimeout(1000);
  await page.locator('[data-idx="3"] p').click();
  await page.keyboard.type('Печатаем в длинной расшифровке, и буквы не ждут', { delay: 40 });
  await page.waitForTimeout(500);
  return page.evaluate(() => window.keyTimes);
}

const opened = await openRecord(long, { replies: { history_page: { items: [record(long), short], total: 2, nextCursor: null } } });
const { page } = opened;
const opens = [];
for (let i = 0; i < RUNS; i += 1) opens.push(await openOnce(page));
const plain = await plainText(page);
const frames = await scroll(page);
const keys = await type(page);
await opened.close();

value(`record of ${LINES} lines: click to text, middle of five`, middle(opens.map(({ shown }) => shown)), 'ms', GOALS.open);
value('click to text, slowest', most(opens.map(({ shown }) => shown)), 'ms', GOALS.open);
value('the same lines as plain paragraphs', plain, 'ms');
value('click to the last line being there', middle(opens.map(({ whole }) => whole)), 'ms');
value('scrolling through, longest frame', most(frames), 'ms', GOALS.frame);
value('typing, slowest key to picture', most(keys), 'ms', GOALS.key);
