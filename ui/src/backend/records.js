// What the user asks for files, links, records and saved voices.
import { isAnybody, sameName, withoutNamesakes } from '../app/speakers.js';
import { asList } from '../common.js';
import { basename, errorText, plural } from '../format.js';
import { AUDIO_EXTS, VIDEO_EXTS } from '../util.js';
import { isRunning, recordId, rowOf, waitsForModels, withChange } from './rows.js';

const MEDIA_EXTS = [...VIDEO_EXTS, ...AUDIO_EXTS];
const SENT_MS = 1400;
const HELD_TOGETHER_MS = 300;
const MOST_NAMED = 5;
const VOICE_WORK_MS = 800;

const inRecords = (n) => `в ${plural(n, 'записи', 'записях', 'записях')}`;
const address = (row) => ({ key: recordId(row), createdAt: row.histTs || null });

const isNamed = (row, name) => (row.speakers || []).some((speaker) => sameName(speaker.name, name));

/** The patch that gives a known voice its new name wherever the page shows it. */
function renamedVoice({ jobs, savedSpeakers, speakerOpenNames }, oldName, name, samePerson) {
  const renamed = (one) => (sameName(one.name, oldName) ? { ...one, name } : one);
  const withName = (row) => {
    const now = { ...row, speakers: row.speakers.map(renamed) };
    return samePerson ? withoutNamesakes(now, name) : now;  // else the back end may still ask who is who
  };
  return {
    jobs: jobs.map((row) => (isNamed(row.record, oldName) ? withChange(row, withName) : row)),
    savedSpeakers: savedSpeakers.filter((one) => !sameName(one.name, name) || sameName(one.name, oldName)).map(renamed),
    speakerOpenNames: (speakerOpenNames || []).map((open) => (sameName(open, oldName) ? name : open)),
  };
}

// The field makes spaces of the line ends in what is pasted.
const SECOND_LINK = /\shttps?:\/\//i;

/** A link's events carry its normalised address, so its row must be made under the same. */
const linkKey = (text) => (URL.canParse(text) ? new URL(text).href : text);

export const recordMethods = {
  // ---- queue and links ---------------------------------------------------------------------

  /** For what the home switch says; again: what waited for a model goes on as it was asked for. */
  enqueue(paths, again) {
    return this.loudly('enqueue_paths', { paths, again });
  },
  /** Files that failed for want of a model, now that one has come. */
  resumeWaitingFiles() {
    const waiting = this.app.state.jobs.filter(waitsForModels);
    if (waiting.length) this.enqueue(waiting.map(({ file }) => file), true);
  },
  chooseSpeakers(file, count) { return this.quietly('choose_speakers', { file, count }); },
  cancelJob(id) {
    return this.invoke('cancel_job', { file: id }).catch(() => '');
  },
  youtubeLogin() {
    return this.loudly('youtube_login', {}, { label: 'Вход в YouTube: ' });
  },
  youtubeLogout() {
    return this.loudly('youtube_logout', {}, {
      label: 'Выход из YouTube: ',
      done: () => {
        this.app.setState({ youtubeIn: false });
        this.app.addToast('Вы вышли из YouTube');
      },
    });
  },
  /** Nothing when the link is refused. Its events may come before the answer and make its row. */
  retryUrl(url) {
    return this.loudly('transcribe_url', { url }, {
      label: 'Ссылка: ',
      done: () => {
        const row = this.app.findJob(url);
        if (!row || !isRunning(row)) this.upsertJob(url, basename(url) || url, { status: 'queued' });
      },
    });
  },

  fetchSound(file) {
    return this.loudly('fetch_sound', { file });
  },

  /** The home screen's button: a link is sent, an empty field asks for files. */
  async onSend() {
    const text = this.app.state.linkText.trim();
    if (!text) {
      await this.pickFiles();
      return;
    }
    if (!/^https?:\/\//i.test(text)) {
      this.app.addError('Это не похоже на ссылку — вставьте адрес http(s) или выберите файл');
      return;
    }
    if (SECOND_LINK.test(text)) {
      this.app.addError('Здесь несколько ссылок — вставляйте их по одной');
      return;
    }
    this.app.setState({ linkText: '' });
    if (await this.retryUrl(linkKey(text)) === undefined) {
      this.app.setState({ linkText: text });
      return;
    }
    this.app.setState({ sent: true });
    setTimeout(() => this.app.setState({ sent: false }), SENT_MS);
  },

  async pickFiles() {
    const paths = await this.pick({ multiple: true, filters: [{ name: 'Медиа', extensions: MEDIA_EXTS }] }, 'Выбор файлов: ');
    if (paths.length) await this.enqueue(paths);
  },
  async pickFolder(assign) {
    const [path] = await this.pick({ directory: true }, 'Выбор папки: ');
    if (path) assign(path);
  },

  // ---- speakers ----------------------------------------------------------------------------

  async renameSpeakerCommit(row, index, name) {
    const voice = String(name || '').trim();
    if (!row || !voice) return;
    let count;
    const file = recordId(row);
    // A voice may have to be heard first, and its name be taken back meanwhile. Others don't wait: the program has to know by which
    // number and name they go now.
    const whose = `${file}#${index}`;
    const told = Promise.resolve(this._voicesTold.get(whose)).catch(() => {})
      .then(() => this.invoke('rename_speaker', { file, speaker: index, name: voice }));
    this._voicesTold.set(whose, told);
    try {
      count = await told;
    } catch (error) {
      // The name goes to the disk with the record's edits, whatever becomes of the voice.
      this.app.addInfo(`Имя «${voice}» остаётся в этой записи, но ${errorText(error)}`);
      return;
    }
    // Else only what it was called before is taken back.
    const isSaved = asList(await this.refreshSpeakers()).some((one) => sameName(one.name, voice));
    if (isSaved && !isAnybody(voice)) {
      this.app.addToast(`Голос «${voice}» запомнен${count ? ` и узнан ещё ${inRecords(count)}` : ''}`);
    }
    if (count) this.restoreHistory();
  },
  refreshSpeakers() {
    return this.quietly('list_speakers', {}, (reply) => ({ savedSpeakers: asList(reply) }));
  },
  async renameSavedSpeaker(oldName, newName, samePerson = false) {
    const name = String(newName || '').trim();
    if (!name || name === oldName) return;
    const isTaken = this.app.state.savedSpeakers.some((voice) => sameName(voice.name, name) && !sameName(voice.name, oldName));
    const edited = this.app.state.jobs.filter((row) => row.edited && isNamed(row, oldName));
    // A long history takes its time: the new name stands at once, and the page says that there is more to do.
    if (!isTaken || samePerson) {
      this.app.setState((state) => renamedVoice(state, oldName, name, samePerson), () => this.app.followRow(name));
    }
    const tellWork = setTimeout(() => this.app.setState({ voiceAtWork: name }), VOICE_WORK_MS);
    // Broken off, it would leave two names for him.
    const count = await this.app.holdWindowFor(this.loudly('rename_saved_speaker', { oldName, newName: name, samePerson }));
    clearTimeout(tellWork);
    this.app.setState({ voiceAtWork: '' });
    this.refreshSpeakers();
    if (count === undefined || count === null) {
      this.restoreHistory();
      if (count === null) this.app.whenFree(() => this.askIfSamePerson(oldName, name));
      return;
    }
    this.app.addToast(`Голос переименован${count ? `, имя заменено ${inRecords(count)}` : ''}`);
    // An edit that was written meanwhile brought the old name back.
    edited.forEach((row) => this.app.persistJobHistory(row.id));
  },
  askIfSamePerson(oldName, name) {
    this.app.askConfirm({
      title: `«${oldName}» и «${name}» — один человек?`,
      text: `Имя «${name}» уже есть. Если это тот же человек, все его реплики и голос объединятся под этим именем. `
        + 'Разделить их потом не получится.',
      confirmLabel: 'Один человек',
      cancelLabel: 'Разные люди',
      onConfirm: () => this.renameSavedSpeaker(oldName, name, true),
    });
  },
  deleteSavedSpeaker(name) {
    this.app.askConfirm({
      title: 'Удалить сохранённый голос?',
      text: `«${name}» больше не будет узнаваться в новых записях. Уже готовые расшифровки не изменятся.`,
      confirmLabel: 'Удалить',
      danger: true,
      onConfirm: () => this.loudly('delete_saved_speaker', { name }, {
        done: () => {
          this.app.addToast('Голос удалён');
          this.refreshSpeakers();
        },
      }),
    });
  },

  // ---- running a record again --------------------------------------------------------------

  regenerate(row, action) {
    return this.loudly('regenerate', { file: row.file, action }, {
      done: (queued) => queued !== false && this.app.addToast('Перегенерация запущена'),
    });
  },

  /** A file that didn't go into the queue: it can't be used, or its record has corrections. Several share one question. */
  onHeld({ key, name, refusal }) {
    if (refusal) {
      this.app.addError(`«${name}»: ${refusal}`);
      this.cancelJob(key);
      return;
    }
    const row = this.app.findJob(key);
    if (row && isRunning(row)) this.dropJob(key);  // it was corrected while it waited
    if (this._askedFiles?.has(key)) return;
    if (!this._heldFiles) {
      this._heldFiles = new Map();
      // Files that were dropped together come one after another.
      setTimeout(() => this.app.whenFree(() => this.app.askConfirm(() => this.heldQuestion())), HELD_TOGETHER_MS);
    }
    this._heldFiles.set(key, name);
  },

  heldQuestion() {
    const files = this._heldFiles;
    this._heldFiles = null;
    this._askedFiles = files;
    const names = [...files.values()].slice(0, MOST_NAMED).map((each) => `«${each}»`).join(', ');
    const more = files.size > MOST_NAMED ? ` и ещё ${files.size - MOST_NAMED}` : '';
    const answer = (act) => () => {
      this._askedFiles = null;
      [...files.keys()].forEach(act);
    };
    return {
      title: 'Расшифровать заново?',
      text: `${files.size === 1 ? 'Запись' : 'Записи'} ${names}${more} вы уже `
        + 'правили. Новая расшифровка заменит текст и имена, правки пропадут.',
      danger: true,
      confirmLabel: 'Расшифровать заново',
      cancelLabel: 'Оставить правки',
      onConfirm: answer((file) => this.loudly('regenerate', { file, replace: true })),
      onCancel: answer((file) => this.cancelJob(file)),
    };
  },
  async rediarize(row) {
    // What was said into one microphone is heard anew; of a file the words were kept, or got lost.
    const why = row.kind === 'call' ? 'Чтобы различить голоса, запись распознаётся заново'
      : 'Данные распознавания не сохранились — запускаю полную переобработку';
    const { id, record, run } = row;
    this.upsertJob(id, '', { status: 'queued', mode: 'speakers' }, 'queued');  // the recording's disk may take half a minute to wake up
    const isFullRun = await this.loudly('rediarize', { file: row.file, numSpeakers: row.numSpeakers || 0 }, {
      failed: () => this.app.changeRow(id, ({ record: now }) => rowOf(now, run)),  // another one may have been at work
    });
    await this.app.stateApplied();
    const now = this.app.findJob(id);
    const isOn = now && (isRunning(now) || now.record !== record);  // else it has failed, or was called off while the disk woke up
    if (isFullRun !== undefined && isOn) this.app.addToast(isFullRun ? why : 'Переопределяю спикеров…');
  },
  async regenerateWithModel(row, repo) {
    try {
      await this.invoke('set_config_value', { key: 'model.asr_model', value: repo });
    } catch (error) {
      this.app.addError(errorText(error));
      return;
    }
    this.refreshModels();
    await this.regenerate(row);
  },

  // ---- records on disk ---------------------------------------------------------------------

  renameHistory(row, title) {
    return this.loudly('rename_history', { ...address(row), title: String(title || '') }, { label: 'Не удалось переименовать: ' });
  },
  /** Null: its files can't go to the trash. */
  deleteHistory(row, withVideo, forGood = false) {
    return this.loudly('delete_history', { ...address(row), withVideo: !!withVideo, forGood }, {
      label: 'Не удалось удалить запись: ', done: () => this.countHistory(),
    });
  },
  /** What there is to open. The user may have moved the video: the answer tells where it is now. */
  async historyFiles(row) {
    const files = await this.invoke('history_files', { key: row.file });
    if (files?.video) this.app.updateJob(row.id, { videoPath: files.video });
    return files;
  },
  historyOpen(key, what) {
    return this.loudly('history_open', { key, what });
  },
  revealVideo(key) {
    return this.loudly('history_reveal', { key, what: 'video' });
  },
  showInFolder(row) {
    const path = row && (row.videoPath || row.compressedPath || row.savedMd || (row.link && row.appMd) || row.file);
    if (path) this.reveal(path);
  },
  async reveal(path) {
    try {
      await this.opener.reveal(path);
    } catch (error) {
      this.app.addError(errorText(error));
    }
  },
  openDataDir() {
    return this.loudly('open_data_dir');
  },
};
