// What the first-run wizard shows, worked out from the page's state.
import assert from 'node:assert/strict';
import test from 'node:test';
import { NO_LINE } from '../../ui/src/backend/system.js';
import { INITIAL_STATE } from '../../ui/src/state.js';
import { benchResult, onbRuleOf, wizardPath, wizardVals } from '../../ui/src/vals-wizard.js';

const MODELS = [
  { repo: 'dornvik/parakeet-tdt-0.6b-v3-onnx', label: 'Parakeet TDT 0.6b v3 — самая быстрая', size_mb: 600 },
  { repo: 'velmora/gigaam-v4-rnnt-onnx', label: 'GigaAM v4 — лучшее качество', praise: 'Лучший русский', size_mb: 276, active: true, recommended: true },
  { repo: 'whisper-base', label: 'Whisper base — лёгкая и быстрая', size_mb: 145 },
];
const NOTHING = { asr: false, diar: false, ffmpeg: false, ytdlp: false };
const ALL = { asr: true, diar: true, ffmpeg: true, ytdlp: true };

const actions = new Proxy({}, { get: () => () => {} });
function show(patch) {
  const state = {
    ...INITIAL_STATE, onboardingOpen: true, backendModels: MODELS, componentsStatus: NOTHING, ...patch,
    platform: { ...INITIAL_STATE.platform, os: 'linux', ...patch.platform },
  };
  return wizardVals(new Proxy({ state }, { get: (target, name) => target[name] ?? actions[name] }));
}

const mac = (features, granted, more) => wizardPath({
  ...INITIAL_STATE, onbFeatures: features, platform: { os: 'macos' },
  permissions: ['microphone', 'accessibility', 'screen'].map((id) => ({ id, granted: id === 'microphone' || granted })), ...more,
});
const keys = ({ flow }) => flow.map(({ key }) => key);

test('the way leads through the wanted features only, and refused permissions can be put off', () => {
  assert.deepEqual(keys(wizardPath({ ...INITIAL_STATE, onbFeatures: { ai: true } })), ['ai', 'done']);
  assert.deepEqual(keys(wizardPath({ ...INITIAL_STATE, onbFeatures: {} })), ['done']);
  const dictation = { dict: true };
  assert.deepEqual(keys(mac(dictation, false)), ['perm']);
  assert.deepEqual(mac(dictation, false).permissions.map(({ id }) => id), ['microphone', 'accessibility']);
  assert.deepEqual(keys(mac(dictation, false, { onbPermsSkipped: true })), ['perm', 'dict', 'done']);
  assert.deepEqual(keys(mac({ ai: true }, false)), ['ai', 'done']);
  // A step whose feature was given up gives way to the first one that is left.
  assert.equal(show({ onbStep: 'dict', onbFeatures: { ai: true } }).onbStep, 'ai');
});

test('downloads: what is missing, how far it is, what went wrong', () => {
  const row = (vals, key) => vals.onbParts.find((part) => part.key === key);
  const before = show({});
  assert.equal(before.onbDl.startLabel, 'Скачать · 485 МБ');
  assert.equal(row(before, 'asr').name, 'GigaAM v4');
  assert.deepEqual(before.onbAsr.options().map(({ label, note, size }) => [label, note, size]), [
    ['GigaAM v4', 'Лучший русский', '276 МБ'], ['Parakeet TDT 0.6b v3', 'Самая быстрая', '600 МБ'], ['Whisper base', 'Лёгкая и быстрая', '145 МБ'],
  ]);
  assert.equal(show({ onbModel: 'whisper-base' }).onbDl.startLabel, 'Скачать · 354 МБ');
  assert.equal(show({ componentsStatus: { ...ALL, ytdlp: false } }).onbDl.startLabel, 'Скачать · 17 МБ');
  assert.equal(show({ componentsStatus: ALL }).onbFeaturesNeedDl, false);

  const running = show({
    onbStep: 'done', onbDlStarted: true, componentsStatus: { ...NOTHING, ffmpeg: true }, onbDlParts: { asr: { pct: 53.6 } },
  });
  assert.deepEqual(running.onbParts.map(({ status }) => status), ['54%', 'в очереди', '', 'в очереди']);
  assert.equal(running.onbTotalPct, 40);  // 149 of 375 MB; the converter was there
  assert.equal(running.onbDlBadge.label, 'Модели · 40%');

  const failed = show({ onbStep: 'done', onbDlStarted: true, componentsStatus: { ...ALL, diar: false }, componentError: 'нет связи' });
  assert.deepEqual(failed.onbParts.map((part) => part.failed), [false, true, false, false]);
  assert.equal(failed.onbDlBadge.bad, true);
  assert.equal(failed.onbLead, 'Модели не скачались — попробуйте ещё раз.');

  const offline = show({ onbStep: 'done', onbDlStarted: true, componentError: NO_LINE, onbDlParts: { asr: { failed: true } } });
  assert.deepEqual([row(offline, 'asr').status, offline.onbDlBadge.label, offline.onbLead],
    ['ждёт связи', 'Нет интернета — жду связи', 'Модели докачаются, когда появится интернет.']);

  // Without the link downloader everything else works.
  const noLinks = show({ onbStep: 'done', onbDlStarted: true, componentsStatus: { ...ALL, ytdlp: false }, onbDlParts: { ytdlp: { failed: true } } });
  assert.equal(noLinks.onbDl.title, 'Скачалось не всё');
  assert.equal(noLinks.onbDlBadge, null);
  assert.equal(noLinks.onbTitle, 'Всё готово');
});

test('the last step tells what the desktop is about to ask, and why', () => {
  const question = (right, dict = true) => show({ onbStep: 'done', onbFeatures: { dict }, permissions: [{ id: 'accessibility', ...right }] }).onbNextQuestion;
  assert.match(question({ granted: false, can_ask: true }), /удалённом взаимодействии/);
  assert.deepEqual([question({ granted: true, can_ask: true }), question({ granted: false, can_ask: false }), question({ granted: false, can_ask: true }, false)], ['', '', '']);
});

test('the speed is that of the chosen model, and a new result replaces a stored one', () => {
  const result = (benchRows, rows = []) => benchResult({ backendModels: MODELS, benchRows, bench: { saved: { rows } } });
  const [parakeet, gigaam] = MODELS.map(({ repo }) => repo);
  assert.equal(result([]), null);
  assert.deepEqual(result([{ repo: gigaam, x: 49 }], [{ repo: gigaam, x: 2 }, { repo: parakeet, x: 90 }]),
    { title: 'Час записи — за 1 мин 13 с', text: 'GigaAM v4, в 49 раз быстрее, чем слушать.', live: '', lighter: null });
  assert.equal(result([{ repo: gigaam, error: 'нет памяти' }, { repo: parakeet, x: 22 }]).text,
    'Parakeet TDT 0.6b v3, в 22 раза быстрее, чем слушать.');
  assert.equal(result([{ repo: gigaam, x: 0.5 }]).text, 'GigaAM v4, дольше, чем слушать.');
});

test('who waits for each phrase is offered the recommended model when it is lighter', () => {
  const whisper = (repo, size_mb, more) => ({ repo, label: `${repo} — языки`, size_mb, ...more });
  const result = (phrase, small) => benchResult({
    backendModels: [whisper('turbo', 1400, { active: true }), whisper('small', 470, small), whisper('base', 145)],
    benchRows: [{ repo: 'turbo', x: 7, phrase }],
  });
  const slow = result(4.2, { recommended: true });
  assert.equal(slow.live, 'Диктовка: текст через ~4 с');
  assert.deepEqual(slow.lighter, { repo: 'small', label: 'Быстрее: small · 470 МБ' });
  assert.equal(result(4.2, { recommended: true, downloaded: true }).lighter.label, 'Быстрее: small');
  assert.equal(result(0.3, { recommended: true }).live, 'Диктовка: текст сразу');
  assert.equal(result(0.3, { recommended: true }).lighter, null);
  assert.equal(result(4.2).lighter, null);
});

test('one call rule for all programs, or none while they disagree', () => {
  const programs = (...rules) => ({ onbCallRule: '', callsTrigger: 'ask', callsKnownApps: rules.map((rule) => ({ on: rule !== 'off', rule })) });
  assert.equal(onbRuleOf(programs('ask', 'audio')), null);
  assert.equal(onbRuleOf({ ...programs('ask', 'audio'), onbCallRule: 'video' }), 'video');
  assert.equal(onbRuleOf(programs('audio', 'off')), 'audio');
  assert.equal(onbRuleOf({ ...programs(), callsTrigger: 'auto' }), 'audio');
});

test('no graphics card is promised where the system computes on the processor', () => {
  const line = (patch) => show(patch).onbDeviceLine;
  const gpu = { name: 'Intel(R) Core(TM) i7-12700H CPU @ 2.30GHz' };
  assert.match(line({ platform: { gpuChoice: false }, onboarding: { gpu } }), /^Распознаёт процессор: Intel Core i7-12700H\. /);
  assert.match(line({ platform: { gpuChoice: true }, onbHw: { gpu: 'GeForce RTX 4070' } }), /^Видеокарта: GeForce RTX 4070\. /);
  assert.match(line({ platform: { gpuChoice: false }, onboarding: { gpu: { name: '' } } }), /^Видеокарту определить не удалось/);
});
