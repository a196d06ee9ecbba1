// Pages "Конспект" and "AI-чат": the prompts, and the editor of one.
import { badge, iconButton, input, radioGroup } from '../../ds.js';
import { Icon, PromptIcon, html, hueTriple } from '../../util.js';
import { button, card, field, note, section, switchRow, waitLine } from './parts.js';

const COLORS = [
  ['#63c9f5', 'Голубой'], ['#6ee7b7', 'Зелёный'], ['#f5c261', 'Жёлтый'], ['#b98af0', 'Фиолетовый'],
  ['#ff8a75', 'Коралловый'], ['#f472b6', 'Розовый'],
];
const PREVIEW_LENGTH = 120;

const triple = (color) => hueTriple(color) || hueTriple(COLORS[0][0]);

// What the two pages differ in.
const PAGES = {
  prompts: {
    title: 'Промпты конспекта', add: 'Добавить свой вариант', holds: (kind) => ['summary', 'both'].includes(kind), starred: true,
  },
  chatprompts: { title: 'Шаблоны запросов', add: 'Добавить свой промпт', holds: (kind) => kind !== 'summary', starred: false },
};

// ---- list ----------------------------------------------------------------------------------

const defaultPrompt = ({ prompts = [], default_prompt: id }) => (
  prompts.find((prompt) => prompt.id === id) || prompts[0])?.id;

const promptIcon = (app, { icon }, size) => PromptIcon(icon, size, 2, app.state.lucide, null, app.loadLucide);

const tile = (app, { icon, color }, size) => html`<span class="ptile" aria-hidden="true"
  style=${{ '--c': triple(color), ...(size ? { width: size, height: size } : {}) }}>${
    promptIcon(app, { icon }, size ? 20 : 18)}</span>`;

function star(app, prompt) {
  const isOn = defaultPrompt(app.state.ai) === prompt.id;
  const label = isOn ? 'Применяется по кнопке «Сделать конспект»' : 'Сделать вариантом по умолчанию';
  return html`<button type="button" class=${isOn ? 'ib star on' : 'ib star'} aria-pressed=${isOn} title=${label}
    aria-label=${`${prompt.title}: ${label.charAt(0).toLowerCase()}${label.slice(1)}`}
    onClick=${(e) => { e.stopPropagation(); app.setDefaultPrompt(prompt.id); }}>${Icon('i-star', 15, 2)}</button>`;
}

// The whole card opens the editor; for the keyboard its text is the button, beside the star.
const promptCard = (app, prompt, starred) => html`<div class="pcard" key=${prompt.id} onClick=${() => app.editPrompt(prompt.id)}>
  ${tile(app, prompt)}<button type="button" class="grow" title="Изменить"><span class="row" style=${{ gap: 8 }}><span class="ttl cut">${
    prompt.title}</span>${prompt.builtin && prompt.edited && badge('изменён')}</span>
    <span class="dsc" style=${{ display: 'block' }}>${prompt.body.split('\n')[0].slice(0, PREVIEW_LENGTH)}</span></button>
  ${starred && star(app, prompt)}</div>`;

function hiddenPrompts(app) {
  const hidden = app.state.ai.hidden_prompts || [];
  return hidden.length > 0 && section({}, html`<p class="note" style=${{ margin: '0 16px 8px' }}>Убранные промпты</p>
    <div class="row" style=${{ gap: 8, margin: '0 16px', flexWrap: 'wrap' }}>${hidden.map((prompt) => html`<button type="button"
      class="chip" key=${prompt.id} title="Вернуть в список" aria-label=${`Вернуть в список: ${prompt.title}`}
      onClick=${() => app.restorePrompt(prompt.id)}>${promptIcon(app, prompt, 14)}
      ${prompt.title}</button>`)}</div>`);
}

function promptsOf(pageKey) {
  const page = PAGES[pageKey];
  return function promptsPage(app) {
    const { ai, aiPromptDraft, aiOptAutostart } = app.state;
    if (!ai) return [waitLine()];
    if (aiPromptDraft) return [editor(app)];
    const prompts = (ai.prompts || []).filter((prompt) => page.holds(prompt.kind || 'both'));
    return [
      page.starred && section({}, card(
        switchRow({
          title: 'Размышляющая модель', label: 'Режим рассуждений', on: ai.think, onClick: app.toggleAiThink,
          text: 'Думает перед ответом: точнее, но дольше и дороже.',
        }),
        switchRow({
          title: 'Собирать сразу', label: 'Автоматический конспект',
          on: aiOptAutostart, onClick: () => app.toggleAiOpt('aiOptAutostart'),
          text: 'Как только готова расшифровка, конспект соберётся по избранному промпту.',
        }),
      )),
      section({ title: page.title },
        prompts.map((prompt) => promptCard(app, prompt, page.starred)),
        !prompts.length && html`<p class="note" style=${{ margin: '0 16px' }}>Здесь пока пусто — заведите свой промпт.</p>`,
        html`<button type="button" class="addwide" onClick=${app.newPrompt}>${Icon('i-plus', 15, 2.2)}${page.add}</button>`),
      hiddenPrompts(app),
    ];
  };
}

export const promptsPage = promptsOf('prompts');
export const chatPromptsPage = promptsOf('chatprompts');

// ---- editor --------------------------------------------------------------------------------

const hueButton = (app, [color, name], current) => html`<button type="button" role="radio" key=${color}
  class=${color === current ? 'hue on' : 'hue'} aria-checked=${color === current} aria-label=${name} title=${name} style=${{ '--c': triple(color) }}
  onClick=${() => app.setPromptField('color', color)}></button>`;

const fieldError = (text) => note(text, { tone: 'bad', icon: 'i-info', role: 'alert', under: true });

function editorButtons(app, draft) {
  const edited = (app.state.ai.prompts || []).find((prompt) => prompt.id === draft.id)?.edited;
  const isNew = !(app.state.ai.prompts || []).some((prompt) => prompt.id === draft.id);
  const quietRed = { kind: 'sm quiet dang' };
  return html`<div class="row" style=${{ gap: 8, margin: '16px 16px 0' }}>${button('Сохранить', app.savePrompt, { kind: 'sm primary' })}
    ${draft.builtin && edited && button('Вернуть исходный', () => app.resetPrompt(draft.id), { kind: 'sm quiet' })}
    <span class="grow"></span>
    ${draft.builtin ? button('Убрать из списка', () => app.hidePrompt(draft.id), quietRed)
      : !isNew && button('Удалить', () => app.deletePrompt(draft.id), quietRed)}</div>`;
}

function editor(app) {
  const { aiPromptDraft: draft, aiPromptErrors: errors } = app.state;
  return html`<section class="sec"><div class="row" style=${{ gap: 10, margin: '0 16px 12px' }}>
    ${iconButton('Назад к списку', 'i-arrowleft', app.leavePrompt, { size: 15, cls: 'fill' })}
    <h2 class="ttl" style=${{ fontSize: 15, fontWeight: 500 }}>${draft.builtin ? 'Встроенный промпт' : 'Свой промпт'}</h2></div>
    ${card(
      field({ title: 'Название' }, input({
        label: 'Название', value: draft.title, placeholder: 'Краткое содержание', bad: !!errors.title,
        onInput: app.onPromptField('title'),
      }), fieldError(errors.title)),
      field({ title: 'Значок' }, html`<div class="row" style=${{ gap: 12, flexWrap: 'wrap' }}>${tile(app, draft, 40)}
        ${button('Выбрать значок', app.openIconPicker, { kind: 'sm' })}
        ${radioGroup('Цвет', 'hues', COLORS.map((color) => hueButton(app, color, draft.color)))}</div>`),
      field({ title: 'Текст промпта' }, html`<textarea class=${errors.body ? 'input bad' : 'input'} aria-label="Текст промпта"
        aria-invalid=${errors.body ? true : undefined} placeholder="Перескажи разговор кратко и по делу…" value=${draft.body}
        style=${{ height: 180, minHeight: 180, maxHeight: 420, resize: 'vertical' }} onInput=${app.onPromptField('body')}></textarea>`,
      errors.body ? fieldError(errors.body)
        : note('Расшифровка подставится к нему сама — писать «вот текст» не нужно.', { under: true })),
    )}${editorButtons(app, draft)}</section>`;
}
