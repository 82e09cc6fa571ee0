import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';

export type FlushAnswer = { success: true } | { success: false; error: string };

export interface AccountRelease<SignOut> {
  /** Saves what the window holds of the account. Nothing is signed out while that fails. */
  flushProjects: () => Promise<FlushAnswer>;
  signOut: () => Promise<SignOut>;
  /** Says whether the account may leave this window after that answer. */
  completeLifecycle?: (answer: SignOut) => Promise<LifecycleCompletion> | LifecycleCompletion;
  cleanupLocal: () => Promise<void> | void;
  clearAuthState: () => Promise<void> | void;
}

type LifecycleCompletion = boolean | { ok: boolean; code?: string } | undefined;

export interface AccountReleaseRefusal {
  ok: false;
  error: string;
  detail: LifecycleCompletion | null;
}

/** Signing out, in the only order that loses nothing: save, sign out, and only then forget. */
export async function releaseAccountLifecycle<SignOut>(
  steps: AccountRelease<SignOut>,
): Promise<SignOut | FlushAnswer | AccountReleaseRefusal> {
  const flushed = await steps.flushProjects();
  if (flushed?.success !== true) return flushed;

  const answer = await steps.signOut();
  const completion = await steps.completeLifecycle?.(answer);
  if (completion === false || (typeof completion === 'object' && !completion.ok)) {
    const code = typeof completion === 'object' ? completion.code : undefined;
    return { ok: false, error: code ?? 'account_lifecycle_release_failed', detail: completion || null };
  }
  await steps.clearAuthState();
  await steps.cleanupLocal();
  return answer;
}

/** The form of a failed save that a sign-out understands. */
export async function flushAnswerOf(flush: Promise<void>): Promise<FlushAnswer> {
  try {
    await flush;
    return { success: true };
  } catch (error) {
    return { success: false, error: codeOf(error) ?? messageOf(error) };
  }
}
