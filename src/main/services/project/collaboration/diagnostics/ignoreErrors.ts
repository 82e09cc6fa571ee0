/** For optional work such as diagnostics, which must not break the connection if it fails. */
export function ignoreErrors(task: () => void): void {
  try {
    task();
  } catch {
    // Ignored on purpose, see above.
  }
}
