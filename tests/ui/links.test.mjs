// A link on the pages: its row until the sound is there, then its file's, and a sound that has been deleted since.
import assert from 'node:assert/strict';
import test from 'node:test';
import { recordMethods } from '../../ui/src/backend/records.js';
import { openPage } from './app-page.mjs';

async function send(accepted, linkText = ' HTTPS://Example.org ') {
  const seen = { rows: [], sent: [] };
  const app = { state: { linkText }, findJob() {}, addError() {}, setState(patch) { Object.assign(app.state, patch); } };
  await {
    ...recordMethods,
    app,
    upsertJob: (id) => seen.rows.push(id),
    async loudly(name, args, { done }) {
      seen.sent.push([name, args]);
      if (accepted) done(null);
      return accepted ? null : undefined;
    },
  }.onSend();
  return { ...seen, left: app.state.linkText.trim() };
}

test('a link gets its row under the normalised address, a refused one stays in the field', async () => {
  const sent = [['transcribe_url', { url: 'https://example.org/' }]];
  assert.deepEqual(await send(true), { rows: ['https://example.org/'], sent, left: '' });
  assert.deepEqual(await send(false), { rows: [], sent, left: 'HTTPS://Example.org' });
});

test('of several links pasted at once none is dropped in silence', async () => {
  const sent = async (linkText) => (await send(true, linkText)).sent.length;
  assert.equal(await sent('https://a.b/x HTTP://a.b/y'), 0);
  assert.equal(await sent('https://a.b/2020/https://c.d/'), 1, 'an address may hold another one');
});

test('the screen of a link goes on with its file, whose deleted sound can be fetched again', async () => {
  const { page, problems, close } = await openPage({ allow_asset: { fails: 'видеофайл не найден' }, fetch_sound: null });
  const [link, file] = ['https://example.org/talk', '/tmp/korvel-0/links/ab/Доклад.m4a'];
  const emit = (name, payload) => page.evaluate(async (event) => {
    window.fake.emit(...event);
    await window.app.stateApplied();
  }, [name, payload]);
  try {
    await page.waitForFunction(() => window.fake.named('onboarding_status').length);
    await emit('job:start', { key: link, name: link });
    await emit('job:stage', { key: link, stage: 'download', pct: null, note: 'Скачано 12 МБ', name: 'Доклад' });
    assert.equal(await page.locator('.jhead h1').textContent(), 'Доклад');
    const foot = page.locator('footer.work');
    assert.match(await foot.textContent(), /^\s*Скачано 12 МБ/);
    assert.doesNotMatch(await page.locator('.job').textContent(), /\d ?%/);

    await emit('job:queued', { key: file, name: 'Доклад' });
    await emit('job:gone', { key: link, file });
    assert.equal(await page.evaluate(() => window.app.activeJob()?.file), file);
    await emit('job:start', { key: file, name: 'Доклад' });
    await emit('job:done', { key: file, file, link, created_at: 5, names: [], utterances: [{ start: 0, end: 1, text: 'Добрый день', speaker: null }] });

    await page.getByRole('button', { name: 'Слушать', exact: true }).click();
    await page.getByRole('button', { name: 'Скачать снова' }).click();
    assert.deepEqual(await page.evaluate(() => window.fake.named('fetch_sound')), [{ file }]);
    await emit('sound:progress', { key: file, pct: 0.4 });
    assert.match(await foot.textContent(), /40\s*Скачиваем звук/);
    await page.evaluate(() => { window.fake.replies.allow_asset = null; });
    await emit('sound:done', { key: file });
    await page.getByRole('button', { name: 'Слушать', exact: true }).waitFor();
    await emit('job:gone', { key: file });  // it was deleted while it ran
    assert.equal(await page.evaluate(() => window.app.state.screen), 'history');
    assert.deepEqual(problems, []);
  } finally {
    await close();
  }
});
