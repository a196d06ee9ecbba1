// A link's row must carry the address under which the program reports about it.
import assert from 'node:assert/strict';
import test from 'node:test';
import { recordMethods } from '../../ui/src/backend/records.js';

test('a link gets its row under the normalised address', () => {
  const rows = [];
  const sent = [];
  const bridge = {
    ...recordMethods,
    app: { state: { linkText: ' HTTPS://Example.org ' }, setState() {} },
    upsertJob: (id) => rows.push(id),
    loudly: (name, args) => sent.push([name, args]),
  };
  bridge.onSend();
  assert.deepEqual(rows, ['https://example.org/']);
  assert.deepEqual(sent, [['transcribe_url', { url: 'https://example.org/' }]]);
});
