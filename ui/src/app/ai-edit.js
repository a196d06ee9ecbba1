// Corrections of a transcript by the language model, which the user takes over or not.
import { IDLE } from './ai.js';

/** What an edit of the text by the model has come to. */
export function editText({ changed, skipped, total }) {
  if (!changed) return skipped ? 'Модель не справилась с этим текстом. Он остался прежним.' : 'Менять нечего: текст уже в порядке.';
  const text = `Реплик изменится: ${changed} из ${total}. Порядок и имена сохраняются.`;
  return skipped ? `${text} Часть текста осталась прежней: модель с ней не справилась.` : text;
}

/** The lines are still those that the model was given. The page may have been opened since then. */
const isEditOf = (lines, edited) => lines?.length === edited.length
  && lines.every(({ text }, i) => text === (edited[i].was ?? edited[i].text));

export const aiEdit = {
  aiEditTranscript(instruction, title = '') {
    const body = instruction.trim();
    return body && this.startAi('edit', { body, title });
  },

  /** The result waits for the user's decision. */
  onAiEditDone({ key, changed = 0, skipped = 0, total = 0, utterances = [] }) {
    this._aiStream = null;
    this.setState(({ aiRequest: title }) => ({ ...IDLE, aiEditResult: { key, title, changed, skipped, total, utterances } }));
    this.say(editText({ changed, skipped, total }));
  },

  applyAiEdit() {
    const { aiEditResult: result } = this.state;
    const row = this.activeJob();
    if (!result?.utterances?.length || !row) return;
    if (this.findJob(result.key) !== row) {
      this.addError('Эта правка относится к другой записи. Откройте исходную запись.');
      return;
    }
    if (!isEditOf(row.transcript, result.utterances)) {
      this.addError('Расшифровка изменилась после начала обработки. Запустите правку заново.');
      return;
    }
    const transcript = row.transcript.map((line, i) => ({ ...line, text: result.utterances[i].text }));
    this.correctJob(row.id, (now) => ({ ...now, transcript }), { isAi: true });
    this.setState({ aiEditResult: null });
    this.addToast('Расшифровка обновлена');
  },

  undoAiEdit() {
    const row = this.activeJob();
    if (this.nextStep(row)?.isAi) this.takeStep(row.id);
    else this.addError('После правки нейронки расшифровка изменилась. Отмена затёрла бы новые изменения.');
  },

  dismissAiEdit() { this.setState({ aiEditResult: null }); },
};
