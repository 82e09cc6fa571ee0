/*
 * Prints a console warning prefixed with `[window]`, followed by what `messageOf` returns.
 */
import { messageOf } from '../../../shared/errors/codedError.ts';

export function logWindowWarning(text: string, error: unknown): void {
  console.warn(`[window] ${text}`, messageOf(error));
}
