// The language model's blocks beside a record: the summary, the chat, and what the model is doing.
import { btn, chip, divider, iconBox, iconButton, linkBtn, mark, nbsp, opt, progressBar, segmentBar, toggle } from '../ds.js';
import { plainText, renderMarkdown } from '../md.js';
import { Component, Icon, PromptIcon, html, tint } from '../util.js';
import { isOpen, stopGlyph } from './parts.js';

const TIMECODE_NOTE = 'Время в ответе ведёт к этому месту записи.';

/** A finished answer is parsed once, not with every drawing of the page. */
class Answer extends Component {
  shouldComponentUpdate({ text }) { return text !== this.props.text; }
  render({ text }) { return html`<div class="md">${renderMarkdown(text)}</div>`; }
}

const promptIcon = (app, { icon, color }, size) => PromptIcon(icon, size, 2, app.state.lucide, color && { color }, app.loadLucide);

const errorLine = ({ error }) => error && html`<p class="aierror" role="alert">${Icon('i-alert', 14, 2.4)}<span>${nbsp(error)}</span></p>`;

const connect = (app, { connectLabel }) => html`<div class="say connect">${iconBox('i-sparkle', { size: 24 })}
  <h2 class="cap">Нейронка не подключена</h2><p class="muted">${nbsp('Подключите её — она соберёт конспект и ответит на вопросы о записи.')}</p>
  ${btn(connectLabel, app.openAiSetup, { kind: 'sm primary' })}</div>`;

const connectFoot = (app, { connectLabel }) => btn(connectLabel, app.openAiSetup, { kind: 'sm primary wide', icon: 'i-sparkle' });

const stopButton = (app) => btn('Остановить', app.cancelAi, { kind: 'sm wide', icon: stopGlyph() });

// ---- the thinking block ----------------------------------------------------------------------

/** While the answer grows, that alone shows that something goes on: nothing has to turn beside it. */
const stepMark = (running, writes) => (!running || writes ? Icon(running ? 'i-pencil' : 'i-check', 13, 2.4)
  : Icon('i-spinner', 13, 2.4, 'none', 'currentColor', null, 'spin'));

const stepRow = (app, step, writes) => html`<div class=${step.running ? 'tstep act' : 'tstep'} key=${step.key}>${
  stepMark(step.running, writes)}<span class="grow">${
  step.label}</span><span class="tm" ref=${step.running ? app.aiStepClockRef : undefined}>${step.time}</span></div>`;

const THOUGHTS = { class: 'thoughts', tabIndex: 0, role: 'region', 'aria-label': 'Рассуждения модели' };

/** The elements behind `thinkRef`, the clocks and the answer stay empty: the page writes into them directly. */
function thinking(app, run) {
  return html`<div class="think"><button type="button" class="hd" aria-expanded=${run.open} onClick=${app.toggleAiThought}>${
    Icon('i-sparkle', 15)}<span class="grow"><span class=${run.answers ? 'muted' : 'thinking-shimmer'}>${run.title}</span></span><span class="tiny muted nums"
    ref=${app.aiClockRef}>${run.clock}</span>${Icon(run.open ? 'i-chevup' : 'i-chevd', 13, 2.4)}</button>
    ${run.open && html`${run.request && html`<p class="tiny muted asked">${run.request}</p>`}
      ${run.plan && html`<p class="tiny muted asked">${nbsp(run.plan)}</p>`}
      ${run.steps.map((step) => stepRow(app, step, run.answers))}
      ${run.thinks && html`<div ...${THOUGHTS} ref=${app.thinkRef}></div>`}`}
    ${run.pct !== null && html`${progressBar(run.pct, {
    role: 'progressbar', 'aria-label': 'Ход работы', 'aria-valuemin': 0, 'aria-valuemax': 100, 'aria-valuenow': run.pct,
  })}`}${run.note && html`<p class="tiny muted">${nbsp(run.note)}</p>`}</div>`;
}

const stream = (app) => html`<div class="md stream" key="stream" ref=${app.aiStreamRef}></div>`;

const lastRun = (app, run) => run && html`<div class="lastrun"><button type="button" class="tlink tiny" aria-expanded=${run.open}
    onClick=${app.toggleAiLastRun}>${Icon('i-sparkle', 13)}${run.title}${Icon(run.open ? 'i-chevup' : 'i-chevd', 12, 2.4)}</button>
  ${run.open && html`<div class="think">${run.request && html`<p class="tiny muted">${run.request}</p>`}${
  run.plan && html`<p class="tiny muted">${nbsp(run.plan)}</p>`}${run.steps.map((step) => stepRow(app, step))}${
  run.think && html`<div ...${THOUGHTS}>${run.think}</div>`}</div>`}</div>`;

// ---- summary ---------------------------------------------------------------------------------

const promptChoice = (app, prompt) => html`<button type="button" key=${prompt.id} class=${prompt.on ? 'pick on' : 'pick'} aria-pressed=${prompt.on}
  onClick=${prompt.onClick}><span class="pico" style=${{ background: tint(prompt.color) }}>${promptIcon(app, prompt, 15)}</span><span
  class="grow">${prompt.title}</span>${mark(prompt.on, 12)}</button>`;

function choice(app, { prompts, own, onOwn, keep, languages, autostart }) {
  return html`<h2 class="ask">Какой сделать конспект?</h2>
    ${prompts.map((prompt) => promptChoice(app, prompt))}
    <textarea class="input own" rows="2" aria-label="Конспект своими словами" placeholder="Или опишите своими словами" value=${own}
      onInput=${onOwn}></textarea>
    <section class="sec"><h3 class="cap">Что оставить</h3><div class="chips">${
  keep.map(({ key, label, on, onClick }) => chip(label, onClick, { key, on }))}</div></section>
    <section class="sec"><div class="pair wrap"><span>Язык</span>${segmentBar(languages, { label: 'Язык конспекта', role: 'group' })}</div>
      <div class="pair auto"><span>Делать сразу после расшифровки</span>${toggle({
    on: autostart, label: 'Делать конспект сразу после расшифровки', onClick: () => app.toggleAiOpt('aiOptAutostart'),
  })}</div></section>`;
}

const startButton = ({ onStart }) => btn('Сделать конспект', onStart, { kind: 'sm primary wide', icon: 'i-sparkle' });

const isSummarising = ({ run }) => run?.kind === 'summary';

const pieceCard = (app, piece) => piece && html`<section class="result" aria-label="Новый конспект"><h3>Новый конспект не дописан</h3>
  <p class="small t3">${nbsp('Прежний на месте, ниже.')}</p><div class="row">${btn('Заменить прежний', app.takeAiPiece, { kind: 'xs' })}${
  btn('Убрать', app.dismissAiPiece, { kind: 'xs' })}</div><${Answer} text=${piece} /></section>`;

const copySummary = (app, text) => () => app.copyText(plainText(text).trim(), 'Конспект скопирован');

export function summaryBody(app, { jobAi: ai }) {
  if (isSummarising(ai)) return html`${thinking(app, ai.run)}${ai.run.answers && stream(app)}`;
  if (ai.summary) {
    const { text, meta } = ai.summary;
    return html`${pieceCard(app, ai.piece)}<div class="made"><span class="tiny muted grow cut" title=${meta}>${meta}</span>
        ${iconButton('Скопировать', 'i-copy', copySummary(app, text))}
        ${iconButton('Сохранить конспект', 'i-download', () => app.exportTranscript('summary-md'))}
        ${iconButton('Удалить конспект', 'i-trash', () => app.clearAi('summary'))}</div>
      <${Answer} text=${text} />${lastRun(app, ai.last)}`;
  }
  return ai.ready ? html`${lastRun(app, ai.last)}${choice(app, ai.choice)}` : connect(app, ai);
}

/** A new summary is chosen like the first one, in a list over the old text. */
const openChoice = (app, e) => app.openAnchored('job:summary', e, ({ jobAi: ai }) => ai?.choice && html`<div class="choice">${
  choice(app, ai.choice)}${startButton(ai.choice)}</div>`, { minWidth: 360, alignRight: true });

export function summaryFoot(app, { jobAi: ai }) {
  if (isSummarising(ai)) return stopButton(app);
  if (!ai.summary) return ai.ready && html`${errorLine(ai)}${startButton(ai.choice)}`;
  return html`${errorLine(ai)}${ai.summary.stale && html`<p class="warnline">${Icon('i-alert', 14, 2.4)}<span>${
    nbsp('Расшифровку правили после конспекта — он мог устареть')}</span></p>`}${ai.ready
    ? btn('Сделать новый', (e) => openChoice(app, e), {
      kind: 'sm wide', icon: 'i-rotate', 'aria-haspopup': 'true', 'aria-expanded': isOpen(app, 'job:summary'),
    }) : connectFoot(app, ai)}`;
}

// ---- chat ------------------------------------------------------------------------------------

const message = ({ role, content }, i) => (role === 'user'
  ? html`<p class="msg me" key=${i}>${content}</p>` : html`<${Answer} key=${i} text=${content} />`);

function editCard(app, edit) {
  if (!edit) return null;
  if (edit.applied) {
    return html`<p class="applied">${Icon('i-check', 13, 2.4)}Правка применена · ${linkBtn('Отменить', app.undoAiEdit)}</p>`;
  }
  return html`<section class="result" aria-label=${edit.title}><h3>${edit.title}</h3><p class="small t3">${nbsp(edit.text)}</p>${
    edit.samples.map(([was, willBe], i) => html`<div class="change small" key=${i}><del>${was}</del><ins>${willBe}</ins></div>`)}<div class="row">${
    edit.canApply && btn('Применить', app.applyAiEdit, { kind: 'xs primary' })}${
    btn(edit.canApply ? 'Не надо' : 'Понятно', app.dismissAiEdit, { kind: 'xs' })}</div></section>`;
}

/** The newest message stands at the bottom, whatever joins. */
class Talk extends Component {
  componentDidMount() { this.toEnd(); }
  componentDidUpdate(before) { if (before.mark !== this.props.mark) this.toEnd(); }

  toEnd() {
    const box = this.base.parentElement;
    box.scrollTop = box.scrollHeight;
  }

  render({ children }) { return html`<div class="talks" role="log" aria-label="Чат о записи">${children}</div>`; }
}

export function chatBody(app, { jobAi: ai }) {
  const { messages, run, edit, last } = ai;
  if (!ai.ready && !messages.length) return connect(app, ai);
  const runs = run && run.kind !== 'summary';
  if (!messages.length && !runs && !edit && !last) {
    return html`<div class="say connect">${iconBox('i-message', { size: 24 })}<p class="muted">${
      nbsp(`Спросите о чём угодно из этой записи. ${TIMECODE_NOTE}`)}</p></div>`;
  }
  const mark = [messages.length, runs && run.kind, runs && run.answers, !!edit, edit?.applied, app.state.jobSidebarOpen].join();
  return html`<${Talk} mark=${mark}>${messages.map(message)}
    ${runs && html`${run.asked && html`<p class="msg me" key="asked">${run.asked}</p>`}${thinking(app, run)}${run.answers && stream(app)}`}
    ${!runs && lastRun(app, last)}${!runs && editCard(app, edit)}<//>`;
}

const commandList = (app) => ({ jobAi: ai }) => (ai?.commands || []).map((command) => opt({
  key: command.id, label: command.title, title: command.title, icon: promptIcon(app, command, 15), onClick: command.onClick,
}));

/** Only keys scroll the row, so it goes back with them. */
const commandChips = (app, { commands }) => commands.length > 0 && html`<div class="commands"
  onFocusOut=${({ currentTarget: row }) => { row.scrollLeft = 0; }}>
  <button type="button" class="chip all" aria-label="Все команды" title="Все команды" aria-haspopup="true" aria-expanded=${isOpen(app, 'job:commands')}
    onClick=${(e) => app.openAnchored('job:commands', e, commandList(app), { minWidth: 260 })}>${Icon('i-sparkle', 14)}${Icon('i-chevup', 11, 2.4)}</button>
  ${commands.slice(0, 4).map((command) => html`<button type="button" class="chip" key=${command.id} title=${command.title} onClick=${command.onClick}>${
  promptIcon(app, { icon: command.icon }, 13)}${command.title}</button>`)}</div>`;

const modelList = (app) => ({ jobAi: ai }) => html`${ai?.model?.options.map(opt)}${ai?.model?.options.length > 0 && divider()}
  ${opt({ icon: 'i-gear', label: 'Все модели', kind: 'small', onClick: app.goSettingsModels })}`;

/** The field grows with its text. */
function fitHeight(element) {
  if (!element) return;
  element.style.height = 'auto';
  element.style.height = `${element.scrollHeight}px`;
}

const sendButton = (app, { run, input }) => (run
  ? iconButton('Остановить', stopGlyph(), app.cancelAi, { cls: 'fill' })
  : iconButton('Отправить', Icon('i-arrowup', 16, 2.4), app.submitAiChat, { cls: input.trim() ? 'send' : 'fill', disabled: !input.trim() }));

export function chatFoot(app, { jobAi: ai }) {
  if (!ai.ready) return ai.messages.length > 0 && connectFoot(app, ai);
  const { model, messages, input, listens } = ai;
  return html`${errorLine(ai)}${commandChips(app, ai)}
    <div class="composer" data-row="question"><textarea class="no-focus-ring" rows="1" aria-label="Вопрос о записи" placeholder="Спросите о записи" value=${input}
        ref=${(field) => fitHeight(field)} onInput=${app.onAiChatInput} onKeyDown=${app.onAiChatKey}></textarea>
      <div class="tools"><button type="button" class="mini" aria-label=${`Модель: ${model.label}`} title="Модель" aria-haspopup="true"
          aria-expanded=${isOpen(app, 'job:aimodel')} onClick=${(e) => app.openAnchored('job:aimodel', e, modelList(app), { minWidth: 240 })}><span
          class="cut">${model.label}</span>${Icon('i-chevd', 11, 2.4)}</button><span class="grow"></span>
        ${messages.length > 0 && iconButton('Очистить чат', 'i-trash', () => app.clearAi('chat'))}
        ${iconButton(listens ? 'Закончить диктовку' : 'Надиктовать', 'i-mic', app.toggleChatMic, { cls: listens ? 'on' : '', size: 16, 'aria-pressed': listens })}
        ${sendButton(app, ai)}</div></div>`;
}
