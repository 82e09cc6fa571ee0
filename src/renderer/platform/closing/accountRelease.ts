import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';

export type FlushAnswer = { success: true } | { success: false; error: string };

export interface AccountRelease<SignOut> {
  /** Saves the account's unsaved work in this window. If it fails, the user stays signed in. */
  flushProjects: () => Promise<FlushAnswer>;
  signOut: () => Promise<SignOut>;
  /** Decides from the answer of `signOut` whether the local data of the account may be removed. */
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

/**
 * Signs out without losing work: saves first, then signs out, and removes the local data last. Returns the answer of
 * `signOut`, or of the first step that failed.
 */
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

/** Converts the result of a save to the answer that `releaseAccountLifecycle` expects. */
export async function flushAnswerOf(flush: Promise<void>): Promise<FlushAnswer> {
  try {
    await flush;
    return { success: true };
  } catch (error) {
    return { success: false, error: codeOf(error) ?? messageOf(error) };
  }
}
