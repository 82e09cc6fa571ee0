import {
  type CloseBlockedSituation,
  closeBlockedSituationFor,
} from '../../../shared/constants/closeBlockedSituations.ts';
import { CLOSE_SITUATION_TITLES, UNSENT_TEAM_CHANGES } from '../../../shared/constants/closePromptTexts.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { flushAnswerOf, releaseAccountLifecycle } from '../../platform/closing/accountRelease.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { languageSetting } from '../../platform/language.ts';
import { accountOf, type Session, session } from '../../platform/session/session.ts';
import { confirm } from '../../ui/index.ts';
import { tellRefusal } from './signInLinks.ts';

/** The latest changes are in this window only. */
const LOST_WITH_THE_WINDOW: readonly CloseBlockedSituation[] = ['localWriteFailed', 'unsavableChanges'];

export interface SignOutParts {
  invoke?: InvokeMain;
  /** Saves what the window holds. */
  flush?: () => Promise<void>;
  ask?: typeof confirm;
  current?: Pick<Session, 'store' | 'refresh'>;
}

export function createSignOut({
  invoke = invokeMain,
  flush = windowClose.flush,
  ask = confirm,
  current = session,
}: SignOutParts = {}) {
  /**
   * Ends the session once everything of the account is saved. If saving fails, the person decides whether to sign out
   * anyway. A session that has ended already can save nothing.
   */
  return async function signOut({ saveFirst = true } = {}): Promise<void> {
    const shown = current.store.getState();
    const answer = await releaseAccountLifecycle({
      flushProjects: async () => (saveFirst ? flushAnswerOf(flush()) : { success: true }),
      signOut: () => invoke('auth:signout'),
      // Any other refusal is only the server's: the session on this computer has ended all the same.
      completeLifecycle: (left) => left.ok || left.error !== 'auth_transition_in_progress',
      clearAuthState: current.refresh,
      // The main process has told every window to clean up by now.
      cleanupLocal: () => {},
    });
    if ('detail' in answer) return tellFailure({ error: 'auth_transition_in_progress' });
    if (!('success' in answer) || answer.success || !(await leavesUnsaved(answer.error))) return;

    // Another window may have signed in as somebody else while the question was open.
    const forced = await invoke('auth:force-signout', {
      expectedUserId: accountOf(shown)?.id,
      ...('sessionIncarnation' in shown && { expectedSessionIncarnation: shown.sessionIncarnation }),
    });
    if (!forced.ok) await tellFailure(forced);
  };

  async function leavesUnsaved(reason: string): Promise<boolean> {
    const language = languageSetting.value();
    const situation = closeBlockedSituationFor(reason);
    const { unconfirmed } = await invoke('board-collaboration:has-unconfirmed-changes').catch(() => ({
      unconfirmed: true,
    }));
    return ask({
      title: i18n.t('common:account.signOutUnsaved'),
      message: [
        `${CLOSE_SITUATION_TITLES[situation][language]}.`,
        i18n.t(`common:account.${LOST_WITH_THE_WINDOW.includes(situation) ? 'unsavedIsLost' : 'unsavedStaysHere'}`),
        ...(unconfirmed ? [UNSENT_TEAM_CHANGES[language]] : []),
      ].join(' '),
      confirmLabel: i18n.t('common:account.signOutAnyway'),
      danger: true,
    });
  }
}

export const signOut = createSignOut();

function tellFailure(refusal: { error: string }): Promise<void> {
  return tellRefusal(refusal, i18n.t('common:account.signOutFailed'));
}
