/**
 * Returns a non-empty string unchanged, even if it is only blanks, and throws otherwise.
 */
export function required(value: string, label: string): string {
  if (typeof value !== 'string' || value === '') throw fault(`${label} is required`);
  return value;
}

export function fault(text: string): Error {
  return new Error(`[localFileStorage] ${text}`);
}
