import { codeOf } from '../../shared/errors/codedError.ts';

/** No failure of an update stops the program; the console names it by its code. */
export function warnOfUpdate(message: string, error: unknown): void {
  const { name } = (error ?? {}) as { name?: string };
  console.warn(`[auto-update] ${message}`, { code: codeOf(error) ?? name ?? 'unknown' });
}
