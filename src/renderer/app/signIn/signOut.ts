import {
  type CloseBlockedSituation,
  closeBlockedSituationFor,
} from '../../../shared/constants/closeBlockedSituations.ts';
import { CLOSE_SITUATION_TITLES, UNSENT_TEAM_CHANGES } from '../../../shared/constants/closePromptTexts.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { flushAnswerOf, releaseAccountLifecycle } from '../../platform/closing/accountRelease.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { languageSetting } from '../../platform/language.ts';
import { accountOf, type Session, session } from '../../platform/session/session.ts';
import { confirm } from '../../ui/index.ts';
import { showSignInError } from './signInLinks.ts';

/** Loaded on demand, because the sign-in screen doesn't need the board. */
async function returnItemsOnClipboard(): Promise<boolean> {
  const clipboard = await import('../../board/clipboard/boardClipboard.ts');
  return clipboard.returnItemsOnClipboard();
}

/** In these situations, the latest changes exist only in this window. */
const LOST_WITH_THE_WINDOW: readonly CloseBlockedSituation[] = ['localWriteFailed', 'unsavableChanges'];

/** In these situations, signing out interrupts something that the user has started. */
const INTERRUPTED = {
  exportRunning: 'exportIsCanceled',
  importRunning: 'importIsCanceled',
  copyRunning: 'copyIsCanceled',
  sharingChanging: 'sharingIsNotChanged',
} as const satisfies Partial<Record<CloseBlockedSituation, string>>;

const isInterrupted = (situation: CloseBlockedSituation): situation is keyof typeof INTERRUPTED =>
  situation in INTERRUPTED;

/** The user has chosen to finish the work in another window first. */
const SIGN_OUT_CANCELED = 'sign_out_canceled';

export interface SignOutParts {
  invoke?: InvokeMain;
  /** Otherwise, items that were cut and not pasted yet would be lost. Returns false if they can't return. */
  returnCutItems?: () => Promise<boolean>;
  /** Saves all changes in the window, and prevents others until the sign-out has failed or the window reloads. */
  freeze?: () => Promise<void>;
  thaw?: () => void;
  ask?: typeof confirm;
  current?: Pick<Session, 'store' | 'refresh'>;
}

export function createSignOut({
  invoke = invokeMain,
  returnCutItems = returnItemsOnClipboard,
  freeze = windowClose.freezeForSignOut,
  thaw = windowClose.thaw,
  ask = confirm,
  current = session,
}: SignOutParts = {}) {
  /**
   * Signs out after everything was saved. If saving fails, the user decides whether to sign out anyway. Pass
   * `saveFirst: false` if the session has already expired, because nothing can be saved then.
   */
  return async function signOut({ saveFirst = true } = {}): Promise<void> {
    const shown = current.store.getState();
    const answer = await releaseAccountLifecycle({
      flushProjects: async () => (saveFirst ? flushAnswerOf(saveAllWindows()) : { success: true }),
      signOut: () => invoke('auth:signout'),
      // All other errors come from the server. The session on this computer has ended anyway.
      completeLifecycle: (left) => left.ok || left.error !== 'auth_transition_in_progress',
      clearAuthState: current.refresh,
      // The main process has already told all windows to clean up.
      cleanupLocal: () => {},
    }).catch((error: unknown) => {
      thaw();
      throw error;
    });
    const isRefused = 'detail' in answer;
    if (!isRefused && (!('success' in answer) || answer.success)) return;
    thaw();
    if (isRefused) return tellFailure({ error: 'auth_transition_in_progress' });
    if (answer.error === SIGN_OUT_CANCELED) return;
    if (!(await leavesUnsaved(answer.error))) return;

    // Another account may have signed in while the question was open, so name the account and its session.
    const forced = await invoke('auth:force-signout', {
      expectedUserId: accountOf(shown)?.id,
      ...('sessionIncarnation' in shown && { expectedSessionIncarnation: shown.sessionIncarnation }),
    });
    if (!forced.ok) await tellFailure(forced);
  };

  /** The other windows close without asking when the user signs out. */
  async function saveAllWindows(): Promise<void> {
    if (!(await returnCutItems()) && !(await leavesCutItems())) throw codedError(SIGN_OUT_CANCELED);
    await freeze();
    const { outcome } = await invoke('window:save-others');
    if (outcome === 'canceled') throw codedError(SIGN_OUT_CANCELED);
    if (outcome === 'unsaved') throw codedError('close_unsavable_changes');
  }

  function leavesCutItems(): Promise<boolean> {
    return ask({
      title: i18n.t('common:account.cutItemsNotPasted'),
      message: i18n.t('common:account.cutItemsAreLost'),
      confirmLabel: i18n.t('common:account.signOutAnyway'),
      danger: true,
    });
  }

  async function leavesUnsaved(reason: string): Promise<boolean> {
    const language = languageSetting.value();
    const situation = closeBlockedSituationFor(reason);
    if (isInterrupted(situation)) {
      return ask({
        title: `${CLOSE_SITUATION_TITLES[situation][language]}.`,
        message: i18n.t(`common:account.${INTERRUPTED[situation]}`),
        confirmLabel: i18n.t('common:account.signOutAnyway'),
        danger: true,
      });
    }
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
  return showSignInError(refusal, i18n.t('common:account.signOutFailed'));
}
