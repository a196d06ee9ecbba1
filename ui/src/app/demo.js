// Short plays in place of the back end, for the page in an ordinary browser.
import { activeModelShortLabel, jobMode } from '../backend/rows.js';
import {
  DEMO_AI, MOCK_LINES, SAMPLE_MODELS, SAMPLE_SPEAKERS, SAMPLE_VOICES, demoExtras, sampleAi, sampleSettings,
} from './sample-data.js';
import { SETTINGS_FIELDS } from './settings.js';

const STEP_MS = 50;
const SENT_MS = 1400;
const FIRST_SAMPLE_JOB = 5;

const pause = (ms) => new Promise((resolve) => { setTimeout(resolve, ms); });

const withLines = { transcript: MOCK_LINES, visibleCount: MOCK_LINES.length, speakers: SAMPLE_SPEAKERS, speakerCount: 2 };

export const demo = {
  fillSampleData() {
    this._jobId = FIRST_SAMPLE_JOB;
    this.setState(({ jobs }) => ({
      jobs: [
        ...jobs.map((row) => (row.id === 1 || row.id === 2
          ? { ...row, ...withLines, ...(row.id === 1 ? { ai: sampleAi(row.updatedAt) } : {}) } : row)),
        ...demoExtras(Date.now()),
      ],
      ai: DEMO_AI,
      backendModels: SAMPLE_MODELS,
      savedSpeakers: SAMPLE_VOICES,
      ...sampleSettings(Date.now()),
    }));
  },

  // ---- jobs --------------------------------------------------------------------------------

  sendSample() {
    const name = this.state.linkText.trim() || 'Запись встречи.mp4';
    this.setState({ sent: true, linkText: '' });
    setTimeout(() => this.setState({ sent: false }), SENT_MS);
    this.createJob(name);
  },

  createJob(name) {
    this._jobId += 1;
    const id = this._jobId;
    const mode = jobMode(this.state);
    const job = {
      id, name, mode, kind: 'file', status: 'processing', progress: 0, stage: 'loading', transcript: null, visibleCount: 0,
      speakers: [], speakerCount: 0, numSpeakers: 0, model: activeModelShortLabel(this.state), lang: 'Автоопределение',
      createdAt: Date.now(), updatedAt: null, compressPct: 0, compressDone: false, viewMode: 'solid',
      aiMode: 'transcript', durationSec: 126, audioDuration: '2:06',
    };
    this.setState(({ jobs }) => ({ jobs: [...jobs, job], screen: 'job', jobBackTo: 'home', activeJobId: id }));
    const parts = [mode !== 'compress' && this.playTranscription(id)];
    if (mode !== 'transcribe') parts.push(this.playCompression(id, mode === 'both' ? 7000 : 5000));
    Promise.all(parts).then(() => {
      if (this.findJob(id)) this.updateJob(id, { status: 'done', progress: 100, updatedAt: Date.now() });
    });
  },

  /** A pause of a sample job; it never ends once the job is cancelled. */
  samplePause(id, ms) {
    return new Promise((resolve) => {
      const timers = this._compressTimers.get(id) || new Set();
      this._compressTimers.set(id, timers);
      const timer = setTimeout(() => {
        timers.delete(timer);
        resolve();
      }, ms);
      timers.add(timer);
    });
  },

  async playTranscription(id) {
    for (let shown = 1; shown <= MOCK_LINES.length; shown += 1) {
      await this.samplePause(id, 550);
      const transcript = MOCK_LINES.slice(0, shown).map((line) => ({ ...line, speakerIdx: -1 }));
      this.updateJob(id, {
        stage: 'streaming', transcript, visibleCount: shown, progress: (shown / MOCK_LINES.length) * 100,
      });
    }
    await this.samplePause(id, 450);
    this.updateJob(id, { stage: 'labeled', ...withLines });
    await this.samplePause(id, 500);
  },

  async playCompression(id, length) {
    for (let passed = STEP_MS; passed <= length; passed += STEP_MS) {
      await this.samplePause(id, STEP_MS);
      this.updateJob(id, { compressPct: (passed / length) * 100 });
    }
    this.updateJob(id, { compressDone: true, compressedInfo: '38 МБ', compressSourceInfo: '214 МБ' });
  },

  cancelSampleJob(id) {
    this._compressTimers.get(id)?.forEach(clearTimeout);
    this._compressTimers.delete(id);
    this.setState((state) => this.removeJobState(state, id));
    this.addToast('Задача отменена');
  },

  // ---- speech models -----------------------------------------------------------------------

  downloadModel(repo) {
    if (this.backend) return this.backend.downloadModel(repo);
    return this.startModelDownload(repo);
  },

  startModelDownload(repo) {
    if (this.state.modelDownloading) return;
    this.setState({ modelDownloading: repo, modelDownloadProgress: 0 });
    const timer = setInterval(() => {
      const pct = this.state.modelDownloadProgress + (100 * STEP_MS) / 1600;
      if (pct < 100) {
        this.setState({ modelDownloadProgress: pct });
        return;
      }
      clearInterval(timer);
      this.setState(({ backendModels }) => ({
        modelDownloading: null, modelDownloadProgress: 0,
        backendModels: backendModels.map((model) => (model.repo === repo ? { ...model, downloaded: true } : model)),
      }));
      const { label } = this.state.backendModels.find((model) => model.repo === repo);
      this.addToast(`Модель «${label.split(' — ')[0]}» скачана`);
    }, STEP_MS);
  },

  selectModel(repo) {
    if (this.backend) return this.backend.selectModel(repo);
    return this.setState(({ backendModels }) => ({
      backendModels: backendModels.map((model) => ({ ...model, active: model.repo === repo })),
    }));
  },

  /** The choice moves on to a model that is still there. */
  deleteModel(repo) {
    if (this.backend) return this.backend.deleteModel(repo);
    return this.setState(({ backendModels }) => {
      const left = backendModels.map((model) => (
        model.repo === repo ? { ...model, downloaded: false, active: false } : model));
      const next = left.find((model) => model.active) || left.find((model) => model.downloaded);
      return { backendModels: left.map((model) => ({ ...model, active: model === next })) };
    });
  },

  // ---- first run ---------------------------------------------------------------------------

  async playComponentDownloads() {
    const ready = {};
    for (const part of ['ffmpeg', 'asr', 'diar', 'ytdlp']) {
      for (let pct = 0; pct <= 100; pct += 4) {
        this.setState(({ onbDlParts }) => ({ onbDlParts: { ...onbDlParts, [part]: { pct, determinate: true } } }));
        await pause(STEP_MS);
      }
      ready[part] = true;
      this.setState({ componentsStatus: { ...ready } });
    }
    this.onbDownloadFinished();
  },

  async playBench(repos) {
    this.setState({ benchRunning: true, benchIndex: 0, benchTotal: repos.length });
    for (const [i, repo] of repos.entries()) {
      const { label } = this.state.backendModels.find((model) => model.repo === repo);
      this.setState({ benchNow: label.split(' — ')[0], benchIndex: i + 1 });
      await pause(SENT_MS);
    }
    this.setState({ benchRunning: false });
  },

  // ---- settings ----------------------------------------------------------------------------

  resetSampleSettings() { this.setState(SETTINGS_FIELDS); },

  applySamplePrompts(overrides) {
    const changed = new Map(overrides.map((item) => [item.id, item]));
    const builtin = DEMO_AI.prompts.map((item) => ({ ...item, ...changed.get(item.id) }));
    const own = overrides.filter((item) => !DEMO_AI.prompts.some(({ id }) => id === item.id));
    this.changeAi({
      prompt_overrides: overrides,
      prompts: [...builtin, ...own].filter((item) => !item.hidden),
      hidden_prompts: builtin.filter((item) => item.hidden),
    });
  },

  /** Each press plays the next act: found, downloaded, installed. */
  stepSampleUpdate() {
    const later = (ms, patch, toast) => setTimeout(() => {
      this.setState(patch);
      if (toast) this.addToast(toast);
    }, ms);
    const acts = {
      idle: () => {
        this.setState({ updateStage: 'checking' });
        later(700, { updateStage: 'available', updateVersion: '3.9.0' });
      },
      available: () => {
        this.setState({ updateStage: 'downloading' });
        later(2000, { updateStage: 'ready' }, 'Обновление скачано');
      },
      ready: () => {
        this.addToast('Перезапускаемся для установки…');
        later(900, { updateStage: 'idle', updateVersion: '' }, 'Обновление установлено');
      },
    };
    acts[this.state.updateStage]?.();
  },
};
