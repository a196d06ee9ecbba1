// Catching a key combination for a global action, and giving it back.
import { HOST_OS, HOTKEY_TITLES, MAX_F_KEY, codeToName, comboLabel, isModifierCode, sameCombo } from '../util.js';

const CAPTURE_MS = 6000;

// Without Ctrl, Alt or Super only keys that nobody types with may stand alone.
const ALONE = new Set(['Pause', 'Insert', 'Home', 'End', 'PageUp', 'PageDown', 'ScrollLock', 'PrintScreen',
  ...Array.from({ length: MAX_F_KEY }, (_, i) => `F${i + 1}`)]);

const MAC_ALONE = 'Одна клавиша годится только из F-ряда: Fn+F5 приходит как F5, а на большой клавиатуре подходят и '
  + 'F13–F19. Для остальных нужен ⌘, ⌥ или ⌃ — иначе ';

const TEXTS = {
  macos: {
    taken: 'Некоторые сочетания macOS забирает себе',
    alone: (action) => MAC_ALONE + (action === 'dictate'
      ? 'диктовка включалась бы посреди набора текста. Или нажмите кнопку Fn рядом.'
      : 'клавиша срабатывала бы посреди набора текста.'),
  },
  windows: {
    taken: 'Некоторые сочетания с Win Windows забирает себе',
    alone: () => 'Нужен Ctrl, Alt или Win — либо служебная клавиша: Pause, Insert или F-ряд',
  },
  linux: {
    taken: 'Некоторые сочетания рабочий стол забирает себе',
    alone: () => 'Нужен Ctrl, Alt или Super — либо служебная клавиша: Pause, Insert или F-ряд',
  },
}[HOST_OS];

const MODIFIERS = [['ctrlKey', 'ctrl'], ['shiftKey', 'shift'], ['altKey', 'alt'], ['metaKey', 'super']];

// The web view leaves Super out of the modifiers of other keys, and where Ctrl+Shift switches the layout, the second of the two.
const MODIFIER_KEYS = {
  ControlLeft: 'ctrl', ControlRight: 'ctrl', ShiftLeft: 'shift', ShiftRight: 'shift', AltLeft: 'alt', OSLeft: 'super', OSRight: 'super',
};

export const hotkeys = {
  startHotkeyCapture(action) {
    return (e) => {
      this.stop(e);
      this._modifiersDown = new Set();
      this.setState({ dictationCapture: action });
      this.say('Нажмите комбинацию');
      window.addEventListener('keydown', this.onHotkeyCapture, true);
      window.addEventListener('keyup', this.onHotkeyCapture, true);
      window.addEventListener('pointerdown', this.cancelHotkeyCapture, true);  // the next keys are meant for something else
      this.awaitHotkey();
    };
  },

  /** Each key gives the whole time again, here and in the program: who is told why it won't do has to read that first. */
  awaitHotkey() {
    this.backend.holdHotkeys(false);
    clearTimeout(this._captureTimer);
    this._captureTimer = setTimeout(() => {
      if (!this.state.dictationCapture) return;
      this.cancelHotkeyCapture();
      this.addInfo(`Комбинация не поймана. ${TEXTS.taken} — выберите другое.`);
    }, CAPTURE_MS);
  },

  onHotkeyCapture(e) {
    e.preventDefault();
    e.stopPropagation();
    if (MODIFIER_KEYS[e.code]) this._modifiersDown[e.type === 'keydown' ? 'add' : 'delete'](MODIFIER_KEYS[e.code]);
    const action = this.state.dictationCapture;
    if (!action || e.type === 'keyup') return;
    if (e.code === 'Escape') {
      this.cancelHotkeyCapture();
      return;
    }
    this.awaitHotkey();
    if (isModifierCode(e.code)) return;
    const name = codeToName(e.code);
    if (!name) {
      this.addError('Эту клавишу назначить нельзя — система горячих клавиш её не знает. Выберите другую.');
      return;
    }
    const modifiers = MODIFIERS.filter(([pressed, word]) => e[pressed] || this._modifiersDown.has(word)).map(([, word]) => word);
    if (!modifiers.some((word) => word !== 'shift') && !ALONE.has(name)) {
      this.addError(TEXTS.alone(action));
      return;
    }
    const combo = [...modifiers, name].join('+');
    const other = this.actionWithCombo(combo, action);
    if (other) {
      this.addError(`Это сочетание уже стоит на «${HOTKEY_TITLES[other] || other}». Нажмите другое.`);
      return;
    }
    this.cancelHotkeyCapture();
    this.addToast(`Назначено: ${comboLabel(combo)}`);
    this.storeHotkey(action, combo, combo);
  },

  actionWithCombo(combo, except) {
    const bindings = { ...this.state.hotkeyBindings, dictate: this.state.dictationHotkey };
    return Object.keys(bindings).find((action) => action !== except && sameCombo(bindings[action], combo));
  },

  cancelHotkeyCapture() {
    clearTimeout(this._captureTimer);
    window.removeEventListener('keydown', this.onHotkeyCapture, true);
    window.removeEventListener('keyup', this.onHotkeyCapture, true);
    window.removeEventListener('pointerdown', this.cancelHotkeyCapture, true);
    if (this.state.dictationCapture) this.backend.holdHotkeys(true);
    this.setState({ dictationCapture: null });
  },

  /** `shown` is what the page displays, `sent` what the settings get. */
  storeHotkey(action, shown, sent) {
    this.setState(({ hotkeyBindings }) => ({
      hotkeyBindings: { ...hotkeyBindings, [action]: shown },
      ...(action === 'dictate' ? { dictationHotkey: shown } : {}),
    }));
    this.backend.setHotkey(action, sent);
  },

  /** The window never receives the Fn key, so it has a button of its own. */
  useDictationFn() {
    const combo = this.state.dictationHotkey === 'fn' ? this.state.hotkeyDefaults.dictate : 'fn';
    this.cancelHotkeyCapture();
    this.storeHotkey('dictate', combo, combo);
  },

  resetHotkey(action) {
    this.cancelHotkeyCapture();
    this.storeHotkey(action, this.state.hotkeyDefaults[action] || '', '');
  },

  /** An empty text would bring a factory combination back; "none" keeps the action without one. */
  unsetHotkey(action) {
    this.cancelHotkeyCapture();
    this.storeHotkey(action, '', this.state.hotkeyDefaults[action] ? 'none' : '');
  },
};
