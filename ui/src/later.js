// Quiet stand-ins for the video editor, the recording defaults and the audio filters. They hold exactly
// what the page calls, so the frame runs without them.

const NO_FILTERS = { lineVals: () => null, onVstEdit() {} };

export class VideoEditor {
  constructor(app) {
    this.app = app;
    this.p = null;
    this.atEnd = false;
    this.filters = NO_FILTERS;
  }
  set(patch) {
    this.app.setState((state) => ({ vEd: { ...state.vEd, ...patch } }));
  }
  sync() {}
  flush() {}
  onKey() { return false; }
  clearExportFail() {}
  onExport() {}
}

export class VideoDefaults {
  constructor() {
    this.filters = NO_FILTERS;
  }
  adopt() {}
  load() {}
}

export const filtersVals = () => null;
export const renderFilters = () => null;
