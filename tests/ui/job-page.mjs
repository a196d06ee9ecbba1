// Records for the tests and pictures of the record screen: a meeting with three voices and a text of any length.
import { openPage } from './app-page.mjs';

export const KEY = '/media/Планёрка.mp4';

const MEETING = [
  [0, 0, 'Коллеги, доброе утро. Начнём с Перми: склад открыли в понедельник, за три дня — четыреста двадцать заказов. Это больше, чем мы '
    + 'закладывали на всю неделю.'],
  [1, 14, 'Сами удивились. Но есть обратная сторона: курьеров хватает только до шести вечера.'],
  [1, 21, 'Потом доставка занимает уже не сорок минут, а полтора часа.'],
  [2, 29, 'Я посмотрела обращения в поддержку. Из шестидесяти двух жалоб сорок — как раз про вечер. Люди пишут спокойно, но второй раз '
    + 'уже не закажут.'],
  [0, 44, 'Когда сможет выйти вторая смена?'],
  [1, 47, 'Шестеро готовы хоть завтра. Ещё четверо — со среды, им нужно закончить обучение.'],
  [2, 55, 'Тогда предлагаю до среды ограничить вечерний радиус пятью километрами. Хотя бы не будем обещать лишнего.'],
  [0, 64, 'Согласна. Радиус сокращаем сегодня, вторую смену выводим завтра, в среду возвращаем всё как было.'],
  [1, 73, 'Теперь Екатеринбург. Склад готов, но кассу не приняли: у терминала старая прошивка. Поставщик обещает обновить её до пятницы.'],
  [0, 85, 'А если не успеет?'],
  [1, 87, 'Есть запасной терминал из Челябинска. Привезём за день, настройка — ещё пара часов.'],
  [2, 96, 'Мне для рассылки нужна точная дата. Двенадцатое декабря — можно обещать?'],
  [0, 103, 'Обещаем пятнадцатое. Лучше открыться раньше, чем извиняться.'],
  [1, 110, 'Поддерживаю. Я сегодня же напишу поставщику и попрошу письменный срок.'],
];

export const NAMES = ['Екатерина Преображенская', 'Александр Ветров', 'Мария Константинопольская-Белых'];
const NOW = Math.floor(new Date().setHours(11, 5, 0, 0) / 1000);

/** The meeting's lines over and over, one every `step` seconds once they repeat. */
export function utterances(count = MEETING.length, step = 3.6) {
  return Array.from({ length: count }, (_, i) => {
    const [speaker, at, text] = MEETING[i % MEETING.length];
    const start = i < MEETING.length ? at : i * step;
    const next = i + 1 < MEETING.length ? MEETING[i + 1][1] : (i + 1) * step;
    return { start, end: Math.max(start + 1, next - 0.8), speaker, text };
  });
}

export const record = (patch = {}) => ({
  key: KEY, file: KEY, created_at: NOW, updated_at: NOW, names: NAMES, duration_sec: 400,
  title: 'Запуск доставки в Перми и Екатеринбурге — планёрка с региональными менеджерами', model: 'gigaam-v4-rnnt',
  utterances: utterances(60, 6.6), ...patch,
});

export const SUMMARY = {
  text: `## Итог
Склад в Перми принял **420 заказов за три дня**, но вечером не хватает курьеров: доставка растягивается до полутора часов. [00:21]

## Решили
- Сегодня сократить вечерний радиус до 5 км [01:04]
- Завтра вывести вторую смену — шесть курьеров [00:47]
- Открыть Екатеринбург 15 декабря [01:43]

## Осталось открытым
- Успеет ли поставщик обновить кассу до пятницы. Запасной терминал — в Челябинске [01:13]`,
  created_at: NOW + 540, model: 'deepseek/deepseek-chat', provider: 'polza', prompt_id: 'summary', source_chars: 400,
};

export const CHAT = [
  ['user', 'Сколько заказов в Перми?'],
  ['assistant', 'За первые три дня — 420. Это больше, чем закладывали на неделю. [00:00]'],
  ['user', 'Кто что обещал и к какому сроку?'],
  ['assistant', '- **Александр** — вторая смена завтра [00:47]\n- **Александр** — письменный срок от поставщика, сегодня [01:50]\n'
    + '- **Екатерина** — открытие в Екатеринбурге 15 декабря [01:43]'],
].map(([role, content]) => ({ role, content, at: NOW }));

const prompt = (id, title, icon, color, kind) => ({ id, title, icon, color, kind, body: title, builtin: true });

export const AI = {
  enabled: true, provider: 'polza', model: 'deepseek/deepseek-chat', base_url: '', think: false,
  keys: [{ provider: 'polza', present: true, tail: 'f3a1' }], presets: [{ id: 'polza', label: 'Polza AI', needs_key: true }],
  ollama: { model: '', models: [] }, picked_by: { polza: ['deepseek/deepseek-chat', 'qwen/qwen3-max'] }, default_prompt: 'summary', prompt_overrides: [],
  prompts: [
    prompt('summary', 'Краткое содержание', 'i-sparkle', '#63c9f5', 'summary'),
    prompt('actions', 'Задачи и договорённости', 'i-check', '#6ee7b7', 'summary'),
    prompt('key', 'Ключевые моменты', 'i-list', '#f5c261', 'summary'),
    prompt('questions', 'Вопросы', 'i-info', '#b98af0', 'chat'),
    prompt('facts', 'Цифры и факты', 'i-gauge', '#63c9f5', 'chat'),
    prompt('disputes', 'Где не сошлись', 'i-users', '#f472b6', 'chat'),
    prompt('fillers', 'Убрать слова-паразиты', 'i-eraser', '#ff8a75', 'edit'),
  ],
};

/** The page with one record of the history open. */
export async function openRecord(patch, { replies = {}, size } = {}) {
  const opened = await openPage({
    history_page: { items: [record(patch)], total: 1, nextCursor: null }, ai_config: AI, ai_status: { running: false },
    list_speakers: [{ name: 'Мария Константинопольская-Белых' }, { name: 'Марина Осипова' }, { name: 'Александр Ветров' }], ...replies,
  }, size);
  await opened.page.waitForFunction(() => app.state.jobs.length && app.state.ai);
  await opened.page.evaluate(() => app.openHistoryJob(app.state.jobs[0].id)());
  await opened.page.waitForSelector('.jhead');
  return opened;
}
