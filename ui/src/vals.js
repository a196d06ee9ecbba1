// Everything the screens show that is not a plain state field, rebuilt from the state on every render.
// Building never calls the back end; the handlers it hands out do.
import { aiSetupVals } from './vals-ai-setup.js';
import { frameVals } from './vals-frame.js';
import { historyMenu, historyVals } from './vals-history.js';
import { homeVals } from './vals-home.js';
import { buildJobVals } from './vals-job.js';
import { peopleVals } from './vals-people.js';
import { settingsVals } from './vals-settings.js';
import { wizardVals } from './vals-wizard.js';

// Only the shown screen's values are built; the frame and what floats over it are always there.
const SCREENS = {
  home: homeVals,
  history: historyVals,
  people: peopleVals,
  job: (app, v) => buildJobVals(app, app.state, app.activeJob(), v),
};

export function buildVals(app) {
  const v = { ...frameVals(app), ...settingsVals(app), ...wizardVals(app), ...aiSetupVals(app), historyMenu: historyMenu(app) };
  const shown = { ...v, ...SCREENS[app.state.screen]?.(app, v) };
  return { ...shown, vFilters: shown.vFilters || app.filtersView() };
}
