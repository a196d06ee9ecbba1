// The video editor's builders: panel controls, timeline, export foot and filter chain. Their rules stand in editor.css.
export * from './ds-video/controls.js';
export * from './ds-video/export-footer.js';
export * from './ds-video/filters.js';
export * from './ds-video/lanes.js';
export * from './ds-video/ruler.js';
export * from './ds-video/strip.js';
export { BG_PRESETS } from './video/looks.js';
