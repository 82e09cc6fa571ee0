import { closeBlockedSituationFor } from '../../../shared/constants/closeBlockedSituations.ts';
import { CLOSE_SITUATION_TITLES } from '../../../shared/constants/closePromptTexts.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { flushAnswerOf, releaseAccountLifecycle } from '../../platform/closing/accountRelease.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { languageSetting } from '../../platform/language.ts';
import { session } from '../../platform/session/session.ts';
import { addToast } from '../../ui/index.ts';
import { tellRefusal } from './signInLinks.ts';

/**
 * Ends the session once everything of the account is saved; until then the person stays signed in and learns why. A
 * session that has ended already can save nothing.
 */
export async function signOut({ saveFirst = true } = {}): Promise<void> {
  const answer = await releaseAccountLifecycle({
    flushProjects: async () => (saveFirst ? flushAnswerOf(windowClose.flush()) : { success: true }),
    signOut: () => invokeMain('auth:signout'),
    // Any other refusal is only the server's: the session on this computer has ended all the same.
    completeLifecycle: (left) => left.ok || left.error !== 'auth_transition_in_progress',
    clearAuthState: session.refresh,
    // The main process has told every window to clean up by now.
    cleanupLocal: () => {},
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
    await tellRefusal({ error: 'auth_transition_in_progress' }, i18n.t('common:account.signOutFailed'));
  }
}
