/**
 * A call of one of our functions as text that a page runs. The function must not use anything from outside, and its
 * arguments arrive as JSON.
 */
export function pageCall<Args extends unknown[]>(work: (...args: Args) => unknown, ...args: Args): string {
  // Bundlers wrap named functions in a call of this name.
  return `((__name) => (${work})(${args.map((arg) => JSON.stringify(arg)).join()}))((named) => named)`;
}
