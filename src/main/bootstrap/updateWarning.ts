import { codeOf } from '../../shared/errors/codedError.ts';

/** Logs a failed update with its error code. Update errors never stop the program. */
export function logUpdateWarning(message: string, error: unknown): void {
  const { name } = (error ?? {}) as { name?: string };
  console.warn(`[auto-update] ${message}`, { code: codeOf(error) ?? name ?? 'unknown' });
}
