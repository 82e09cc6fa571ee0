/** An error with a `code` that callers can check. Codes are in snake_case and start with the area. */
export interface CodedError extends Error {
  code: string;
}

export interface ErrorDetails {
  message?: string;
  cause?: unknown;
  [field: string]: unknown;
}

/** The message defaults to the code. Additional details become properties of the error. */
export function codedError(code: string, { message = code, cause, ...fields }: ErrorDetails = {}): CodedError {
  const error = cause === undefined ? new Error(message) : new Error(message, { cause });
  return Object.assign(error, fields, { code });
}

export function codeOf(error: unknown): string | null {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' && code !== '' ? code : null;
}

/** Also accepts plain objects with a message, because the back end's client returns such errors. */
export function messageOf(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' ? message : String(error ?? '');
}
