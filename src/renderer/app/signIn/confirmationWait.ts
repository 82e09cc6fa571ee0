/**
 * Signs a new account in as soon as its mailed link has been opened, on this computer or another device. The server does
 * not tell the program, so it tries to sign in until the server stops answering "Email not confirmed".
 */
import type { SigninAnswer } from '../../../shared/channels/auth.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { type AuthTextKey, refusalTextOf } from './authRefusals.ts';

export interface Credentials {
  email: string;
  password: string;
}

const TRY_AGAIN_MS = 3_000;
/** Whoever needs longer signs in by hand. */
const GIVE_UP_AFTER_MS = 30 * 60_000;

/** Any other refusal ends the wait: a wrong password must not be repeated. */
const MAY_STILL_COME: readonly (AuthTextKey | undefined)[] = ['errors.unconfirmed', 'errors.offline', 'errors.busy'];

export function createConfirmationWait({
  invoke,
  isWaiting,
  onSignedIn,
}: {
  invoke: InvokeMain;
  /** False once the person has left the view that waits. The password is forgotten then. */
  isWaiting: () => boolean;
  onSignedIn: (answer: SigninAnswer) => void;
}) {
  let newest: Credentials | null = null;

  return async function waitForConfirmation(credentials: Credentials): Promise<void> {
    newest = credentials;
    for (let waited = 0; waited < GIVE_UP_AFTER_MS; waited += TRY_AGAIN_MS) {
      await new Promise((resolve) => setTimeout(resolve, TRY_AGAIN_MS));
      if (newest !== credentials || !isWaiting()) return;
      const answer = await invoke('auth:signin', credentials).catch(() => null);
      if (answer?.ok) return onSignedIn(answer);
      if (answer && !MAY_STILL_COME.includes(refusalTextOf(answer.error)?.text)) return;
    }
  };
}
