// What the settings pages compute from the state, without a browser.
import assert from 'node:assert/strict';
import test from 'node:test';
import { freeSpace, micModel, watchedPrograms } from '../../ui/src/screens/settings/capture.js';
import { iconGroups } from '../../ui/src/screens/settings/icon-groups.js';
import { findPages, groupPages, pagesHere } from '../../ui/src/screens/settings/pages.js';
import { placementNote } from '../../ui/src/screens/settings/services.js';
import { benchTable, storageRows } from '../../ui/src/screens/settings/system.js';
import { byVendor } from '../../ui/src/vals-settings.js';

test('the search finds pages by their words and says which', () => {
  const search = (query) => findPages(query, pagesHere({ os: 'linux', calls: true }))?.map(({ label, hint }) => [label, hint]) ?? null;
  assert.deepEqual(search(' МИКРОФОН '), [['Микрофон и звук', 'Запись']]);
  assert.deepEqual(search('ключ'), [['Облачные', 'Нейронки · ключ']]);
  assert.deepEqual(search('горячая клавиша'), [['Горячие клавиши', 'горячая, клавиша'], ['Диктовка', 'Запись · горячая, клавиша']]);
  assert.deepEqual(search('общее'), [['Общее', '']]);
  assert.deepEqual(search('папка').map(([label]) => label), ['Общее', 'Запись экрана', 'Куда отдавать', 'Следить за папкой', 'Продвинутое']);
  assert.deepEqual([search('  '), search('ыыы')], [null, []]);
  const withoutCalls = groupPages(pagesHere({ os: 'linux', calls: false })).find((group) => group.key === 'rec');
  assert.deepEqual(withoutCalls.items.map((page) => page.key), ['audio', 'recording', 'dictation']);
});

test('free space says how long a recording may last', () => {
  const disk = { exists: true, free_gb: 120, hours: 5, quality: 'full', presets: [{ key: 'full', short: '1080p' }] };
  const text = (more) => freeSpace({ ...disk, ...more })?.text;
  assert.equal(text(), 'Свободно 120\u00a0ГБ — примерно 5 часов в\u00a01080p.');
  assert.equal(text({ exists: false }), 'Папки нет — выберите другую.');
  assert.equal(text({ exists: null }), 'Диск не отвечает.');
  assert.match(text({ hours: 0, minutes: 42.7 }), /примерно 42 минуты/);
  assert.match(text({ limit: 'app', app_free_gb: 28, app_disk: '«Система»', hours: 1 }), /на\u00a01 час: .*диске «Система», а\u00a0там свободно 28\u00a0ГБ\.$/);
  assert.equal(text({ hours: null }), undefined);
});

test('the speed table is measured against the recording itself', () => {
  const state = { bench: null, benchRows: [], backendModels: [{ repo: 'a', label: 'A — быстрая', downloaded: true }, { repo: 'b', label: 'B', size_mb: 150 }] };
  const fast = benchTable({ ...state, benchRows: [{ repo: 'a', x: 91 }] });
  assert.deepEqual([fast.rows[0].value, fast.rows[0].width, fast.referenceWidth, fast.verdict.tone], ['40 с', 100, 1.5, 'ok']);
  assert.equal(fast.rows[1].offer, 'Скачать · 150 МБ');
  assert.equal(benchTable({ ...state, toolDownload: { pct: 1 } }).rows[1].offer, '');  // one download at a time
  const slow = benchTable({ ...state, bench: { saved: { rows: [{ repo: 'a', x: 0.5 }] } } });
  assert.deepEqual([slow.rows[0].slow, slow.rows[0].width, slow.rows[0].markAt, slow.referenceWidth, slow.verdict.tone], [true, 50, null, 100, 'bad']);
  const failed = benchTable({ ...state, benchRows: [{ repo: 'a', x: 9, error: 'нет памяти' }] });
  assert.deepEqual([failed.rows[0].value, failed.verdict], ['не вышло', null]);
});

test('storage shows what takes room, and shares only of what the bar shows', () => {
  const { total, rows } = storageRows({
    storage: [{ id: 'logs', bytes: 25e6, files: 2 }, { id: 'words', bytes: 0 }, { id: 'calls', bytes: 75e6, partial: true }, { id: 'ollama', bytes: 9e9 }],
    storageKnown: [{ id: 'logs', path: '/l', clearable: true }], storageOff: ['ollama'], storageScanning: false, storageBusy: '',
  });
  assert.equal(total, 1e8);
  assert.deepEqual(rows.map((row) => [row.id, row.size, row.shareLabel, row.canClear]), [
    ['ollama', '9,0 ГБ', '', false], ['calls', 'не меньше 75 МБ', '75%', false], ['logs', '25 МБ', '25%', true],
  ]);
});

test('programs of one title are one line', () => {
  const midnight = new Date(2026, 4, 6).getTime() / 1000;
  const rows = watchedPrograms({
    iconOf: (exe) => (exe === 'cpthost' ? 'data:icon' : ''),
    state: { callsKnownApps: [{ exe: 'zoom', title: 'Zoom', rule: 'audio', snoozed_until: midnight }, { exe: 'cpthost', title: 'Zoom', rule: 'ask' },
      { exe: 'x', title: ' ', on: false, snoozed_until: midnight + 14 * 3600 + 300 }] },
  });
  assert.deepEqual(rows.map(({ exes, icon, rule, snooze, initial }) => [exes.length, icon, rule, snooze, initial]), [
    [2, 'data:icon', 'audio', 'не пишу до конца дня', 'Z'], [1, '', 'off', 'не пишу до 14:05', '?'],
  ]);
});

test('the microphone field tells what is wrong with the choice', () => {
  const rode = { id: 'r', name: 'Rode', default: true };
  const state = { onbMicDevices: [rode], onbMicPicked: '', onbMicError: '', onbMicLevel: 0.2, micMonitorSince: 0, micLastHeard: 0, platform: { os: 'linux' } };
  const mic = (more) => (({ state: name, label, stateBad }) => [name, label, stateBad])(micModel({ state: { ...state, ...more } }));
  assert.deepEqual(mic(), ['ok', 'Rode', false]);
  assert.deepEqual(mic({ onbMicDevices: null }), ['loading', 'Ищу микрофоны…', false]);
  assert.deepEqual(mic({ onbMicDevices: [] }), ['none', 'Микрофона нет', false]);
  assert.deepEqual(mic({ onbMicPicked: 'gone' }), ['missing', 'Rode · из системы', true]);
  assert.deepEqual(mic({ onbMicError: 'занят', callsRecording: true }), ['busy', 'Rode', false]);
});

test('models are grouped by vendor, the popular first; a model in half the memory warns', () => {
  const groups = byVendor(['zeta/1', 'qwen/1', 'openai/1', 'zeta/2', 'plain', '/odd']);
  assert.deepEqual(groups.map(({ label, items }) => [label, items.length]), [['OpenAI', 1], ['Qwen', 1], ['Прочие', 2], ['Zeta', 2]]);
  assert.deepEqual([placementNote({ pct: 99, total: 6.2e9 }).text, placementNote({ pct: 40, vram: 2e9, total: 6e9 }).tone, placementNote({ total: 0 })],
    ['Целиком в видеопамяти — 6,2 ГБ', 'warn', null]);
});

test('icons are found by Russian words and stand in the first fitting group', () => {
  const names = ['clock', 'key', 'key-round', 'keyboard', 'folder-clock', 'zzz'];
  const groups = (query, portion = 240) => iconGroups(names, query, portion).groups.map(({ label, items }) => [label, items]);
  assert.deepEqual(groups('Ключ '), [['Устройства и сеть', ['keyboard']], ['Замки и предупреждения', ['key', 'key-round']]]);
  assert.deepEqual(groups('clock'), [['Время', ['clock', 'folder-clock']]]);
  assert.equal(groups('').at(-1)[0], 'Прочее');
  const many = Array.from({ length: 100 }, (_, i) => `clock-${i}`);
  assert.deepEqual([iconGroups(many, '', 10).groups[0].items.length, iconGroups(many, 'clock', 10).groups[0].items.length], [10, 100]);
});
