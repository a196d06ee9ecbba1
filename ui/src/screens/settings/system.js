// Pages "Память" and "Скорость".
import { announced, iconButton, linkBtn, nbsp, spinner } from '../../ds.js';
import { benchTime, benchTimes, fmtAgo, fmtBytes, plural } from '../../format.js';
import { dictationWait, shortLabelFromEntry } from '../../speech-models.js';
import { html } from '../../util.js';
import { button, card, footnote, note, section } from './parts.js';

// ---- Память --------------------------------------------------------------------------------

// id: [label, colour in the bar, note]
const AREAS = {
  ollama: ['Модели Ollama', '#b98cff', 'Скачала и держит сама Ollama'],
  calls: ['Записи созвонов и экрана', '#ff8a75', 'Звук, след мыши и правки роликов'],
  models: ['Модели распознавания', '#63c9f5'],
  transcripts: ['История записей', '#6ee09e'],
  exports: ['Расшифровки', '#8fd3a8', 'Копии, которыми владеет приложение'],
  updates: ['Установщики обновлений', '#f5c563'],
  words: ['Кэш слов', '#7fb2c9', 'Пересчитается сам, когда понадобится'],
  logs: ['Журнал', '#8a97a3'],
  bugreports: ['Баг-репорты', '#9aa8b4'],
  preview: ['Временные превью', '#6f7c88'],
};

/** Areas that hold something, largest first; the shares are of what the bar shows. */
export function storageRows({ storage, storageKnown, storageOff, storageScanning, storageBusy }) {
  const areas = (storage || []).filter((area) => area.bytes > 0).sort((a, b) => b.bytes - a.bytes);
  const isOut = (area) => storageOff.includes(area.id);
  const total = areas.reduce((sum, area) => sum + (isOut(area) ? 0 : area.bytes), 0);
  const rows = areas.map((area) => {
    const known = storageKnown.find(({ id }) => id === area.id) || {};
    const [label, color, remark] = Object.hasOwn(AREAS, area.id) ? AREAS[area.id] : [area.id, '#8a97a3'];
    const share = total ? (area.bytes / total) * 100 : 0;
    return {
      id: area.id, label, color, remark, share, out: isOut(area),
      files: area.files ? plural(area.files, 'файл', 'файла', 'файлов') : '',
      size: (area.partial ? 'не меньше ' : '') + fmtBytes(area.bytes),
      shareLabel: isOut(area) ? '' : `${Math.round(share)}%`,
      clearing: storageBusy === area.id,
      canClear: !!known.clearable && !storageScanning && !storageBusy,
      canOpen: !!(known.path || area.path),
    };
  });
  return { total, rows };
}

function storageRow(app, area) {
  const dot = area.out ? 'Вернуть в полосу' : 'Убрать из полосы';
  return html`<div class=${area.out ? 'mem out' : 'mem'} key=${area.id} style=${{ '--k': area.color }}>
    <button type="button" class="dotb" title=${dot} aria-label=${`${area.label}: ${dot.toLowerCase()}`}
      onClick=${() => app.toggleStorageArea(area.id)}><i></i></button>
    <div style=${{ minWidth: 0 }}><div class="ttl cut" title=${area.remark}>${area.label}${area.remark && html`<small>${
      area.remark}</small>`}</div>${area.files && html`<div class="cnt">${area.files}</div>`}</div>
    <span class="sz">${area.size}</span><span class="pc">${area.shareLabel}</span>
    ${area.clearing ? html`<span class="pc">…</span>` : area.canClear
      ? iconButton('Очистить', 'i-trash', () => app.clearStorage(area.id, area.label), { of: area.label }) : html`<span></span>`}
    ${area.canOpen ? iconButton('Открыть папку', 'i-folder', () => app.openStorageArea(area.id), { of: area.label }) : html`<span></span>`}
  </div>`;
}

function measuredAt({ storageScanning, storageAt }) {
  if (storageScanning) return 'Считаю…';
  return storageAt ? `Посчитано ${fmtAgo(storageAt)}` : 'Ещё не считали';
}

export function storagePage(app) {
  const { total, rows } = storageRows(app.state);
  const { storageScanning } = app.state;
  const head = html`<div class="row" style=${{ justifyContent: 'space-between', gap: 16 }}>
    <span class="ttl">Приложение занимает <b style=${{ fontWeight: 600 }}>${nbsp(fmtBytes(total))}</b></span>
    <span class="small muted" role="status">${measuredAt(app.state)}</span></div>`;
  const bar = rows.length > 0 && html`<div class="membar" style=${{ marginTop: 12 }} aria-hidden="true">${rows
    .filter((area) => !area.out)
    .map((area) => html`<i key=${area.id} style=${{ width: `${area.share}%`, background: area.color }}></i>`)}</div>`;
  if (!rows.length) {
    return [section({}, card(html`<div style=${{ padding: '14px 0' }}>${head}</div>`), footnote(storageScanning
      ? 'Считаю папки — строки появятся по мере готовности.' : 'Нажмите на стрелку рядом с заголовком, чтобы узнать, сколько занято.'))];
  }
  return [section({},
    card(html`<div style=${{ padding: '14px 0 16px' }}>${head}${bar}</div>`),
    card(rows.map((area) => storageRow(app, area))),
    footnote('Клик по кружку убирает пункт из полосы — так видно остальные, когда одна папка занимает почти всё.'),
  )];
}

export const storageHeadAction = (app) => iconButton('Посчитать заново', 'i-rotate', app.rescanStorage, {
  cls: `fill act${app.state.storageScanning ? ' busy' : ''}`,
});

// ---- Скорость ------------------------------------------------------------------------------

const MIN_BAR = 1.5;
const FULL_MARK = 99;
const GOOD = 8;
const FAIR = 1.5;

/** Each model against the recording's own length; the fastest fills its bar. */
export function benchTable({ backendModels, bench, benchRows, benchRunning, modelDownloading, modelDownloadProgress, toolDownload }) {
  const resultOf = (repo) => benchRows.find((row) => row.repo === repo)
    || (bench?.saved?.rows || []).find((row) => row.repo === repo);
  const models = backendModels.map((entry) => {
    const result = resultOf(entry.repo);
    return { entry, failed: !!result?.error, x: result && !result.error ? result.x || 0 : 0 };
  });
  const scale = Math.max(1, ...models.map(({ x }) => x));
  const widthOf = (x) => (x > 0 ? Math.max(MIN_BAR, (x / scale) * 100) : 0);
  const markAt = widthOf(1) < FULL_MARK ? widthOf(1) : null;
  const rows = models.map(({ entry, failed, x }) => {
    const loading = modelDownloading === entry.repo;
    const untested = failed ? 'не вышло' : entry.downloaded ? 'не проверяли' : 'не скачана';
    return {
      repo: entry.repo, label: shortLabelFromEntry(entry), width: widthOf(x), markAt, slow: x > 0 && x < 1, tested: x > 0, x,
      value: loading ? `Качаю ${Math.round(modelDownloadProgress || 0)}%` : x > 0 ? benchTime(60 / x) : untested,
      hint: x > 0 ? `${benchTimes(x)}× быстрее записи` : '',
      offer: !entry.downloaded && !modelDownloading && !toolDownload && !benchRunning
        ? `Скачать${entry.size_mb ? ` · ${entry.size_mb} МБ` : ''}` : '',
    };
  });
  const { phrase } = resultOf(backendModels.find(({ active }) => active)?.repo) || {};
  return { rows, referenceWidth: widthOf(1), verdict: verdictOf(rows), live: phrase > 0 ? `${dictationWait(phrase)}.` : '' };
}

function verdictOf(rows) {
  const best = rows.filter((row) => row.tested).sort((a, b) => b.x - a.x)[0];
  if (!best) return null;
  const fastest = `самая шустрая — ${best.label}, ${benchTimes(best.x)}× быстрее записи.`;
  if (best.x >= GOOD) return { tone: 'ok', text: `Быстро: ${fastest}` };
  if (best.x >= FAIR) return { tone: '', text: `Терпимо: ${fastest}` };
  return { tone: 'bad', text: 'Медленно: час записи считается дольше часа. Длинные записи лучше запускать и уходить.' };
}

const benchRow = (app, row) => html`<div class="bn" key=${row.repo} title=${row.hint}><span class="ttl cut">${row.label}</span>
  <span class="track"><i class=${row.slow ? 'slow' : ''} style=${{ width: `${row.width}%` }}></i>${row.markAt !== null
    && html`<b style=${{ left: `${row.markAt}%` }}></b>`}</span>
  <span class=${row.tested ? 'v' : 'v q'}>${row.offer
    ? linkBtn(row.offer, () => app.downloadModel(row.repo), { title: `Скачать ${row.label}` }) : row.value}</span></div>`;

function benchFoot(app, rows) {
  const { backendModels, benchRunning, benchNow, benchIndex, benchTotal } = app.state;
  if (benchRunning) {
    const progress = benchTotal ? ` — ${benchIndex} из ${benchTotal}` : '';
    return html`<span style=${{ color: 'var(--accent-text)' }}>${spinner()}</span>
      <span class="small grow" role="status">${announced(`Считаю ${benchNow}${progress}`)}</span>
      <button type="button" class="tlink" onClick=${app.benchCancel}>Остановить</button>`;
  }
  const repos = backendModels.filter((entry) => entry.downloaded).map((entry) => entry.repo);
  if (repos.length) {
    const label = rows.some((row) => row.tested) ? 'Замерить заново' : 'Замерить';
    return button(label, () => app.benchStart(repos), { kind: 'sm primary' });
  }
  return note(backendModels.length
    ? 'Мерить пока не на чем: скачайте хотя бы одну модель распознавания.' : 'Список моделей ещё не загрузился.');
}

export function benchPage(app) {
  const { backendModels, bench, benchError, benchRunning } = app.state;
  const { rows, referenceWidth, verdict, live } = benchTable(app.state);
  return [html`<section class="sec">
    <p class="dsc" style=${{ marginBottom: 14, maxWidth: 720 }}>${nbsp('Час записи на этой машине обработается за столько. Длина '
      + 'полосы — во сколько раз это быстрее самой записи. Замеряем на одном и том же '
      + `${bench?.seconds || 30}-секундном отрезке живой речи, вшитом в приложение: поэтому числа сравнимы и между моделями, `
      + 'и между машинами.')}</p>
    ${backendModels.length > 0 && card(
      html`<div class="bn" style=${{ minHeight: 36 }}><span></span><span></span>
        <span class="tiny muted" style=${{ textAlign: 'right' }}>Час записи — за</span></div>`,
      html`<div class="bn" title="Столько идёт сама запись"><span class="muted">Просто послушать</span>
        <span class="track"><i class="ref" style=${{ width: `${referenceWidth}%` }}></i></span><span class="v">1 ч</span></div>`,
      rows.map((row) => benchRow(app, row)),
    )}
    <div class="row" style=${{ margin: '16px 16px 0', gap: benchRunning ? 12 : 16, minHeight: 40 }}>
      ${!benchRunning && html`<div class="grow">${verdict && note(verdict.text, { tone: verdict.tone })}${note(live)}${
        note(benchError, { tone: 'bad', role: 'alert' })}</div>`}
      ${benchFoot(app, rows)}</div></section>`];
}
