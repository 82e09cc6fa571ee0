/**
 * All VR code runs inside a `VrAccountContext`: for one account session, with that account's own folder. The context is
 * passed on automatically through waits and queues, so helper functions don't need it as an argument.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { createHash } from 'node:crypto';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isSameSignIn } from '../../../supabase/auth/accountGuard.ts';
import { authSessionProvider as auth } from '../../../supabase/auth/authSessionProvider.ts';
import { assertVrAccountStorageBoundary } from './vrPathBoundary.ts';

/** The account session that started the work. A new sign-in by the same user is a different session. */
export interface VrAccountFence {
  readonly userId: string;
  /** Sent with requests to the server. */
  readonly accountGeneration: number;
  readonly sessionIncarnation: number;
}

export interface VrAccountContext {
  readonly fence: VrAccountFence;
  /** The name of the account's folder. */
  readonly storageKey: string;
  /** Files outside the account's folder that the user has selected for this operation. */
  readonly trustedExternalPaths: Set<string>;
}

const USER_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
const STORAGE_KEY_PURPOSE = 'tarvexbrd-vr-account-root-v1\0';

const contexts = new AsyncLocalStorage<VrAccountContext>();

export function accountStorageKey(userId: string): string {
  if (!USER_ID.test(userId)) throw codedError('vr_account_scope_invalid');
  return createHash('sha256').update(STORAGE_KEY_PURPOSE).update(userId).digest('hex');
}

/**
 * A session that could not be refreshed without a network is accepted, so that local tours can be edited offline.
 * Requests to a server check the session themselves.
 */
function captureVrAccountFence(): VrAccountFence {
  const { userId, generation } = auth.captureAccountScope();
  if (!userId) throw codedError('vr_account_signed_out');
  return Object.freeze({ userId, accountGeneration: generation, sessionIncarnation: auth.getSessionIncarnation() });
}

function createVrAccountContext(fence: VrAccountFence, trustedPaths: Iterable<string> = []): VrAccountContext {
  const storageKey = accountStorageKey(fence.userId);
  return Object.freeze({ fence, storageKey, trustedExternalPaths: new Set(trustedPaths) });
}

export function assertVrAccountFenceCurrent(fence: VrAccountFence): void {
  if (!isSameSignIn(fence, auth, { allowUnusable: true })) throw codedError('vr_account_changed');
}

/** Runs one request of a window for the signed-in account. */
export async function runVrAccountOperation<Result>(
  task: (context: VrAccountContext) => Result | Promise<Result>,
): Promise<Result> {
  return runWithVrAccountContext(createVrAccountContext(captureVrAccountFence()), task);
}

/** Runs a task in the given context. Queued work and timers use the context in which they were started. */
export async function runWithVrAccountContext<Result>(
  { fence, trustedExternalPaths }: VrAccountContext,
  task: (context: VrAccountContext) => Result | Promise<Result>,
): Promise<Result> {
  // Copy the paths, so that a file that was selected for one request is not readable in the next.
  const context = createVrAccountContext(fence, trustedExternalPaths);
  const check = async () => {
    assertVrAccountFenceCurrent(fence);
    await assertVrAccountStorageBoundary(context);
  };
  await check();
  try {
    return await contexts.run(context, async () => task(context));
  } finally {
    // If the check fails, the result is discarded, because it must not be returned to another account.
    await check();
  }
}

export function requireVrAccountContext(): VrAccountContext {
  const context = contexts.getStore();
  if (!context) throw codedError('vr_account_scope_missing');
  return context;
}

export function assertCurrentVrAccountFence(): VrAccountContext {
  const context = requireVrAccountContext();
  assertVrAccountFenceCurrent(context.fence);
  return context;
}
