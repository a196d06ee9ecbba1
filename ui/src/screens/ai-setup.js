// The dialog that connects a language model without leaving the record.
import { Dialog, newClicksOnly } from '../dialog.js';
import { announced, btn, nbsp, stepLine } from '../ds.js';
import { Z } from '../styles.js';
import { Icon, html } from '../util.js';
import { cloudBlock, localBlock, whereTiles } from './ai-connect.js';

const whereStep = (app, { where, hint, note }) => html`<p class="note lead-in">${nbsp(hint)}</p>${whereTiles(where, app.pickAiWhere, { bare: true })}
  <p class="note under">${nbsp(note)}</p>`;

const LOCAL_LEAD = 'Модель качается один раз и дальше работает без интернета. Оперативной памяти нужно примерно вдвое больше веса модели.';
const LOCAL_WARNING = 'Скорость зависит от модели и компьютера. В облаке текст расшифровки уходит выбранному сервису.';

function howStep(app, { where }) {
  if (where === 'cloud') {
    return cloudBlock(app, () => {
      app.aiSetupClose();
      app.goSettingsPage('cloud');
    });
  }
  return html`<p class="note lead-in">${nbsp(LOCAL_LEAD)}</p>${localBlock(app)}<p class="note under">${nbsp(LOCAL_WARNING)}</p>`;
}

export function renderAiSetup(app, { aiSetup, frameRadius }) {
  if (!aiSetup) return null;
  const { isFirst, steps, backLabel, nextLabel, canGoOn, lacks, onNext } = aiSetup;
  return html`<div class="shade" style=${{ zIndex: Z.aiSetup, borderRadius: frameRadius }} onClickCapture=${newClicksOnly} onClick=${(e) => {
    app.closePops();
    if (e.target === e.currentTarget) app.aiSetupClose();
    e.stopPropagation();
  }}><${Dialog} label="Нейросеть для расшифровок" initialFocus="root" onClose=${app.aiSetupClose}><div class="dialog">
    <div class="row between"><h2 class="say-h">Нейросеть для расшифровок</h2><button type="button" class="ib fill"
      title="Закрыть настройку нейросети" aria-label="Закрыть настройку нейросети" onClick=${app.aiSetupClose}>${Icon('i-x', 14)}</button></div>
    ${stepLine(steps)}
    <div class="dbody" key=${isFirst ? 'where' : 'how'}>${isFirst ? whereStep(app, aiSetup) : howStep(app, aiSetup)}</div>
    <div class="row" style=${{ gap: 10 }}>${btn(backLabel, app.aiSetupBack, { kind: 'sm' })}<span
      class="grow"></span><span class="small muted" role="status">${announced(lacks)}</span>${
      btn(nextLabel, onNext, { kind: canGoOn ? 'sm primary' : 'sm', disabled: !canGoOn })}</div>
  </div><//></div>`;
}
