/** Limits how often a password or a code may be guessed, for accounts that exist and for those that don't alike. */
import { SignInError } from './errors.ts';

const MAX_WRONG_GUESSES = 10;
const WINDOW_MS = 15 * 60 * 1000;

export type Guesses = ReturnType<typeof createGuesses>;

export function createGuesses(now: () => number) {
  const wrong = new Map<string, number[]>();

  function forgetOld(): void {
    for (const [subject, times] of wrong) {
      const recent = times.filter((time) => now() - time < WINDOW_MS);
      if (recent.length > 0) wrong.set(subject, recent);
      else wrong.delete(subject);
    }
  }

  /** Returns whether the guess was right. It counts as wrong until then, so that many at once gain nothing. */
  return async (subject: string, isRight: () => boolean | Promise<boolean>): Promise<boolean> => {
    forgetOld();
    const times = wrong.get(subject) ?? [];
    if (times.length >= MAX_WRONG_GUESSES) throw new SignInError('over_request_rate_limit');
    wrong.set(subject, [...times, now()]);
    const right = await isRight();
    if (right) wrong.delete(subject);
    return right;
  };
}
