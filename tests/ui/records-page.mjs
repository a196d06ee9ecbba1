// The page with one record of two voices, and a scripted back end.
import assert from 'node:assert/strict';
import { openPage } from './app-page.mjs';

export const CREATED = 1766700000;
export const RECORD = {
  key: '/m/a.mp4', file: '/m/a.mp4', created_at: CREATED, updated_at: CREATED, names: ['Анна', 'Спикер 2'], duration_sec: 3725,
  utterances: [{ start: 0, end: 5, text: 'раз', speaker: 0 }, { start: 600, end: 610, text: 'два', speaker: 1 },
    { start: 3700, end: 3725, text: 'три', speaker: 1 }],
};
export const HISTORY = { items: [RECORD], total: 1, nextCursor: null };

/** Rows with a member that stands neither in their record nor in their run: their next change would lose it. */
const madeByHand = (page) => page.evaluate(async () => {
  const { rowOf } = await import('/src/backend/rows.js');
  const text = (row) => JSON.stringify(Object.entries(row).sort());
  return app.state.jobs.filter((row) => text(row) !== text(rowOf(row.record, row.run))).map(({ id }) => id);
});

export async function withPage(replies, work) {
  const tools = await openPage({ history_page: HISTORY, ...replies });
  try {
    await tools.page.waitForFunction(() => app.state.jobs.length || fake.replies.history_page.total === 0);
    await work(tools.page, tools);
    assert.deepEqual(await madeByHand(tools.page), []);
    assert.deepEqual(tools.problems.filter((text) => !/404|aurora|favicon/.test(text)), []);
  } finally {
    await tools.close();
  }
}

export const saved = (page) => page.waitForFunction(() => app.state.jobs[0].saveState === 'saved');
