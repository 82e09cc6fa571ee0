/** A failure that callers tell apart by `code`, lower-case snake_case beginning with the area. */
export interface CodedError extends Error {
  code: string;
}

export interface ErrorDetails {
  message?: string;
  cause?: unknown;
  [field: string]: unknown;
}

/** The message is the code unless one is given; every other detail becomes a field of the error. */
export function codedError(code: string, { message = code, cause, ...fields }: ErrorDetails = {}): CodedError {
  const error = cause === undefined ? new Error(message) : new Error(message, { cause });
  return Object.assign(error, fields, { code });
}

export function codeOf(error: unknown): string | null {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' && code !== '' ? code : null;
}

/** Also of a plain record, as the back end's client hands its refusals over. */
export function messageOf(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' ? message : String(error ?? '');
}
