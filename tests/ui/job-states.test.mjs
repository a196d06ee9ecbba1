// The record screen in each of its states: no errors, nothing beside the frame, every control with a name.
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import test from 'node:test';
import { resize } from './app-page.mjs';
import { editorInfo } from './editor-page.mjs';
import { AI, CHAT, KEY, SUMMARY, openRecord, utterances } from './job-page.mjs';

const AXE = new URL('../../node_modules/axe-core/axe.min.js', import.meta.url);
const LINK = 'https://video.example/1';

const tab = (name) => async (page) => {
  const opener = page.getByRole('button', { name: 'Панель записи' });
  if (await opener.isVisible() && !await page.locator('.job.drawer').count()) await opener.click();
  await page.getByRole('tab', { name }).click();
};
const emit = (...events) => (page) => page.evaluate((list) => list.forEach(([name, payload]) => fake.emit(name, payload)), events);

/** A state: what the record is, how the page gets there, and a text that must then be seen. */
const STATES = {
  'running without text': { act: emit(['job:start', { key: 'x', name: 'x.mp4' }], ['job:mode', { key: 'x', mode: 'both' }],
    ['job:stage', { key: 'x', stage: 'audio', pct: 0.2 }]), text: 'Извлекаем аудио…' },
  'streaming': { act: emit(['job:start', { key: 'x', name: 'x.mp4' }], ['job:words', { key: 'x', pct: 0.5, words: [{ text: 'первые', start: 1 }] }]),
    text: 'первые' },
  'compressing behind the names': { act: emit(['job:start', { key: 'x', name: 'x.mp4' }],
    ['job:speakers', { key: 'x', utterances: utterances(3), names: ['Анна', 'Спикер 2', 'Спикер 3'], duration_sec: 40 }],
    ['job:saved', { key: 'x', created_at: 1 }], ['job:stage', { key: 'x', stage: 'compress', pct: 0.3 }]), text: 'Текст уже можно читать и править.' },
  'a call': { record: { key: 'c', file: 'c', kind: 'call', call_app: 'Zoom', in_progress: true, utterances: [], names: [] },
    act: async (page) => {
      await emit(['call:started', { app: 'Zoom' }], ['call:line', { side: 'me', text: 'Слышно?', at: 3 }])(page);
      await page.locator('.work').getByRole('button', { name: 'Остановить' }).waitFor();
    },
    text: 'Слышно?' },
  'a call counts speech, not the silence after it': {
    record: { key: 'c', file: 'c', kind: 'call', in_progress: true, utterances: [], names: [] },
    act: emit(['call:started', {}], ['call:line', { side: 'me', text: 'Алло', at: 3, end: 4 }], ['call:line', { side: 'them', text: 'Да', at: 50, end: 53 }]),
    text: '25%' },
  'a call that was stopped, beside the next one': {
    record: { key: 'c', file: 'c', kind: 'call', in_progress: true, utterances: [], names: [] },
    act: emit(['call:started', {}], ['call:stopping', {}], ['call:started', {}],
      ['history:added', { key: 'd', file: 'd', kind: 'call', in_progress: true, created_at: 4e9, utterances: [], names: [] }]),
    text: 'Собираем расшифровку.' },
  'a recording that waits for its text': { record: { kind: 'call', text_pending: true, utterances: [], names: [] },
    act: (page) => page.getByRole('button', { name: 'Расшифровать', exact: true }).click(), text: 'Расшифровки ещё нет' },
  'a call with gaps': { record: { kind: 'call', text_pending: true }, text: 'Часть не распозналась' },
  'compressing beside a video recording': { act: emit(['job:start', { key: 'x', name: 'x.mp4' }], ['job:stage', { key: 'x', stage: 'compress', pct: 0.3 }],
    ['call:started', { video: true }]), text: 'пока идёт запись видео' },
  'transcribing beside a call': { act: emit(['job:start', { key: 'x', name: 'x.mp4' }], ['job:stage', { key: 'x', stage: 'asr', pct: 0.1 }],
    ['call:started', {}]), text: 'Пока идёт запись, уступаем ей' },
  'compressed': { record: { compress_only: true, utterances: [], names: [], compressed: '/m/a.mp4', compressed_bytes: 412e6,
    compressed_source_bytes: 2.1e9, compress_speed: 4.9 }, text: /было 2,1 ГБ.*4,9x/ },
  'compressed in vain': { record: { compress_only: true, utterances: [], names: [], compressed: '/m/a.mp4', compressed_bytes: 2e6,
    compressed_source_bytes: 1e6 }, text: 'Меньше не стало' },
  'a link that failed': { act: emit(['job:start', { key: LINK, name: 'Выпуск' }], ['job:error', { key: LINK, message: '429', code: 'youtube_bot' }]),
    text: 'Сайт просит войти' },
  'failed with a text': { act: emit(['job:start', { key: KEY }], ['job:error', { key: KEY, message: 'Диск заполнен' }]), text: 'Диск заполнен' },
  'segments': { act: (page) => page.evaluate(() => app.setViewMode(app.state.activeJobId, 'segments')), text: 'Когда сможет выйти вторая смена?' },
  'a name menu': { act: (page) => page.locator('.who').first().click(), text: 'Эту реплику говорит' },
  'speakers': { act: tab('Спикеры'), text: 'Разделить заново' },
  'export': { record: { ai: { summary: SUMMARY } }, act: tab('Экспорт'), text: 'Только конспект' },
  'no summary yet': { act: tab('Конспект'), text: 'Какой сделать конспект?' },
  'a summary': { record: { ai: { summary: SUMMARY } }, act: tab('Конспект'), text: 'Осталось открытым' },
  'a chat': { record: { ai: { chat: CHAT } }, act: tab('Чат'), text: 'Кто что обещал и к какому сроку?' },
  'no model': { replies: { ai_config: { ...AI, model: '' } }, act: tab('Чат'), text: 'Нейронка не подключена' },
  'a video': { record: { video: '/m/v.webm' }, act: (page) => page.getByRole('button', { name: 'Видео', exact: true }).click(), text: 'Сохранено',
    replies: { video_source_meta: { w: 1920, h: 1080, ms: 400000 }, video_project_get: editorInfo({
      project: { v: 2, cuts: [{ from: 9000, to: 60000 }], lanes: { zoom: [{ from: 0, to: 30000 }] } }, source: { path: '/m/v.webm', exists: true },
    }) } },
};

/** Boxes over the frame's edge, and boxes that scroll sideways. */
const overflowing = () => {
  const frame = document.querySelector('.frame').getBoundingClientRect();
  return [...document.querySelectorAll('.job *')].filter((element) => {
    const box = element.getBoundingClientRect();
    if (!box.width || element.closest('svg, .commands, .cut, .nm, .meta')) return false;
    const { overflowX } = getComputedStyle(element);
    const scrolls = ['auto', 'scroll'].includes(overflowX) && element.scrollWidth > element.clientWidth + 1;
    return scrolls || box.right > frame.right + 1 || box.left < frame.left - 1;
  }).map((element) => `${element.tagName}.${element.className}`);
};

const axe = await readFile(AXE, 'utf8');

for (const [name, { record = {}, replies, act, text }] of Object.entries(STATES)) {
  test(name, async () => {
    const { page, problems, close } = await openRecord(record, { replies });
    try {
      await act?.(page);
      for (const [width, height] of [[1360, 900], [680, 700]]) {
        await resize(page, width, height);
        assert.deepEqual(await page.evaluate(overflowing), [], `at ${width}`);
      }
      await resize(page, 1360, 900);
      await page.getByText(text).first().waitFor();
      await page.evaluate(axe);
      const found = await page.evaluate(() => window.axe.run('.frame', { rules: { 'color-contrast': { enabled: false } } }));
      assert.deepEqual(found.violations.map(({ id, nodes }) => [id, nodes[0].html.slice(0, 160)]), []);
      assert.deepEqual(problems.filter((problem) => !/404/.test(problem)), []);
    } finally {
      await close();
    }
  });
}
