import { recordOf } from './looseValues.ts';

/** Ways to prove who somebody is. A mailed link or code ("otp") does not count. */
const ACCEPTED_METHODS: readonly unknown[] = ['password', 'totp', 'oauth', 'sso', 'magiclink'];

/**
 * When the holder of an access token last proved who they are, in seconds since the epoch, by the token's "amr" claim.
 * Null if the claim does not say.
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
