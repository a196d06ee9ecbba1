// Where the App meets the video editor and the recording defaults, which keep their own state and methods.
import { filtersVals } from '../audio-filters.js';
import { wait } from '../common.js';

export const video = {
  onVideoDefaults(look) { this.videoDefaults.adopt(look); },

  filtersView() { return filtersVals(this, this.defFilters, this.state.vstList); },

  /** A finished recording asks to be edited; its row in the history may arrive later than the request. */
  async openEditorRequest() {
    const key = await this.backend.invoke('video_take_open_request').catch(() => null);
    if (!key) return;
    for (let attempt = 0; attempt < 40; attempt += 1) {
      const row = this.state.jobs.find((job) => job.videoPath && job.file === key);
      if (row) {
        if (!this.keepsScreen(row.id, this._stoppedAt)) return this.editVideoOf(row.id);
        return this.addToast('Готово: ролик записан', 'ok', { label: 'Открыть', onClick: () => this.editVideoOf(row.id) });
      }
      await wait(250);
    }
  },

  async editVideoOf(id) {
    this.openHistoryJob(id)();
    await this.stateApplied();
    this.setAiMode('video');
  },
};
