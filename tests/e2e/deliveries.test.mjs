import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import test from 'node:test';
import { Korvel } from './korvel.mjs';

const LINES = [
  { start: 0.7, end: 0.9, text: 'a', speaker: null },
  { start: 3599.9, end: 3600.2, text: 'b', speaker: 4 },
  { start: 0.7, end: 5, text: 'c', speaker: 0 },
];

test('a transcript is exported as the page holds it, and deliveries are tried', async (t) => {
  const app = await Korvel.start(t);
  const save = (fmt, more = {}) => app.call('export_transcript', {
    fmt, path: join(app.home, 'A'), utterances: LINES, names: ['Анна'],
    options: { title: 'T', durationSec: 15, withTimecodes: true, summary: null, ...more },
  });
  assert.equal(await save('txt'), join(app.home, 'A.txt'));
  assert.equal(readFileSync(join(app.home, 'A.txt'), 'utf8'), '[00:00] a\n[00:00] Анна: c\n[59:59] Спикер 5: b\n');
  assert.equal(await save('summary-md', { summary: 'Итог' }), join(app.home, 'A.md'));
  assert.equal(readFileSync(join(app.home, 'A.md'), 'utf8'), 'Итог');
  await assert.rejects(save('summary-md'), { message: 'нечего экспортировать' });
  // The picture of a recording begins a moment after its sound, and subtitles lie beside the video.
  const key = app.path('Созвоны/Урок.wav');
  app.write('transcripts/1766000000-Урок.json', JSON.stringify({ key, file: key, kind: 'call', video: '/v.mp4', video_offset_ms: 500, created_at: 1766000000 }));
  await save('srt', { key });
  assert.match(readFileSync(join(app.home, 'A.srt'), 'utf8'), /^1\n00:00:00,(199|200) /);
  await assert.rejects(save('txt', { title: 5 }), /invalid args `options`/);

  const server = createServer((request, response) => response.writeHead(204).end());
  await new Promise((done) => { server.listen(0, '127.0.0.1', done); });
  t.after(() => server.close());
  assert.equal(await app.call('webhook_test', { url: `http://127.0.0.1:${server.address().port}/x` }), 'Адрес ответил: 204');
  await assert.rejects(app.call('notion_test', { parentPage: 'x' }), { message: 'сначала сохраните ключ Notion' });
});
