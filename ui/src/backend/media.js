// Playing a record, and the commands for the video editor.
import { basename, errorText } from '../format.js';
import { AUDIO_EXTS, isVideoPath } from '../util.js';

const HLS_SCRIPT = './vendor/hls.light.min.js';
const EXPORT_FILTERS = { mp4: 'Видео MP4', gif: 'Анимация GIF', webp: 'Анимация WebP' };
const PICTURES = ['png', 'jpg', 'jpeg', 'webp', 'bmp'];
const SOUNDS = ['mp3', 'm4a', 'aac', 'wav', 'ogg', 'flac', 'opus'];

const isMedia = (path) => isVideoPath(path) || AUDIO_EXTS.some((ext) => path.toLowerCase().endsWith(`.${ext}`));

export const mediaMethods = {
  /** The address of a file that the back end already allowed. */
  fileSrc(path) {
    return this.fileUrl(path, isMedia(path) ? 'kvvideo' : 'asset');
  },
  async videoSrcFor(file, silent = false, copyOf = null) {
    try {
      const isReplaced = await this.invoke('allow_asset', { path: file, copyOf });
      if (isReplaced) this.app.addInfo(`Плеер: под именем «${basename(file)}» теперь другой файл, звук может не совпасть с текстом`);
      return this.fileSrc(file);
    } catch (error) {
      if (!silent) this.app.addError(`Плеер: ${errorText(error)}`);
      return '';
    }
  },

  /**
   * A recording of a browser, or one that broke off, has no table of its places, and joined files have several.
   * Of a WAV it tells whether it has more channels than the web view can play.
   */
  isEndless(file) {
    return /\.(webm|mkv|ogg|oga|opus|wav)$/i.test(file) ? this.invoke('is_endless', { file }).catch(() => false) : false;
  },

  /** Whether seeks in the file itself fail: as a slide stands at that second, or as sound and picture end far apart. */
  needsStream(file, second) {
    return this.invoke('needs_stream', { file, second }).catch(() => false);
  },

  /** The path of a finished copy; nothing while it is being made, and the events tell the rest. */
  makePreview(file) {
    return this.invoke('make_preview', { file });
  },
  videoStreamOpen(file) {
    return this.invoke('video_stream_open', { file });
  },
  videoStreamLeave(sid) {
    return this.invoke('video_stream_leave', { sid });
  },
  streamUrl(sid) {
    return `${this.fileUrl('', 'kvvideo').replace(/\/?$/, '/')}${sid}/index.m3u8`;
  },

  /** The stream player is large and rarely needed: its script joins the page with the first stream. */
  loadHls() {
    if (typeof document === 'undefined') return Promise.resolve(null);
    this._hlsLoad = this._hlsLoad || new Promise((resolve) => {
      const script = document.createElement('script');
      script.src = HLS_SCRIPT;
      script.onload = () => resolve(window.Hls || null);
      script.onerror = () => {
        this._hlsLoad = null;
        script.remove();
        resolve(null);
      };
      document.head.append(script);
    });
    return this._hlsLoad;
  },

  // ---- video editor ------------------------------------------------------------------------

  videoProjectGet(key) { return this.invoke('video_project_get', { key }); },
  videoProjectSave(key, project) { return this.invoke('video_project_save', { key, project }); },
  videoCursorRead(key) { return this.invoke('video_cursor_read', { key }); },
  videoCameraInfo(key) { return this.invoke('video_camera_info', { key }); },
  videoAudioTracks(key) { return this.invoke('video_audio_tracks', { key }); },
  videoSourceMeta(key) { return this.invoke('video_source_meta', { key }); },
  videoFrameSteps(key) { return this.invoke('video_frame_steps', { key }); },
  videoThumbs(key, count) { return this.invoke('video_thumbs', { key, count }); },
  videoBgImport(key, from) { return this.invoke('video_bg_import', { key, from }); },
  videoMusicImport(key, from) { return this.invoke('video_music_import', { key, from }); },
  videoExportStart(job) { return this.invoke('video_export_start', { job }); },
  videoExportCancel(id) { return this.invoke('video_export_cancel', { id }); },
  videoExportStatus() { return this.invoke('video_export_status'); },
  videoDefaultsGet() { return this.invoke('video_defaults_get'); },
  videoDefaultsSave(key, defaults) { return this.invoke('video_defaults_save', { key: key || null, defaults }); },

  async askExportPath(key, format) {
    const defaultPath = await this.invoke('video_export_suggest', { key, format });
    const path = await this.dialog.save({
      defaultPath, filters: [{ name: EXPORT_FILTERS[format] || format, extensions: [format] }],
    });
    return path || null;
  },
  async pickImage() {
    return (await this.pick({ filters: [{ name: 'Картинки', extensions: PICTURES }] }))[0] || null;
  },
  async pickAudio() {
    return (await this.pick({ filters: [{ name: 'Звук', extensions: SOUNDS }] }))[0] || null;
  },

  // ---- filters and plug-ins ----------------------------------------------------------------

  filtersTestRecord(secs) { return this.invoke('filters_test_record', { secs }); },
  audioFiltersPreview(key, track, filters, atMs) {
    return this.invoke('audio_filters_preview', { key, track, filters, atMs: Math.max(0, Math.round(atMs)) });
  },
  vstList(force) { return this.invoke('vst_list', { force: !!force }); },
  vstEdit(key, track, { id, path, cid, name }) { return this.invoke('vst_edit', { key, track, id, path, cid, name }); },
  vstEditCloseAll() { return this.invoke('vst_edit_close_all'); },
  vstStateCopy(fromKey, fromId, toKey, toId) { return this.invoke('vst_state_copy', { fromKey, fromId, toKey, toId }); },
  vstOpenFolder() { return this.invoke('vst_open_folder'); },
};
