// The App and the Backend are each written in many files, which share one set of names.

/** Gives `owner` the methods of all groups, bound to it so that they serve as handlers. A name that is taken is an error. */
export function addMethods(owner, groups) {
  for (const [name, method] of groups.flatMap(Object.entries)) {
    if (name in owner) throw new Error(`${owner.constructor.name} has "${name}" twice`);
    owner[name] = method.bind(owner);
  }
}
