/**
 * Limits the attempts for passwords and codes. The limit is the same for existing and unknown accounts, so that it
 * doesn't reveal which accounts exist.
 */
import { SignInError } from './errors.ts';

const MAX_WRONG_ATTEMPTS = 10;
const WINDOW_MS = 15 * 60 * 1000;

export type AttemptLimit = ReturnType<typeof createAttemptLimit>;

export function createAttemptLimit(now: () => number) {
  const wrong = new Map<string, number[]>();

  function forgetOld(): void {
    for (const [subject, times] of wrong) {
      const recent = times.filter((time) => now() - time < WINDOW_MS);
      if (recent.length > 0) wrong.set(subject, recent);
      else wrong.delete(subject);
    }
  }

  /**
   * Returns whether the attempt was correct. It is counted as wrong until the check has finished, so that simultaneous
   * attempts can't exceed the limit.
   */
  return async (subject: string, isRight: () => boolean | Promise<boolean>): Promise<boolean> => {
    forgetOld();
    const times = wrong.get(subject) ?? [];
    if (times.length >= MAX_WRONG_ATTEMPTS) throw new SignInError('over_request_rate_limit');
    wrong.set(subject, [...times, now()]);
    const right = await isRight();
    if (right) wrong.delete(subject);
    return right;
  };
}
