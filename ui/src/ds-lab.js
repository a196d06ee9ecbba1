// The design stand: every token and control, drawn by the builders and the sheet that the screens use. Open it from a
// static server; it reloads itself when the kit changes.
import * as ds from './ds.js';
import { VideoStand } from './ds-lab-video.js';
import { List } from './list.js';
import { Component, Icon, html, render } from './util.js';

const WATCHED = ['./src/ds.js', './kit.css', './tokens.css', './editor.css'];

const section = (name, ...content) => html`<section key=${name}>${ds.groupHead(name)}${content}</section>`;
const stage = (...children) => html`<div class="stage">${children}</div>`;
const columns = (count, ...children) => html`<div class="columns" style=${{ '--count': count }}>${children}</div>`;
const caption = (text) => html`<span class="tiny muted">${text}</span>`;

const swatch = (name, look) => html`<div key=${name} style=${{ display: 'flex', flexDirection: 'column', gap: 6 }}>
  <div style=${{ height: 52, borderRadius: 'var(--r-ctl)', ...look }}></div>${caption(name)}</div>`;
const swatches = (names) => html`<div class="swatches">${names.map((name) => swatch(name, { background: `var(--${name})` }))}</div>`;

const button = (text, kind, options) => ds.btn(text, undefined, { kind, ...options });

const doneTick = html`<span class="mk okay">${Icon('i-check', 12, 3)}</span>`;

const STEPS = ['Расшифровка', 'Диктовка', 'Созвоны', 'Конспекты', 'Готово'];
const PROGRAMS = ['Zoom', 'Telegram', 'Discord', 'Контур.Толк', 'Яндекс Телемост'];
const MICS = [{ label: 'Встроенный микрофон', meta: 'из системы' }, { label: 'Гарнитура Jabra Evolve 65', on: true }];
const MIC_STATES = [
  ['звук есть', { label: 'Гарнитура Jabra Evolve 65', state: 'ok', showLevel: true, levelPct: 46 }],
  ['тишина дольше пяти секунд', { label: 'Гарнитура Jabra Evolve 65', state: 'silent', showLevel: true, levelPct: 0 }],
  ['выбранного нет', { label: 'Встроенный микрофон · из системы', state: 'missing', stateBad: true, onKeepSystem() {},
    stateText: 'Выбранный микрофон не подключён — пока пишется микрофон системы.' }],
  ['микрофонов нет', { label: 'Микрофона нет', state: 'none', stateText: 'Подключите микрофон — он появится в списке.' }],
  ['поиск', { label: 'Ищу микрофоны…', state: 'loading' }],
];

class Lab extends Component {
  state = {
    programs: ['Zoom', 'Telegram'], open: null, card: 'local', mode: 'Оба', chip: 'Авто', step: 2, on: true, level: 100,
    threshold: 80,
  };

  set(patch) { return () => this.setState(patch); }

  words() {
    return section('Кегли', ['title', 'lead', 'small', 'tiny', 'micro'].map((name) => html`<div key=${name}
      style=${{ display: 'flex', alignItems: 'baseline', gap: 16 }}><span class=${name}>Планёрка с региональными менеджерами</span>${caption(name)}</div>`));
  }

  /** A field and, while it is the open one, its list. */
  select(key, field, entries) {
    const open = this.state.open === key;
    return html`<div>${ds.selectField({ ...field, open, onToggle: this.set({ open: open ? null : key }) })}${
      open && html`<${List} role="listbox" label=${field.label} onClose=${this.set({ open: null })}>${
        entries.map((entry) => ds.opt({ role: 'option', onClick: this.set({ open: null }), ...entry }))}<//>`}</div>`;
  }

  cards() {
    const choice = (key, icon, title) => ds.card({ icon, title, role: 'radio', on: this.state.card === key, onClick: this.set({ card: key }) });
    return section('Карточки и отметки', columns(3, choice('local', 'i-monitor', 'Локально'), choice('cloud', 'i-cloud', 'В облаке'),
      stage([true, false].map((on) => ds.checkbox(on)), ['on', '', 'bad'].map((tone) => ds.iconBox('i-mic', { tone })))));
  }

  fields() {
    const { programs } = this.state;
    const entry = (name) => {
      const on = programs.includes(name);
      return { label: name, icon: ds.checkbox(on), onClick: this.set({ programs: on ? programs.filter((one) => one !== name) : [...programs, name] }) };
    };
    return section('Поля и списки', columns(3,
      this.select('programs', { label: 'Программы', value: `Выбрано ${programs.length} · ${programs.join(', ')}`, tall: true }, PROGRAMS.map(entry)),
      ds.selectField({ label: 'Программы', value: 'Ничего не выбрано', tall: true, bad: true }),
      ds.input({ label: 'Ключ', value: '••••••••4f2a' })));
  }

  small() {
    const { mode, chip } = this.state;
    return section('Сегменты, чипы, ярлычки', stage(
      ds.segmentBar(['Пока держу', 'Оба', 'По нажатию'].map((label) => ({ label, on: mode === label, onClick: this.set({ mode: label }) }))),
      ['Авто', 'Русский', 'English'].map((name) => ds.chip(name, this.set({ chip: name }), { on: chip === name })),
      [['ok', 'готово'], ['bad', 'ошибка'], ['accent', 'новое'], ['', 'нейтральный']].map(([tone, text]) => ds.badge(text, tone))));
  }

  steps() {
    const { step } = this.state;
    return section('Шапка шагов',
      ds.stepLine(STEPS.map((label, i) => ({ label, done: i < step, active: i === step, onClick: i < step ? this.set({ step: i }) : undefined }))),
      stage(STEPS.map((name, i) => ds.chip(name, this.set({ step: i }), { on: i === step }))));
  }

  microphones() {
    return section('Выбор микрофона', columns(2, MIC_STATES.map(([name, model]) => html`<div key=${name}>${caption(name)}${ds.micPicker(model,
      this.select(name, { label: 'Микрофон', value: model.label, icon: 'i-mic', disabled: ['none', 'loading'].includes(model.state) }, MICS))}</div>`)));
  }

  rows() {
    const row = (icon, name, size, mark) => html`<div class="lrow" key=${name}>${ds.iconBox(icon, { size: 15 })}<span class="grow nm">${name}</span>${
      caption(size)}${mark}</div>`;
    return section('Строка списка', columns(2, html`<div class="box">${row('i-sparkle', 'GigaAM v4', '276 МБ', doneTick)}${
      row('i-users', 'Модель голосов', '~82 МБ', ds.ring(64, 20))}${row('i-film', 'FFmpeg', '~110 МБ', caption('в очереди'))}</div>`),
    ds.divider(), ds.note('Размеры примерные: точный приходит вместе с загрузкой.'));
  }

  panel() {
    return section('Панель мастера', html`<div class="grid"><div class="glass">${ds.title('Что настроить')}${
      ds.lead('Отметьте нужное — остальное можно включить позже.')}${stage(button('Назад'), button('Дальше', 'primary'))}</div></div>`);
  }

  sliders() {
    const { on, level, threshold } = this.state;
    const keep = (name) => (e) => this.setState({ [name]: Number(e.target.value) });
    const filters = { label: 'Фильтры микрофона', active: true, onOpen() {} };
    return section('Переключатели, ползунки, кнопки строк',
      columns(2, ds.mixerChannel({ label: 'Микрофон', value: level, level: 0.3, meter: true, filters, onInput: keep('level') }),
        html`<div>${ds.label('Порог узнавания')}${ds.desc('Чем выше, тем реже ошибки и тем чаще «Спикер 2».')}${
          ds.rangeRow({ label: 'Порог узнавания', min: 50, max: 100, value: threshold, onInput: keep('threshold'), onCommit() {} })}</div>`),
      stage(ds.toggle({ on, label: 'Пример', onClick: this.set({ on: !on }) }),
        ds.toggle({ on: false, label: 'Недоступно', disabled: true, hint: 'Сначала выберите фон' }),
        ds.pillGroup([{ label: 'Нет', on: true }, { label: 'Тонкая' }, { label: 'Широкая', disabled: true }], true),
        ds.mainBtn('Отмена'), ds.mainBtn('Отправить', undefined, { kind: 'primary' }), ds.pickBtn('Папка'), ds.iconButton('Разрезать', 'i-scissors'),
        ds.linkBtn('Проверить'), ds.linkBtn('Удалить', undefined, { danger: true }), ds.addPill('Добавить программу')));
  }

  render() {
    return html`<header>${ds.title('Дизайн-система')}${ds.note('ui/src/ds.js — правь там, страница перезагрузится сама')}</header>
      ${section('Чернила', swatches(['text', 'text2', 'text3', 'muted', 'dim', 'faint', 'ghost']))}
      ${section('Поверхности', swatches(['sunken', 'card', 'control', 'control2', 'hover', 'hover-up', 'line', 'glass']))}
      ${section('Акцент и состояния', swatches(['accent', 'sel', 'sel-soft', 'sel-faint', 'ok', 'ok-soft', 'bad', 'bad-soft', 'warn']))}
      ${section('Радиусы', stage(['panel', 'card', 'ctl', 'chip', 'pill'].map((name) => html`<div key=${name}>${
    swatch(name, { width: 88, height: 66, background: 'var(--control2)', borderRadius: `var(--r-${name})` })}</div>`)))}
      ${this.words()}
      ${section('Кнопки', stage(button('Дальше', 'primary'), button('Мне это не нужно', 'quiet'), button('Назад'),
    button('Дальше', 'primary', { disabled: true }), button('Проверить', 'sm'), button('Разрешить', 'xs primary')))}
      ${this.cards()}${this.fields()}${this.small()}
      ${section('Прогресс', stage(ds.ring(64), ds.progressBar(38, { style: { width: 260 } }), ds.spinner(), doneTick))}
      ${this.steps()}
      ${this.microphones()}
      ${this.rows()}${this.sliders()}${this.panel()}
      <${VideoStand} section=${section} />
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
  const stamp = async (file) => {
    const { headers } = await fetch(file, { method: 'HEAD', cache: 'no-store' });
    return headers.get('last-modified') || headers.get('etag');
  };
  const version = async () => (await Promise.all(WATCHED.map(stamp))).join();
  const first = await version();
  setInterval(async () => {
    const now = await version().catch(() => first);
    if (now !== first) window.location.reload();
  }, 1000);
}

await copySprite();
render(html`<${Lab} />`, document.getElementById('lab'));
reloadOnChange();
