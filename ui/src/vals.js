// Everything the screens show that is not a plain state field, rebuilt from the state on every render.
// Building never calls the back end; the handlers it hands out do.
import { aiSetupVals } from './vals-ai-setup.js';
import { frameVals } from './vals-frame.js';
import { historyVals } from './vals-history.js';
import { homeVals } from './vals-home.js';
import { buildJobVals } from './vals-job.js';
import { peopleVals } from './vals-people.js';
import { settingsVals } from './vals-settings.js';
import { wizardVals } from './vals-wizard.js';

export function buildVals(app) {
  const job = app.state.jobs.find((row) => row.id === app.state.activeJobId);
  const v = {
    ...frameVals(app, job),
    ...homeVals(app),
    ...historyVals(app),
    ...peopleVals(app),
    ...settingsVals(app),
    ...wizardVals(app),
    ...aiSetupVals(app),
  };
  Object.assign(v, buildJobVals(app, app.state, job, v));
  return v;
}
