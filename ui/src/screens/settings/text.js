// Pages "Расшифровка" and "Спикеры".
import { badge, linkBtn, rangeRow } from '../../ds.js';
import { modelRemark, shortLabelFromEntry } from '../../speech-models.js';
import { html } from '../../util.js';
import { LANGUAGES } from '../../vals-home.js';
import { button, card, choices, listField, percentRing, pills, row, section, switchRow } from './parts.js';

// ---- Расшифровка ---------------------------------------------------------------------------

const DEVICES = [['auto', 'Авто'], ['gpu', 'GPU'], ['cpu', 'CPU']];

function modelControl(app, entry) {
  const { lineGone, modelDownloading, modelDownloadProgress, toolDownload } = app.state;
  if (modelDownloading === entry.repo) {
    return lineGone ? html`<span class="small muted">Жду связи</span>` : percentRing(modelDownloadProgress || 0);
  }
  // One download at a time; the other rows wait for it.
  if (modelDownloading || toolDownload) return null;
  const name = shortLabelFromEntry(entry);
  if (!entry.downloaded) return button('Скачать', () => app.downloadModel(entry.repo), { title: `Скачать ${name}` });
  if (entry.active) return null;
  return [
    button('Сделать активной', () => app.activateModel(entry.repo), { title: `${name}: сделать активной` }),
    button('Удалить', () => app.deleteModel(entry.repo), { kind: 'xs quiet', title: `Удалить ${name}` }),
  ];
}

export function transcriptionPage(app) {
  const { backendModels, device, langMode, platform } = app.state;
  const devices = DEVICES.filter(([key]) => key !== 'gpu' || platform.gpuChoice);
  return [
    backendModels.length > 0 && section({}, card(backendModels.map((entry) => row({
      title: shortLabelFromEntry(entry), text: modelRemark(entry), control: modelControl(app, entry),
      wide: entry.downloaded && !entry.active,  // two buttons
      badge: entry.active && entry.downloaded && badge('активна', 'accent'),
    })))),
    section({}, card(
      row({
        title: 'Устройство',
        text: platform.gpuChoice ? 'Авто замерит скорость на первом файле и выберет само. Чтобы замерить заново, выберите «Авто» ещё раз.'
          : 'Речь распознаёт процессор: видеокарту программа в этой системе не использует.',
        control: pills('Устройство', choices(devices, device, app.setDevice)),
      }),
      row({
        title: 'Язык распознавания',
        control: listField(app, {
          kind: 'language', label: 'Язык распознавания', style: { width: 168, height: 36 },
          value: LANGUAGES.find(([key]) => key === langMode)?.[1] || 'Авто',
        }, () => choices(LANGUAGES, langMode, app.setLanguage)),
      }),
    )),
  ];
}

// ---- Спикеры -------------------------------------------------------------------------------

export function speakersPage(app) {
  const { diarizeOn, savedOn, clusterThreshold, voiceThreshold } = app.state;
  return [
    section({}, card(
      switchRow({ title: 'Разделять по спикерам', on: diarizeOn, onClick: app.toggleDiarize }),
      diarizeOn && row({
        title: 'Чёткость разделения', text: 'Выше — жёстче делит (спикеров больше), ниже — склеивает похожие.', wide: true,
        slider: rangeRow({
          label: 'Чёткость разделения', value: clusterThreshold, min: 60, max: 90,
          onInput: app.onClusterThresholdChange, onCommit: app.commitClusterThreshold,
        }),
      }),
    )),
    section({ title: 'Узнавание голосов' }, card(
      switchRow({
        title: 'Узнавать знакомые голоса', on: savedOn, onClick: app.toggleSaved,
        text: 'Имена тех, чей голос уже известен, подставятся в новых записях сами.',
      }),
      savedOn && row({
        title: 'Порог узнавания голоса', wide: true,
        text: 'Путает людей — поднимите, заводит новые имена вместо знакомых — опустите.',
        slider: rangeRow({
          label: 'Порог узнавания голоса', value: voiceThreshold, min: 50, max: 100,
          onInput: app.onVoiceThresholdChange, onCommit: app.commitVoiceThreshold,
        }),
      }),
    ), html`<p class="note" style=${{ margin: '12px 16px 0' }}>${linkBtn('Чьи голоса уже известны', app.goPeople)}</p>`),
  ];
}
