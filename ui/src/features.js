// Parts of the interface that are hidden for now. A hidden part asks the back end for nothing.

/** The tab "Планы" of the release notes: votes for planned features. */
export const PLANS_TAB = false;
