#!/usr/bin/env node
// Copies the pages' libraries and fonts out of node_modules and writes the icon modules made from
// the icon packages. Nothing it writes is committed; it does nothing while its inputs are unchanged.
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..');
const MODULES = join(ROOT, 'node_modules');
const UI = join(ROOT, 'ui');
const VENDOR = join(UI, 'vendor');
const STAMP = join(VENDOR, '.stamp');

// [package file, file under ui/vendor]
const FILES = [
  ['preact/dist/preact.module.js', 'preact.module.js'],
  ['preact/LICENSE', 'preact.LICENSE.txt'],
  ['htm/dist/htm.module.js', 'htm.module.js'],
  ['htm/LICENSE', 'htm.LICENSE.txt'],
  ['hls.js/dist/hls.light.min.js', 'hls.light.min.js'],
  ['hls.js/LICENSE', 'hls.LICENSE.txt'],
  ['lucide-static/LICENSE', 'icons.LICENSE.txt'],
  ['@fontsource-variable/onest/LICENSE', 'onest/LICENSE.txt'],
  ['@fontsource-variable/golos-text/LICENSE', 'golos/LICENSE.txt'],
  ['@fontsource/unbounded/LICENSE', 'unbounded/LICENSE.txt'],
];

const FONTS = [
  { folder: 'onest', family: 'Onest', weight: '400 700',
    from: s => `@fontsource-variable/onest/files/onest-${s}-wght-normal.woff2`, ranges: '@fontsource-variable/onest' },
  { folder: 'unbounded', family: 'Unbounded', weight: '700',
    from: s => `@fontsource/unbounded/files/unbounded-${s}-700-normal.woff2`, ranges: '@fontsource/unbounded' },
  { folder: 'golos', family: 'Golos Text', weight: '400 800',
    from: s => `@fontsource-variable/golos-text/files/golos-text-${s}-wght-normal.woff2`, ranges: '@fontsource-variable/golos-text' },
];
const SUBSETS = ['cyrillic-ext', 'cyrillic', 'latin-ext', 'latin'];

// Sprite id -> name in the icon set, for a part of an icon followed by the numbers of its elements.
// The application's own drawings stand in index.html.
const SPRITE = {
  'i-link': 'link', 'i-clip': 'paperclip', 'i-chevd': 'chevron-down', 'i-chevup': 'chevron-up',
  'i-chevr': 'chevron-right', 'i-dots': 'ellipsis', 'i-arrowup': 'arrow-up', 'i-arrowleft': 'arrow-left',
  'i-check': 'check', 'i-profile': 'user', 'i-film': 'film', 'i-globe': 'globe', 'i-x': 'x', 'i-search': 'search',
  'i-info': 'info', 'i-pencil': 'pencil', 'i-trash': 'trash-2', 'i-minus': 'minus', 'i-scissors': 'scissors',
  'i-music': 'music', 'i-focus': 'focus', 'i-pointer': 'mouse-pointer-2', 'i-frame': 'frame', 'i-webcam': 'webcam',
  'i-crop': 'crop', 'i-square': 'square', 'i-clock': 'clock', 'i-text': 'type', 'i-list': 'list', 'i-users': 'users',
  'i-home': 'house', 'i-rotate': 'rotate-cw', 'i-gear': 'settings', 'i-sparkle': 'sparkles', 'i-bug': 'bug',
  'i-power': 'power', 'i-camera': 'camera', 'i-grip': 'grip-vertical', 'i-volume': 'volume-2', 'i-audio-lines': 'audio-lines',
  'i-region': 'scan', 'i-videocam': 'video', 'i-copy': 'copy', 'i-sliders2': 'sliders-vertical',
  'i-sliders': 'sliders-horizontal', 'i-download': 'download', 'i-spinner': 'loader-circle', 'i-folder': 'folder',
  'i-upload': 'upload', 'i-mic': 'mic', 'i-chip': 'cpu', 'i-eye': 'eye', 'i-eye-off': 'eye-off',
  'i-message': 'message-circle', 'i-app-window': 'app-window', 'i-settings2': 'settings-2', 'i-flask': 'flask-conical',
  'i-gauge': 'gauge', 'i-cloud': 'cloud', 'i-star': 'star', 'i-plus': 'plus', 'i-zoom-out': 'zoom-out',
  'i-zoom-in': 'zoom-in', 'i-undo': 'undo-2', 'i-redo': 'redo-2', 'i-wand': 'wand', 'i-monitor': 'monitor',
  'i-keyboard': 'keyboard', 'i-clapper': 'clapperboard', 'i-folder-watch': 'folder-search',
  'i-chat-text': 'message-square-text', 'i-brain': 'brain', 'i-eraser': 'eraser', 'i-drive': 'hard-drive',
  'i-blur': 'droplet', 'i-spot': 'lightbulb', 'i-mute': 'volume-x', 'i-play': 'play',
  'i-user-front': ['users', 0, 3], 'i-user-back': ['users', 1, 2],
  'i-home-door': ['house', 0], 'i-home-walls': ['house', 1],
  'i-list-1': ['list', 0, 3], 'i-list-2': ['list', 1, 4], 'i-list-3': ['list', 2, 5],
};

// The old set still has marks that the recent one gave up; the recent one has those of younger tools.
const BRAND_SETS = ['simple-icons', 'simple-icons-recent'];

// Brand marks of call services and tools: colour on the dark glass, programs that belong to the brand.
const LOGOS = {
  discord: ['#5865F2', 'discord.exe', 'com.hnc.discord'],
  zoom: ['#0E72FF', 'zoom.exe', 'cpthost.exe', 'us.zoom.xos'],
  microsoftteams: ['#6567AB', 'teams.exe', 'ms-teams.exe', 'com.microsoft.teams2', 'com.microsoft.teams'],
  telegram: ['#26A5E4', 'telegram.exe', 'ru.keepcoder.telegram'],
  slack: ['#E8F0F5', 'slack.exe', 'com.tinyspeck.slackmacgap'],
  skype: ['#00AFF0', 'skype.exe', 'com.skype.skype'],
  webex: ['#E8F0F5', 'webexmta.exe', 'com.cisco.webexmeetingsapp'],
  googlemeet: ['#00897B', 'googlemeet.exe'],
  googlechrome: ['#4285F4', 'chrome.exe', 'chrome', 'google-chrome'],
  microsoftedge: ['#007FE3', 'msedge.exe', 'msedge', 'microsoft-edge'],
  firefoxbrowser: ['#FF7139', 'firefox.exe', 'firefox', 'firefox-esr'],
  obsidian: ['#9C49FF', 'obsidian.exe'],
  notion: ['#E8F0F5', 'notion.exe'],
  ollama: ['#E8F0F5'],
  lmstudio: ['#8a97a8'],
  n8n: ['#EA4B71'],
};

// Makers of the recognition models. The last one has no free mark: a neutral wave in its colour.
const MAKERS = { nvidia: '#76B900', openai: '#10A37F' };
const WAVE_MARK = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32" fill="none" stroke="#21A038" '
  + 'stroke-width="3" stroke-linecap="round"><path d="M5 13v6M10.5 8v16M16 4v24M21.5 10v12M27 14v4"/></svg>\n';

const read = path => readFileSync(join(MODULES, path), 'utf8');
const write = (path, text) => { mkdirSync(dirname(path), { recursive: true }); writeFileSync(path, text); };

function fingerprint() {
  const hash = createHash('sha256').update(readFileSync(fileURLToPath(import.meta.url)));
  for (const name of ['preact', 'htm', 'hls.js', 'lucide-static', ...BRAND_SETS, '@fontsource/unbounded',
    '@fontsource-variable/onest', '@fontsource-variable/golos-text']) {
    hash.update(read(`${name}/package.json`));
  }
  return hash.digest('hex');
}

function copyFonts() {
  for (const font of FONTS) {
    const ranges = JSON.parse(read(`${font.ranges}/unicode.json`));
    const faces = SUBSETS.map(subset => {
      mkdirSync(join(VENDOR, font.folder), { recursive: true });
      cpSync(join(MODULES, font.from(subset)), join(VENDOR, font.folder, `${subset}.woff2`));
      return `@font-face {
  font-family: '${font.family}';
  font-style: normal;
  font-weight: ${font.weight};
  font-display: swap;
  src: url(./${subset}.woff2) format('woff2');
  unicode-range: ${ranges[subset]};
}
`;
    });
    write(join(VENDOR, font.folder, `${font.folder}.css`), faces.join(''));
  }
}

// The package's pictures are plain lists of elements, one a line.
function iconElements(name) {
  const svg = read(`lucide-static/icons/${name}.svg`);
  const body = svg.slice(svg.indexOf('>', svg.indexOf('<svg')) + 1);
  return [...body.matchAll(/<([a-z]+)\s([^>]*?)\/>/g)].map(([, tag, attributes]) =>
    [tag, Object.fromEntries([...attributes.matchAll(/([\w-]+)="([^"]*)"/g)].map(a => [a[1], a[2]]))]);
}

function writeIcons() {
  const names = readdirSync(join(MODULES, 'lucide-static/icons'))
    .filter(file => file.endsWith('.svg')).map(file => file.slice(0, -4)).sort();
  const entries = names.map(name => `  ${JSON.stringify(name)}: ${JSON.stringify(iconElements(name))},\n`);
  write(join(UI, 'src/icons-lucide.js'), `// Written by tools/vendor.mjs.\nexport const LUCIDE = {\n${entries.join('')}};\n`
    + 'export const LUCIDE_NAMES = Object.keys(LUCIDE);\n');

  const sprite = Object.fromEntries(Object.entries(SPRITE).map(([id, icon]) => {
    const [name, ...parts] = [icon].flat();
    const elements = iconElements(name);
    return [id, parts.length ? parts.map(n => elements[n]) : elements];
  }));
  write(join(VENDOR, 'sprite.js'), `// Written by tools/vendor.mjs: fills the page's icon sprite before anything is drawn.
(() => {
  const SVG = 'http://www.w3.org/2000/svg';
  const make = (tag, attributes, children = []) => {
    const element = document.createElementNS(SVG, tag);
    for (const name in attributes) element.setAttribute(name, attributes[name]);
    element.append(...children);
    return element;
  };
  const icons = ${JSON.stringify(sprite)};
  document.getElementById('sprite').append(...Object.entries(icons).map(([id, elements]) =>
    make('symbol', { id, viewBox: '0 0 24 24' }, elements.map(([tag, attributes]) => make(tag, attributes)))));
})();
`);
}

const brandPath = slug => {
  const file = BRAND_SETS.map(name => `${name}/icons/${slug}.svg`).find(name => existsSync(join(MODULES, name)));
  return /<path d="([^"]+)"/.exec(read(file))[1];
};

function writeLogos() {
  const entries = Object.entries(LOGOS).map(([slug, [color, ...exes]]) => [slug, { color, exes, d: brandPath(slug) }])
    .map(([slug, logo]) => `  ${slug}: ${JSON.stringify(logo)},\n`);
  write(join(UI, 'src/logos.js'), `// Written by tools/vendor.mjs.
const LOGOS = {
${entries.join('')}};

export function logoFor(exe) {
  const key = String(exe || '').toLowerCase();
  const slug = Object.keys(LOGOS).find(name => LOGOS[name].exes.includes(key)) || key;
  return Object.hasOwn(LOGOS, slug) ? LOGOS[slug] : null;
}
`);
  for (const [slug, color] of Object.entries(MAKERS)) {
    write(join(UI, `logos/${slug}.svg`),
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="${color}"><path d="${brandPath(slug)}"/></svg>\n`);
  }
  write(join(UI, 'logos/sber.svg'), WAVE_MARK);
}

const wanted = fingerprint();
if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === wanted && existsSync(join(UI, 'src/icons-lucide.js'))
  && existsSync(join(UI, 'src/logos.js')) && existsSync(join(UI, 'logos/sber.svg'))) {
  process.exit(0);
}
rmSync(VENDOR, { recursive: true, force: true });
for (const [from, to] of FILES) {
  write(join(VENDOR, to), read(from).replace(/\n\/\/# sourceMappingURL=.*/, ''));
}
copyFonts();
writeIcons();
writeLogos();
writeFileSync(STAMP, wanted);
