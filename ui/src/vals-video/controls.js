// The panel is described as groups of controls: {title, action, off, rows}, each row with the `kind` of control
// that draws it. This module binds such rows to members of the project.
import { LOOK, blockReaders, withBlock, withPart } from '../video-timeline.js';

/** Makers of rows for the members `values`, whose `readers` know the ranges and which `change(p, values)` sets. */
function controls(editor, name, values, readers, change) {
  const set = (patch, group) => editor.edit((p) => change(p, patch), group);
  const onCommit = () => editor.endGroup();
  const is = (member, value) => ({ on: values[member] === value, onClick: () => set({ [member]: value }) });
  return {
    values,
    set,
    is,
    /** `per` slider units make one of the member; `text` words the value, `also` adds to the edit. */
    slider(member, label, { per = 1, text, also, ...look } = {}) {
      const shown = (value) => Number((value * per).toFixed(3));
      const onInput = (e) => {
        const value = Number(e.target.value) / per;
        editor.edit((p) => (also || ((same) => same))(change(p, { [member]: value }), value), `${name} ${member}`);
      };
      const { min, max } = readers[member];
      return { kind: 'slider', label, min: shown(min), max: shown(max), value: shown(values[member]), text: text?.(values[member]), onInput, onCommit, ...look };
    },
    pills: (member, names) => ({ kind: 'pills', options: Object.entries(names).map(([value, label]) => ({ label, ...is(member, value) })) }),
    toggle: (member, label, look) => ({ kind: 'switch', label, on: values[member], onClick: () => set({ [member]: !values[member] }), ...look }),
    picker: (member, label) => ({ label, color: values[member], onColor: (colour) => set({ [member]: colour }, `${name} ${member}`), onCommit }),
    /** Ready colours, and last one of the user's own. */
    colours(member, ready) {
      const isOwn = !Object.hasOwn(ready, values[member]);
      const dots = Object.entries(ready).map(([dot, label]) => ({ label, dot, ...is(member, dot) }));
      return { kind: 'tiles', tiles: [...dots, { ...this.picker(member, 'Свой цвет'), on: isOwn, rainbow: !isOwn }] };
    },
  };
}

export const partControls = (editor, p, part) => controls(editor, part, p[part], LOOK[part], (now, values) => withPart(now, part, values));

export const blockControls = (editor, lane, block) => controls(
  editor, `${lane} ${block.id}`, block, blockReaders(editor.p, lane, block), (now, values) => withBlock(now, lane, block.id, values));

export const hint = (text) => ({ kind: 'hint', text });
export const PERCENT = { unit: '%' };
export const PIXELS = { unit: 'px' };

const SHAPES = { circle: ['Круг', 26, 26, 13], square: ['Квадрат', 26, 26, 7], rect: ['Прямоугольник', 36, 22, 6], tall: ['Портрет', 21, 28, 6] };

export const shapeTiles = (camera) => ({
  kind: 'tiles', big: true, tiles: Object.entries(SHAPES).map(([shape, [label, w, h, r]]) => ({ label, shape: { w, h, r }, ...camera.is('shape', shape) })),
});
