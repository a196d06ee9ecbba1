// Pages "Локальные" and "Облачные": where language models run.
import { announced, badge, iconButton, input, linkBtn, nbsp, progressBar, spinner, stepDot } from '../../ds.js';
import { decimal, fmtBytes, joined } from '../../format.js';
import { aiReady, keyOf, markedOf, modelOf, presetOf } from '../../language-models.js';
import { logoFor } from '../../logos.js';
import { AppMark, Icon, html } from '../../util.js';
import { modelNames } from '../../vals-ai-setup.js';
import { PICKED_MAX } from '../../vals-settings.js';
import { modelField } from './model-list.js';
import { button, card, field, listField, note, row, section, waitLine } from './parts.js';

// ---- chips of the services -----------------------------------------------------------------

const CHIP_COLORS = { polza: '#3b6cf6', proxyapi: '#7a5af5' };

export const addressOf = (ai, preset) => ai[preset.id]?.base_url || preset.default_base || '';

/** Set up: the local server answers, an address is known, or a key is stored. */
function isConfigured(ai, preset) {
  if (preset.id === 'ollama') return !!ai.ollama?.reachable;
  if (preset.local) return !!addressOf(ai, preset);
  return preset.custom ? !!ai.base_url : !!keyOf(ai, preset.id);
}

const WORKS_NOW = 'Сейчас считает этот сервис';

function serviceChips(app, presets, edited, choose) {
  const { ai } = app.state;
  return section({ title: 'Провайдеры' }, html`<div class="svc">${presets.map((preset) => {
    // Without its key or a model it is only the one that is tried first.
    const active = preset.id === app.aiProvider() && aiReady(app.state);
    return html`<button type="button" class=${preset.id === edited ? 'chip on' : 'chip'} key=${preset.id}
      aria-pressed=${preset.id === edited} title=${active ? WORKS_NOW : undefined}
      aria-label=${active ? `${preset.label}. ${WORKS_NOW}` : preset.label} onClick=${() => choose(preset.id)}>
      ${AppMark({ icon: app.iconOf(preset.id), exe: preset.id, size: logoFor(preset.id) ? 18 : 20, initial: preset.label.charAt(0),
        color: CHIP_COLORS[preset.id] || '#5b6b75' })}${preset.label}
      ${active ? html`<b class="act"></b>` : isConfigured(ai, preset) && html`<b></b>`}</button>`;
  })}</div>`);
}

// ---- the local server ----------------------------------------------------------------------

export const OLLAMA_SITE = 'https://ollama.com/download';
const OLLAMA_ADDRESS = 'http://127.0.0.1:11434';
const FIRST_MODEL = 'ollama pull qwen2.5:7b-instruct-q4_K_M';

function ollamaState({ reachable, installed }) {
  if (reachable) return { tone: 'accent', label: 'Подключена', action: 'Проверить ещё раз' };
  return installed ? { tone: 'bad', label: 'Не запущена', action: 'Запустить Ollama' }
    : { tone: 'bad', label: 'Не найдена', action: 'Найти Ollama' };
}

function ollamaHead(app, ...under) {
  const { ai, aiOllamaWaking, aiOllamaChecking } = app.state;
  const { tone, label, action } = ollamaState(ai.ollama || {});
  const busy = aiOllamaWaking ? 'Запускаю…' : aiOllamaChecking ? 'Ищу…' : '';
  return row({
    title: 'Ollama', badge: badge(label, tone),
    control: busy ? html`<span class="row small muted" role="status" style=${{ gap: 8 }}>${
      spinner(14)}${busy}</span>` : button(action, app.findOllama),
  }, ...under);
}

/** Whether the model fits into the video memory; nothing while that isn't known. */
export function placementNote(placement) {
  if (!placement?.total) return null;
  const total = fmtBytes(placement.total);
  if (placement.pct >= 99) return { tone: 'accent', text: `Целиком в видеопамяти — ${total}` };
  return {
    tone: 'warn',
    text: `В видеопамяти только ${placement.pct}% (${fmtBytes(placement.vram || 0)} из ${total}). Остальное считает процессор — `
      + 'будет заметно медленнее. Возьмите модель поменьше или уменьшите окно контекста в настройках Ollama.',
  };
}

function pullState(app, item) {
  const { ollamaPull, ollamaBusy } = app.state;
  if (ollamaPull?.model === item.id) {
    const pct = Math.round(ollamaPull.pct);
    return html`<div style=${{ marginTop: 14 }} role="status"><div class="row small muted"
      style=${{ justifyContent: 'space-between', marginBottom: 6 }}><span>${ollamaPull.note}</span><span>${pct}%</span></div>
      ${progressBar(pct, { style: { height: 5 } })}</div>`;
  }
  // The server pulls one model at a time.
  const waits = !!ollamaPull || !!ollamaBusy;
  return html`<button type="button" class="btn xs" aria-disabled=${waits || undefined} title=${`Скачать ${item.label}`}
    style=${waits ? { opacity: 0.45, cursor: 'default' } : undefined}
    onClick=${waits ? undefined : () => app.backend.pullOllamaModel(item.id)}>Скачать</button>`;
}

const catalogCard = (app, item, recommended) => html`<div class="mcard" key=${item.id}
  style=${item.fits || item.installed ? undefined : { opacity: 0.62 }}><div class="row" style=${{ gap: 8 }}>
    <div class="ttl cut">${item.label}</div>${item.id === recommended && badge('рекомендуем', 'accent')}
    ${item.installed && badge('скачана')}<span class="grow"></span>
    <span class="small muted" style=${{ whiteSpace: 'nowrap' }}>${item.download_label}</span></div>
  <p class="dsc">${nbsp(item.note)}</p>${note(item.verdict, { tone: item.fits ? 'accent' : 'warn' })}<span class="grow"></span>
  ${pullState(app, item)}</div>`;

function downloadCatalog(app) {
  const { ollamaCatalog: catalog, ollamaPull } = app.state;
  const offered = (catalog?.items || []).filter((item) => !item.installed || ollamaPull?.model === item.id);
  if (!offered.length) return null;
  const budget = joined(catalog.gpu, `доступно ${catalog.budget_label}`);
  return html`<div class="srow top"><div class="under row" style=${{ margin: 0, justifyContent: 'space-between', gap: 16 }}>
    <div class="ttl">Можно скачать</div><span class="small muted cut" title=${budget}>${budget}</span></div>
    ${catalog.items.every((item) => !item.fits) && html`<p class="under note">${nbsp('На этой машине локально считать нечем: те '
      + 'модели, что сюда влезают, мы проверили — они путают, кто что сказал, и переворачивают смысл. Конспект пришлось бы '
      + 'перечитывать по расшифровке.')} ${linkBtn('Подключить облако', () => app.selectSettingsPage('cloud'))}</p>`}
    <div class="under"><div class="cat">${offered.map((item) => catalogCard(app, item, catalog.recommended))}</div></div></div>`;
}

const ollamaAddressInput = (app) => input({
  label: 'Адрес Ollama', placeholder: OLLAMA_ADDRESS, value: app.state.aiOllamaDraft ?? app.state.ai.ollama?.base_url ?? '',
  onInput: app.onAiOllamaInput, onCommit: app.commitAiOllama,
});

const editOllamaAddress = (app) => () => app.setState(({ ai }) => ({ aiOllamaDraft: ai.ollama?.base_url || '' }));

function ollamaAddress(app) {
  const { ai, aiOllamaDraft } = app.state;
  if (ai.ollama?.reachable && typeof aiOllamaDraft !== 'string') {
    return html`<div class="srow"><div class="row" style=${{ gap: 16 }}><div class="ttl">Адрес</div>
      <span class="small muted cut">${ai.ollama.base_url || OLLAMA_ADDRESS}</span></div>
      <div class="ctl">${linkBtn('Изменить', editOllamaAddress(app))}</div></div>`;
  }
  return field({ title: 'Адрес', text: 'Если Ollama работает на другом порту или машине.' }, ollamaAddressInput(app));
}

function copyCommand(app) {
  return () => app.copyText(FIRST_MODEL, 'Команда скопирована');
}

const ollamaSteps = (app) => [
  'Скачайте и установите Ollama. Настраивать в ней ничего не нужно.',
  html`Откройте терминал и выполните команду — она скачает модель для пересказа:<div class="code"><code class="grow cut">${
    FIRST_MODEL}</code>${linkBtn('Скопировать', copyCommand(app), { style: { fontFamily: 'var(--sans)' } })}</div>
    <p class="note" style=${{ marginTop: 6 }}>Скачается 4,7 ГБ. Нужно примерно 8 ГБ видеопамяти или 16 ГБ оперативной.</p>`,
  'Вернитесь сюда и нажмите «Найти Ollama».',
];

const WHAT_IS_OLLAMA = 'Ollama — отдельная бесплатная программа. Она держит нейронку на вашем компьютере: интернет не нужен, '
  + 'разговор никуда не уходит. Приложение её не качает и в свой вес не тащит.';

function missingOllama(app) {
  const { aiOllamaDraft } = app.state;
  return html`${card(
    ollamaHead(app, html`<p class="dsc" style=${{ maxWidth: 'none', marginTop: -8 }}>${nbsp(WHAT_IS_OLLAMA)}</p>`),
    html`<div class="srow"><div style=${{ gridColumn: '1/-1' }}><ol class="steps3" style=${{ margin: 0 }}>${ollamaSteps(app)
      .map((step, i) => html`<li key=${i}>${stepDot(i + 1)}
        <div style=${{ minWidth: 0 }}>${step}</div></li>`)}</ol></div></div>`,
  )}<div class="row" style=${{ margin: '16px 16px 0', gap: 16, flexWrap: 'wrap' }}>
    ${button('Скачать Ollama', () => app.openExternal(OLLAMA_SITE), { kind: 'sm primary' })}
    ${typeof aiOllamaDraft === 'string' ? html`<div style=${{ width: 230 }}>${ollamaAddressInput(app)}</div>`
      : html`<button type="button" class="tlink" onClick=${editOllamaAddress(app)}>Она на другом порту</button>`}</div>`;
}

function ollamaBlock(app) {
  const { reachable, installed, placement } = app.state.ai.ollama || {};
  if (!reachable && !installed) return missingOllama(app);
  if (!reachable) {
    return card(ollamaHead(app, note('Ollama установлена, но сейчас не запущена. Korvel запустит её сам, когда понадобится локальная '
      + 'модель. Можно и сразу — кнопкой «Запустить Ollama».')), ollamaAddress(app));
  }
  const place = placementNote(placement);
  return card(
    ollamaHead(app),
    field({ title: 'Модель' }, modelField(app, 'ollama'), place && note(place.text, { tone: place.tone, under: true })),
    downloadCatalog(app),
    ollamaAddress(app),
  );
}

// ---- other local servers -------------------------------------------------------------------

function localModels(app, id) {
  const { ai, aiModelsFor, aiModelsError, aiModelsLoading } = app.state;
  const models = modelNames(app.state, id);
  if (!models.length) {
    return note(aiModelsFor === id && !aiModelsLoading
      ? aiModelsError || 'Список пуст: в LM Studio не загружена ни одна модель или сервер не запущен.'
      : 'Нажмите «Проверить» — покажем, что загружено в сервисе.');
  }
  const chosen = modelOf(ai, id);
  return listField(app, { kind: 'localModel', label: 'Модель', value: chosen || 'Не выбрана' }, () => models.map((model) => (
    { label: model, on: model === chosen, onClick: () => app.setAiModel(model, id) })));
}

function localServerBlock(app, preset) {
  const { ai, aiSvcDraft, aiModelsLoading } = app.state;
  return card(
    field({
      title: 'Адрес сервера', text: 'В самом LM Studio: вкладка Developer → Start Server. Порт по умолчанию 1234.',
    }, html`<div class="path">${input({
      label: 'Адрес сервера', value: aiSvcDraft ?? addressOf(ai, preset), placeholder: 'http://127.0.0.1:1234/v1',
      onInput: app.onAiSvcBaseInput, onCommit: () => app.commitAiSvcBase(preset.id),
    })}${button(aiModelsLoading ? 'Проверяю…' : 'Проверить', () => app.loadAiModels(preset.id, true),
      { kind: 'sm', disabled: aiModelsLoading })}</div>`),
    field({ title: 'Модель' }, localModels(app, preset.id)),
    row({
      title: 'Забыть настройки', text: 'Сотрёт адрес. Сервис останется в списке.',
      control: linkBtn('Забыть', () => app.forgetAiService(preset.id, preset.label), { danger: true }),
    }),
  );
}

export function modelsPage(app) {
  const { ai } = app.state;
  if (!ai) return [waitLine()];
  const presets = (ai.presets || []).filter((preset) => preset.local);
  const edited = app.localProvider();
  const preset = presets.find(({ id }) => id === edited);
  return [
    serviceChips(app, presets, edited, app.pickLocalProvider),
    section({}, edited === 'ollama' || !preset ? ollamaBlock(app) : localServerBlock(app, preset)),
  ];
}

// ---- cloud services ------------------------------------------------------------------------

// How to get a key, and where.
export const GUIDES = {
  polza: {
    site: 'https://polza.ai',
    text: 'Зарегистрируйтесь на polza.ai, создайте организацию и откройте раздел API-ключей — там кнопка «Создать ключ». Ключ '
      + 'показывается один раз, скопируйте сразу. Для запросов нужен баланс: пополняется картой или через СБП.',
  },
  proxyapi: {
    site: 'https://proxyapi.ru',
    text: 'Зарегистрируйтесь на proxyapi.ru по электронной почте, откройте консоль и раздел «Ключи API». Ключ виден целиком только '
      + 'сразу после создания. Баланс предоплатный, пополняется картой российского банка.',
  },
  custom: {
    text: 'Любой сервис с OpenAI-совместимым API: облачный шлюз, корпоративный прокси, свой сервер. Впишите адрес ниже; ключ нужен не '
      + 'всем — локальному серверу его обычно не задают.',
  },
};

const guideCard = (app, guide) => card(html`<div class="srow top"><p class="dsc" style=${{ margin: 0, color: 'var(--text3)' }}>${
  nbsp(guide.text)}</p><div class="ctl">${guide.site && button('Открыть сайт', () => app.openExternal(guide.site))}</div></div>`);

const money = (amount) => (amount !== '' && Number.isFinite(Number(amount))
  ? `${decimal(Number(amount).toFixed(2))} ₽` : amount);

/** The state of a stored key: what the service last said about it. */
function keyState({ aiBalanceLoading, aiBalance }) {
  if (aiBalanceLoading) return { tone: '', label: 'Проверяю…' };
  if (!aiBalance || (aiBalance.error && aiBalance.ok !== false)) return { tone: '', label: 'Сохранён' };
  return aiBalance.ok === false ? { tone: 'bad', label: 'Не принят' } : { tone: 'ok', label: 'Подключено' };
}

function balanceNote({ aiBalance }) {
  const { error, amount, spent } = aiBalance || {};
  if (error) return note(error, { tone: 'bad', under: true, role: 'alert' });
  const more = spent ? ` · всего потрачено ${money(spent)}` : '';
  return (amount ?? '') !== ''
    && note(`На счету ${money(amount)}${more}. Лимит ключа сервис не отдаёт — он может закончиться раньше.`, { under: true });
}

function storedKey(app) {
  const { tone, label } = keyState(app.state);
  const badge = html`<span class=${`state ${tone}`} role="status"><b></b>${announced(label)}</span>${iconButton('Проверить заново', 'i-rotate',
    app.refreshAiBalance, { size: 12, style: { width: 24, height: 24, margin: '-2px 0 -2px -4px', borderRadius: 7 } })}`;
  return field({ title: 'API-ключ', badge }, html`<div class="plain">
    <span class="grow cut" role="img" aria-label="Ключ сохранён" style=${{ letterSpacing: '.16em', color: 'var(--muted)' }}>${
      '•'.repeat(24)}</span>${button('Удалить', app.forgetAiKey, { kind: 'xs quiet dang', title: 'Удалить ключ' })}</div>`,
  balanceNote(app.state));
}

function keyInput(app, hasKey) {
  const { aiKeyDraft, aiKeyShown } = app.state;
  const typed = aiKeyDraft.trim() !== '';
  const eye = aiKeyShown ? ['Скрыть ключ', 'i-eye-off'] : ['Показать ключ', 'i-eye'];
  return field({ title: 'API-ключ' }, html`<div class="path"><div style=${{ position: 'relative', flex: 1, minWidth: 0 }}>${input({
    label: 'API-ключ', type: aiKeyShown ? 'text' : 'password', value: aiKeyDraft, placeholder: 'sk-…', onInput: app.onAiKeyInput,
    style: typed ? { paddingRight: 44 } : undefined,
  })}${typed && iconButton(...eye, app.toggleAiKeyShown, { size: 15, style: { position: 'absolute', right: 4, top: 4 } })}</div>
    ${typed && button('Сохранить', app.saveAiKey, { kind: 'sm primary' })}
    ${hasKey && button('Отмена', app.cancelAiKeyEdit, { kind: 'sm quiet' })}</div>`);
}

const customAddress = (app) => field({
  title: 'Адрес сервера',
  text: 'Адрес OpenAI-совместимого API, обычно заканчивается на /v1. Ключ можно не задавать — локальному серверу он не нужен.',
}, input({
  label: 'Адрес сервера', placeholder: 'https://…/v1', value: app.state.aiBaseDraft ?? app.state.ai.base_url ?? '',
  onInput: app.onAiBaseInput, onCommit: app.commitAiBase,
}));

function pickedModels(app, provider) {
  const picked = markedOf(app.state.ai, provider);
  return picked.length > 0 && html`<div class="under" style=${{ marginTop: 14 }}>
    <p class="small muted" style=${{ marginBottom: 4 }}>Доступные в AI-чате ${picked.length}/${PICKED_MAX}</p>${picked.map((model) => html`<div
      class="picked" key=${model}><span class="grow cut" title=${model}>${model}</span><button type="button" class="ib"
      title="Убрать из AI-чата" aria-label=${`Убрать из AI-чата: ${model}`} onClick=${() => app.toggleAiPicked(model)}>${
        Icon('i-x', 12, 2)}</button></div>`)}</div>`;
}

export function cloudPage(app) {
  const { ai, aiKeyEditing } = app.state;
  if (!ai) return [waitLine()];
  const presets = (ai.presets || []).filter((preset) => !preset.local);
  const edited = app.cloudProvider();
  const isCustom = !!presetOf(ai, edited)?.custom;
  const hasKey = !!keyOf(ai, edited);
  const guide = GUIDES[isCustom ? 'custom' : edited];
  return [
    serviceChips(app, presets, edited, app.pickCloudProvider),
    section({},
      !hasKey && guide && guideCard(app, guide),
      card(
        isCustom && customAddress(app),
        hasKey && !aiKeyEditing ? storedKey(app) : keyInput(app, hasKey),
        (hasKey || (isCustom && ai.base_url)) && field({ title: 'Модель' }, modelField(app, edited), pickedModels(app, edited)),
      )),
  ];
}
