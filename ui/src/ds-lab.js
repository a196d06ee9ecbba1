// The design stand: every token and control, drawn by the application's own module. Open it from a
// static server; it reloads itself when the design system changes.
import * as ds from './ds.js';
import { Component, Icon, hov, html, render } from './util.js';

const { C, F, FONT, R } = ds;
const MODULE = './src/ds.js';

const section = (name, content) => html`<section key=${name}>${ds.groupHead(name)}${content}</section>`;
const stage = (...children) => html`<div class="stage">${children}</div>`;
const caption = (text) => html`<span style=${{ ...F.tiny, color: C.muted }}>${text}</span>`;

const swatch = (name, look) => html`<div key=${name} style=${{ display: 'flex', flexDirection: 'column', gap: 6 }}>
  <div style=${{ height: 52, borderRadius: R.ctl, ...look }}></div>${caption(name)}</div>`;
const swatches = (names) => html`<div class="swatches">${names.map((name) => swatch(name, { background: C[name] }))}</div>`;

const button = (text, kind, options) => html`<button type="button" class="ui-button" style=${ds.btn(kind, options)}
  ...${hov(ds.btnHover(kind))}>${text}</button>`;

const doneTick = html`<svg width="24" height="24" viewBox="0 0 24 24" aria-hidden="true"><circle cx="12" cy="12" r="11"
  fill=${C.okSoft} /><path d="m7.5 12.3 3 3 6-6.3" fill="none" stroke=${C.okText} stroke-width="2" stroke-linecap="round"
  stroke-linejoin="round" /></svg>`;

const STEPS = ['Расшифровка', 'Диктовка', 'Созвоны', 'Конспекты', 'Готово'];
const PROGRAMS = ['Zoom', 'Telegram', 'Discord', 'Контур.Толк', 'Яндекс Телемост'];
const MICS = [{ id: 'a', name: 'Встроенный микрофон', isDefault: true }, { id: 'b', name: 'Гарнитура Jabra Evolve 65', picked: true }]
  .map((device) => ({ ...device, onClick() {} }));
const MIC_STATES = [
  ['звук есть', { label: 'Гарнитура Jabra Evolve 65', state: 'ok', showLevel: true, levelPct: 46 }],
  ['тишина дольше пяти секунд', { label: 'Гарнитура Jabra Evolve 65', state: 'silent', showLevel: true, levelPct: 0 }],
  ['выбранного нет', { label: 'Встроенный микрофон · из системы', state: 'missing', stateBad: true, onKeepSystem() {},
    stateText: 'Выбранный микрофон не подключён — пока пишется микрофон системы.' }],
  ['микрофонов нет', { label: 'Микрофона нет', state: 'none', stateText: 'Подключите микрофон — он появится в списке.' }],
  ['поиск', { label: 'Ищу микрофоны…', state: 'loading' }],
  ['список открыт', { label: 'Гарнитура Jabra Evolve 65', state: 'ok', open: true }],
];

class Lab extends Component {
  state = {
    programs: ['Zoom', 'Telegram'], programsOpen: false, card: 'local', mode: 'Оба', chip: 'Авто', step: 2, on: true, level: 100,
    threshold: 80, hover: false,
  };

  set(patch) { return () => this.setState(patch); }

  words() {
    return section('Кегли', Object.keys(F).map((name) => html`<div key=${name} style=${{ display: 'flex', alignItems: 'baseline', gap: 16 }}>
      <span style=${{ ...F[name], ...(name === 'title' && { fontFamily: FONT.display, fontWeight: 700, letterSpacing: FONT.displayTracking }) }}
        >Планёрка с региональными менеджерами</span>${caption(`${name} · ${F[name].fontSize} / ${F[name].lineHeight}`)}</div>`));
  }

  cards() {
    const choice = (key, icon, text) => {
      const on = this.state.card === key;
      return html`<button type="button" class="ui-button" key=${key} aria-pressed=${on} onClick=${this.set({ card: key })}
        ...${hov(ds.HOVER_ROW)} style=${{ ...ds.card(on), width: 260 }}><span style=${ds.iconBox(on)}>${Icon(icon, 16)}</span>
        <span style=${{ flex: 1 }}>${text}</span><span style=${ds.mark(on)}>${Icon('i-check', 13, 3)}</span></button>`;
    };
    return section('Карточки и отметки', stage(choice('local', 'i-monitor', 'Локально'), choice('cloud', 'i-cloud', 'В облаке'),
      [true, false].map((on) => html`<span style=${ds.checkbox(on)}>${Icon('i-check', 13, 3)}</span>`),
      [true, false].map((on) => html`<span style=${ds.iconBox(on)}>${Icon('i-mic', 16)}</span>`)));
  }

  fields() {
    const { programs, programsOpen } = this.state;
    const flip = (name) => this.set({ programs: programs.includes(name) ? programs.filter((one) => one !== name) : [...programs, name] });
    return section('Поля и списки', html`<div class="swatches" style="grid-template-columns:repeat(3,minmax(0,1fr))">
      <div style=${ds.selectBox}><button type="button" class="ui-button" style=${ds.field(programsOpen)} aria-expanded=${programsOpen}
        onClick=${this.set({ programsOpen: !programsOpen })}><span class="cut" style="flex:1">Выбрано ${programs.length} · ${programs.join(', ')}</span>${
    Icon('i-chevd', 12)}</button><div style=${ds.pop(programsOpen)}>${PROGRAMS.map((name) => html`<button type="button" class="ui-button"
        key=${name} style=${ds.opt(false)} ...${hov(ds.HOVER_ROW)} onClick=${flip(name)}><span style=${ds.checkbox(programs.includes(name))}>${
    Icon('i-check', 13, 3)}</span>${name}</button>`)}</div></div>
      <button type="button" class="ui-button" style=${ds.field(false, { error: true })}><span style="flex:1">Ничего не выбрано</span>${Icon('i-chevd', 12)}</button>
      <input aria-label="Ключ" style=${ds.input()} value="••••••••4f2a" /></div>`);
  }

  small() {
    const { mode, chip } = this.state;
    return section('Сегменты, чипы, ярлычки', stage(
      html`<div style=${ds.segmentBar()}>${['Пока держу', 'Оба', 'По нажатию'].map((name) => html`<button type="button" class="ui-button"
        key=${name} style=${ds.segment(mode === name)} onClick=${this.set({ mode: name })}>${name}</button>`)}</div>`,
      ['Авто', 'Русский', 'English'].map((name) => html`<button type="button" class="ui-button" key=${name} style=${ds.chip(chip === name)}
        onClick=${this.set({ chip: name })}>${name}</button>`),
      [['ok', 'готово'], ['bad', 'ошибка'], ['accent', 'новое'], ['', 'нейтральный']].map(([tone, text]) => html`<span
        key=${text} style=${ds.badge(tone)}>${text}</span>`)));
  }

  steps() {
    const { step } = this.state;
    return section('Шапка шагов', html`<div style="display:flex;align-items:center">${STEPS.map((name, i) => {
      const state = i < step ? 'done' : i === step ? 'active' : 'todo';
      return html`<button type="button" class="ui-button" key=${name} disabled=${i >= step} onClick=${this.set({ step: i })}
        style=${{ display: 'flex', alignItems: 'center', gap: 9, opacity: 1, whiteSpace: 'nowrap', color: state === 'active' ? C.text : C.muted }}>
        <span style=${ds.stepDot(state)}>${state === 'done' ? Icon('i-check', 12, 3) : i + 1}</span>${name}</button><i
        style=${ds.stepLine(i === STEPS.length - 1)}></i>`;
    })}</div>${stage(STEPS.map((name, i) => html`<button type="button" class="ui-button" key=${name} style=${ds.chip(i === step)}
      onClick=${this.set({ step: i })}>${name}</button>`))}`);
  }

  rows() {
    const row = (name, size, mark) => html`<div key=${name} style=${ds.listRow()}><div style="display:flex;align-items:center;gap:12px">
      <span style="flex:1">${name}</span>${caption(size)}${mark}</div></div>`;
    return section('Строка списка', html`<div style="display:flex;flex-direction:column;gap:8px;max-width:560px">
      ${row('GigaAM v4', '276 МБ', doneTick)}${row('Модель голосов', '~82 МБ', ds.ring(64))}${row('FFmpeg', '~110 МБ', caption('в очереди'))}
      <div style=${ds.divider()}></div><p style=${ds.note()}>Размеры примерные: точный приходит вместе с загрузкой.</p></div>`);
  }

  panel() {
    return section('Панель мастера', html`<div style=${{ position: 'relative', isolation: 'isolate', padding: 32, borderRadius: R.panel,
      overflow: 'hidden', backgroundImage: `linear-gradient(${C.line} 1px, transparent 1px), linear-gradient(90deg, ${C.line} 1px, transparent 1px)`,
      backgroundSize: '18px 18px' }}><div style=${ds.glassLayer(R.panel, { border: false })}></div>
      <h2 style=${ds.title()}>Что настроить</h2><p style=${{ ...ds.lead(), margin: '8px auto 24px' }}>Отметьте нужное — остальное можно включить позже.</p>
      <div style="display:flex;justify-content:center;gap:10px">${button('Назад', 'ghost')}${button('Дальше', 'primary')}</div></div>`);
  }

  sliders() {
    const { on, level, threshold, hover } = this.state;
    return section('Переключатели, ползунки, кнопки строк', html`<div class="swatches" style="grid-template-columns:1fr 1fr;gap:24px">
      ${ds.mixerChannel({ label: 'Микрофон', value: level, level: 0.3, meter: true, filters: { label: 'Фильтры микрофона', active: true, onOpen() {} },
    onInput: (e) => this.setState({ level: Number(e.target.value) }) })}
      ${ds.rangeRow({ title: 'Порог узнавания', description: 'Чем выше, тем реже ошибки и тем чаще «Спикер 2».', min: 50, max: 100, value: threshold,
    ticks: [0, 20, 40, 60, 80, 100], hover, tipLeft: `${(threshold - 50) * 2}%`, tipLabel: `${threshold}%`, lo: 'мягче', hi: 'строже',
    onEnter: this.set({ hover: true }), onLeave: this.set({ hover: false }), onInput: (e) => this.setState({ threshold: Number(e.target.value) }) })}</div>
      ${stage(ds.toggle({ on, label: 'Пример', onClick: this.set({ on: !on }) }), ds.toggle({ on: false, label: 'Недоступно', disabled: true, hint: 'Сначала выберите фон' }),
    ds.pillGroup([{ label: 'Нет', on: true }, { label: 'Тонкая' }, { label: 'Широкая', disabled: true }], true),
    ds.mainBtn('Выгрузить'), ds.mainBtn('Выгрузить', null, { disabled: true, title: 'Нечего выгружать' }), ds.pickBtn(), ds.pickBtn('Разрезать', null, { icon: 'i-scissors', on: true }),
    ds.linkBtn('Проверить'), ds.linkBtn('Удалить', null, true),
    html`<button type="button" class="ui-button" style=${ds.addPill()} ...${hov(ds.HOVER_ADD)}>${Icon('i-plus', 14)}Добавить программу</button>`)}`);
  }

  render() {
    return html`<header><h1 style=${ds.title('left')}>Дизайн-система</h1><p style=${ds.note()}>ui/src/ds.js — правь там, страница перезагрузится сама</p></header>
      ${section('Чернила', swatches(['text', 'text2', 'text3', 'muted', 'dim', 'faint', 'ghost']))}
      ${section('Поверхности', swatches(['sunken', 'card', 'control', 'control2', 'hover', 'hoverUp', 'line', 'glass']))}
      ${section('Акцент и состояния', swatches(['accent', 'sel', 'selSoft', 'selFaint', 'ok', 'okSoft', 'bad', 'badSoft', 'warn']))}
      ${section('Радиусы', stage(Object.keys(R).map((name) => html`<div key=${name}>${swatch(`${name} · ${R[name]}`,
    { width: 88, height: 66, background: C.control2, borderRadius: R[name] })}</div>`)))}
      ${this.words()}
      ${section('Кнопки', stage(button('Дальше', 'primary'), button('Мне это не нужно', 'quiet'), button('Назад', 'ghost'),
    button('Дальше', 'primary', { disabled: true }), button('Проверить', 'ghost', { size: 'sm' }), button('Разрешить', 'primary', { size: 'xs' })))}
      ${this.cards()}${this.fields()}${this.small()}
      ${section('Прогресс', stage(ds.ring(64), html`<div style=${{ ...ds.progressTrack(), width: 260 }}><div style=${ds.progressFill(38)}></div></div>`, doneTick))}
      ${this.steps()}
      ${section('Выбор микрофона', html`<div class="swatches" style="grid-template-columns:1fr 1fr;gap:24px">${MIC_STATES.map(([name, model]) => html`<div
        key=${name}>${caption(name)}${ds.micPicker({ devices: MICS, defaultLabel: 'из системы', onToggle() {}, ...model })}</div>`)}</div>`)}
      ${this.rows()}${this.sliders()}${this.panel()}
      <footer>${caption('Все цвета, размеры и кнопки этой страницы — из приложения.')}</footer>`;
  }
}

/** The icons stand in the main page and are taken from there, so the stand never shows others. */
async function copySprite() {
  const page = new DOMParser().parseFromString(await (await fetch('./index.html')).text(), 'text/html');
  document.body.prepend(document.importNode(page.querySelector('svg'), true));
  const script = document.createElement('script');
  script.src = './vendor/sprite.js';
  document.body.append(script);
}

async function reloadOnChange() {
  const version = async () => {
    const { headers } = await fetch(MODULE, { method: 'HEAD', cache: 'no-store' });
    return headers.get('last-modified') || headers.get('etag');
  };
  const first = await version();
  setInterval(async () => {
    const now = await version().catch(() => first);
    if (now !== first) window.location.reload();
  }, 1000);
}

await copySprite();
render(html`<${Lab} />`, document.getElementById('lab'));
reloadOnChange();
