/** For work beside a connection, such as watching it: when it fails, the connection goes on as it would have. */
export function quietly(task: () => void): void {
  try {
    task();
  } catch {
    // As said above.
  }
}
