/** The sign-in state of this window. It handles links from emails and the browser from the start of the page. */
import { onMainEvent } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { session } from '../../platform/session/session.ts';
import { addToast } from '../../ui/toasts.tsx';
import type { AuthErrorFacts } from './authRefusals.ts';
import { describeAuthError } from './describeAuthError.ts';
import { createSignIn } from './signIn.ts';

export const signIn = createSignIn({ onSignedIn: (answer) => void session.signedIn(answer) });

export function followSignInLinks(): () => void {
  const subscriptions = [
    onMainEvent('auth:oauth-complete', (_event, result) => signIn.linkAccepted(result)),
    onMainEvent('auth:oauth-error', (_event, failure) => {
      // The dialog that asked for the confirmation shows the error itself.
      if (failure.reauth) return;
      if (session.store.getState().status === 'signed-in') void showSignInError(failure);
      else signIn.linkRefused(failure);
    }),
  ];
  return () => {
    for (const release of subscriptions) release();
  };
}

/** Shows a sign-in error as a notification, for when there is no sign-in screen. */
export async function showSignInError(refusal: AuthErrorFacts, title?: string): Promise<void> {
  await i18n.loadNamespaces('auth');
  addToast({ type: 'warning', title, message: describeAuthError(refusal), replaceKey: 'sign-in-refusal' });
}
