// The editor's model: pure functions of a time, the project `p` and the pointer's trail. The stage and the export
// both take every number from here. Times are ms of the recording; nothing here knows a document or a window.
export * from './video/edits.js';
export * from './video/geometry.js';
export * from './video/looks.js';
export * from './video/numbers.js';
export * from './video/project.js';
export * from './video/time.js';
export * from './video/trail.js';
export * from './video/zoom.js';
