// A page's way to the program, for every window. In an ordinary browser no program is there: commands answer
// nothing and no event comes. Imports nothing, so that a small window stays small.

const api = () => globalThis.window?.korvel;

export const IS_NATIVE = !!api();

/** Resolves with the command's reply; is rejected with the sentence that the user reads. */
export async function invoke(command, args = {}) {
  return api()?.invoke(command, args);
}

/** A command whose refusal changes nothing on the page: it then resolves with null. */
export const invokeQuietly = (command, args) => invoke(command, args).catch(() => null);

/**
 * Hands the payload of each event to the handler of its name. Resolves once all of them are heard, with the
 * function that ends the listening: ask for the window's state after that, and no change falls between the two.
 */
export async function listen(handlers) {
  const ends = await Promise.all(Object.entries(handlers).map(([event, handler]) => (
    api()?.listen(event, ({ payload }) => handler(payload)))));
  return () => ends.forEach((end) => end?.());
}
