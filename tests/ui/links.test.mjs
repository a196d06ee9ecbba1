// A link's row must carry the address under which the program reports about it; a refused link has none.
import assert from 'node:assert/strict';
import test from 'node:test';
import { recordMethods } from '../../ui/src/backend/records.js';

async function send(accepted) {
  const seen = { rows: [], sent: [] };
  const app = { state: { linkText: ' HTTPS://Example.org ' }, findJob() {}, setState(patch) { Object.assign(app.state, patch); } };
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
  return { ...seen, left: app.state.linkText };
}

test('a link gets its row under the normalised address, a refused one stays in the field', async () => {
  const sent = [['transcribe_url', { url: 'https://example.org/' }]];
  assert.deepEqual(await send(true), { rows: ['https://example.org/'], sent, left: '' });
  assert.deepEqual(await send(false), { rows: [], sent, left: 'HTTPS://Example.org' });
});
