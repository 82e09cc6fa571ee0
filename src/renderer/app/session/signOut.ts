import { closeBlockedSituationFor } from '../../../shared/constants/closeBlockedSituations.ts';
import { CLOSE_SITUATION_TITLES } from '../../../shared/constants/closePromptTexts.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { languageSetting } from '../../locales/language.ts';
import { addToast } from '../../ui/index.ts';
import { flushAnswerOf, releaseAccountLifecycle } from '../closing/accountRelease.ts';
import { windowClose } from '../closing/index.ts';
import { describeAuthError } from '../signIn/describeAuthError.ts';
import { cleanUpAccount } from './accountCleanup.ts';
import { session } from './session.ts';

/** Ends the session once everything of the account is saved; until then the person stays signed in and learns why. */
export async function signOut(): Promise<void> {
  const answer = await releaseAccountLifecycle({
    flushProjects: () => flushAnswerOf(windowClose.flush()),
    signOut: () => invokeMain('auth:signout'),
    // Any other refusal is only the server's: the session on this computer has ended all the same.
    completeLifecycle: (left) => left.ok || left.error !== 'auth_transition_in_progress',
    clearAuthState: session.refresh,
    cleanupLocal: cleanUpAccount,
  });
  if ('success' in answer && !answer.success) {
    const reason = CLOSE_SITUATION_TITLES[closeBlockedSituationFor(answer.error)][languageSetting.value()];
    addToast({
      type: 'warning',
      title: i18n.t('common:account.signOutFailed'),
      message: reason,
      replaceKey: 'sign-out',
    });
  } else if ('detail' in answer) {
    const message = describeAuthError({ error: 'auth_transition_in_progress' });
    addToast({ type: 'warning', title: i18n.t('common:account.signOutFailed'), message, replaceKey: 'sign-out' });
  }
}
