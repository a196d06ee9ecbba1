// The icon picker's groups and its Russian search words. Icon names are English.

// A group takes a name when any of its words occurs in it; the first group wins.
const GROUPS = Object.entries({
  'Время': 'clock calendar timer alarm watch hourglass history',
  'Погода и природа': 'sun moon cloud-rain cloud-snow cloud-sun cloud-moon cloud-drizzle cloud-fog cloud-hail '
    + 'cloud-lightning snow wind thermometer umbrella tree leaf flower sprout mountain droplet flame rainbow tornado haze '
    + 'fish bird bug paw shell cherry grape apple carrot wheat',
  'Люди и общение': 'user contact person baby smile frown meh annoyed laugh angry message mail send phone at-sign speech '
    + 'megaphone bell hand thumbs heart inbox reply forward',
  'Файлы и папки': 'file folder archive save clipboard book notebook newspaper sheet paperclip binder paper sticky',
  'Текст и правка': 'text type font align list heading bold italic underline strikethrough indent quote pencil pen eraser '
    + 'highlighter case- spell script table columns rows wrap letter',
  'Медиа': 'play pause video camera image music audio film mic volume speaker headphones disc radio tv podcast subtitles '
    + 'captions clapperboard gallery',
  'Устройства и сеть': 'monitor laptop smartphone tablet server database hard-drive cpu wifi bluetooth cast router cable usb '
    + 'plug battery signal cloud globe network ethernet memory mouse keyboard printer antenna satellite',
  'Деньги и покупки': 'dollar euro pound yen rupee bitcoin coin banknote credit-card wallet receipt shopping store percent '
    + 'currency gift ticket package truck tag',
  'Графики и данные': 'chart graph trending activity gauge sigma calculator binary hash function variable scale ruler divide '
    + 'equal infinity',
  'Замки и предупреждения': 'lock key shield fingerprint eye ban alert radiation biohazard skull siren help question info scan',
  'Стрелки и переходы': 'arrow chevron corner move redo undo refresh rotate navigation compass expand shrink maximize minimize '
    + 'fold import export download upload share external log-in log-out step- skip repeat shuffle merge split git- link route '
    + 'milestone',
  'Фигуры и знаки': 'circle square triangle hexagon octagon diamond plus minus check dot ellipsis grip asterisk slash star '
    + 'sparkle flag bookmark badge award crown target zap',
}).map(([label, words]) => ({ label, words: words.split(' ') }));
const REST = 'Прочее';

const TRANSLATIONS = Object.fromEntries(`дом house; список list; люди users; человек user; настройки settings; поиск search;
  звезда star; сердце heart; галочка check; крест x; папка folder; файл file; скрепка paperclip; ссылка link; замок lock;
  ключ key; глаз eye; часы clock; календарь calendar; почта mail; телефон phone; микрофон mic; видео video; камера camera;
  музыка music; книга book; карандаш pencil; ручка pen; корзина trash; копия copy; скачать download; загрузить upload;
  молния zap; огонь flame; лампочка lightbulb; мозг brain; робот bot; чат message-circle; сообщение message-square;
  вопрос circle-question-mark; восклицание circle-alert; информация info; график chart-line; диаграмма chart-pie;
  таблица table; деньги banknote; цель target; флаг flag; закладка bookmark; тег tag; метка tag; самолёт plane; ракета rocket;
  подарок gift; кофе coffee; солнце sun; луна moon; облако cloud; щит shield; колокол bell; кнопка circle;
  стрелка arrow-right; плюс plus; минус minus; обновить refresh-cw; сохранить save; печать printer; дерево tree-pine;
  кубик box; блокнот notebook; заметка sticky-note; мысли brain; идея lightbulb; время clock; задача square-check;
  дело square-check; галка check`.split(';').map((pair) => pair.trim().split(' ')));

// About two thousand names are sorted into groups once for each loaded set.
const groupsOf = new WeakMap();

function groupNames(names) {
  if (!groupsOf.has(names)) {
    const byLabel = new Map([...GROUPS.map(({ label }) => label), REST].map((label) => [label, []]));
    for (const name of names) {
      const group = GROUPS.find(({ words }) => words.some((word) => name.includes(word)));
      byLabel.get(group ? group.label : REST).push(name);
    }
    groupsOf.set(names, [...byLabel].map(([label, items]) => ({ label, items })));
  }
  return groupsOf.get(names);
}

const MIN_SHARE = 6;

/** Groups with matches; without a query each shows its share of the portion, so that all are on the first screen. */
export function iconGroups(names, query, portion) {
  const text = String(query || '').trim().toLowerCase();
  const term = Object.hasOwn(TRANSLATIONS, text) ? TRANSLATIONS[text] : text;
  const matching = groupNames(names).map(({ label, items }) => ({ label, items: items.filter((name) => name.includes(term)) }));
  const found = matching.reduce((sum, { items }) => sum + items.length, 0);
  const shareOf = ({ items }) => (text ? items.length : Math.max(MIN_SHARE, Math.round((portion * items.length) / found)));
  return {
    found,
    groups: matching.filter(({ items }) => items.length)
      .map((group) => ({ label: group.label, items: group.items.slice(0, shareOf(group)) })),
  };
}
