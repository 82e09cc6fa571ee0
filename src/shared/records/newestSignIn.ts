import { recordOf } from './looseValues.ts';

/** Methods that prove the identity of a user. A link or code from an e-mail ("otp") isn't sufficient. */
const ACCEPTED_METHODS: readonly unknown[] = ['password', 'totp', 'oauth', 'sso', 'magiclink'];

/**
 * Returns when the user last confirmed their identity, in seconds since the epoch, from the "amr" claim of an access
 * token. Returns null if the claim doesn't contain it.
 */
export function newestSignInSeconds(amr: unknown): number | null {
  if (!Array.isArray(amr)) return null;
  const times = amr
    .map(recordOf)
    .filter(({ method }) => ACCEPTED_METHODS.includes(String(method).toLowerCase()))
    .map(({ timestamp }) => Number(timestamp))
    .filter(Number.isSafeInteger);
  return times.length > 0 ? Math.max(...times) : null;
}
