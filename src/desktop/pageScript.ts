/**
 * Returns the source text of a call to `work`, to be run in a page. The function must not use anything from outside its
 * body, and its arguments are passed as JSON.
 */
export function pageCall<Args extends unknown[]>(work: (...args: Args) => unknown, ...args: Args): string {
  // Bundlers wrap named functions in a call to `__name`, which doesn't exist in the page.
  return `((__name) => (${work})(${args.map((arg) => JSON.stringify(arg)).join()}))((named) => named)`;
}
