/**
 * Signs in to a new account after the link in the confirmation email was opened, on any device. The server does not
 * notify the program, so it retries until the server stops answering "email_not_confirmed".
 */
import type { SigninAnswer } from '../../../shared/channels/auth.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { type AuthTextKey, refusalTextOf } from './authRefusals.ts';

export interface Credentials {
  email: string;
  password: string;
}

/** Most people open the email at once. */
const QUICK_PERIOD_MS = 20_000;
const QUICK_DELAY_MS = 3_000;
/**
 * The sign-in service accepts only about 30 attempts in 5 minutes from one network. With more, it would also refuse users who
 * sign in themselves.
 */
const DELAY_MS = 15_000;
/** After this time, users have to sign in themselves. */
const GIVE_UP_AFTER_MS = 30 * 60_000;

/** All other errors end the wait. In particular, a wrong password must not be retried. */
const MAY_STILL_COME: readonly (AuthTextKey | undefined)[] = [
  'errors.unconfirmed',
  'errors.offline',
  'errors.busy',
  'errors.rateLimited',
];

export function createConfirmationWait({
  invoke,
  isWaiting,
  onSignedIn,
}: {
  invoke: InvokeMain;
  /** Returns false when the user has left the waiting view. The password is then forgotten. */
  isWaiting: () => boolean;
  onSignedIn: (answer: SigninAnswer) => void;
}) {
  let newest: Credentials | null = null;

  return async function waitForConfirmation(credentials: Credentials): Promise<void> {
    newest = credentials;
    for (let waited = 0; waited < GIVE_UP_AFTER_MS; ) {
      const delay = waited < QUICK_PERIOD_MS ? QUICK_DELAY_MS : DELAY_MS;
      await new Promise((resolve) => setTimeout(resolve, delay));
      waited += delay;
      if (newest !== credentials || !isWaiting()) return;
      const answer = await invoke('auth:signin', credentials).catch(() => null);
      if (answer?.ok) return onSignedIn(answer);
      if (answer && !MAY_STILL_COME.includes(refusalTextOf(answer)?.text)) return;
    }
  };
}
