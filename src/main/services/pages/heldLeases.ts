/**
 * The edit leases of this program's windows for pages and sheets. The server grants each lease to a single window. The
 * lease tokens never leave the main process.
 */
import { randomUUID } from 'node:crypto';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { getUserScopedDataContext, type UserScopedDataContext } from '../../supabase/userDataClient.ts';

/**
 * The variant of the context that has a user, which leaves out the failed one.
 */
export type LeaseAccount = Extract<UserScopedDataContext, { userId: string }>;
export type Failure = { success: false; error: string };

/**
 * Lets a caller replace how the account is opened and checked. Without these parts, the real
 * account services are used.
 */
export interface LeaseParts {
  openAccount?: () => Promise<UserScopedDataContext>;
  isScopeCurrent?: (scope: LeaseAccount['expectedAccountScope']) => boolean;
}

/**
 * The generation is stored besides the user, so that a lease from an earlier account scope of the
 * same user no longer counts.
 */
interface HeldLease {
  userId: string;
  accountGeneration: number;
  holderSessionId: string;
  leaseToken: string;
}

/** `item` is part of the names of server procedures and error codes. */
export function createHeldLeases(
  item: 'page' | 'sheet',
  {
    openAccount = getUserScopedDataContext,
    isScopeCurrent = authSessionProvider.isAccountScopeCurrent,
  }: LeaseParts = {},
) {
  // The keys come from `keyOf`, so two windows have separate entries for the same item.
  const leases = new Map<string, HeldLease>();
  // The keys are the user id, a colon and the window id. A window uses one session id for all its
  // items.
  const holderSessions = new Map<string, string>();
  // After these codes, `mutate` gives up the lease. For pages they are `page_edit_lease_lost` and
  // `page_edit_forbidden`.
  const lostCodes = [`${item}_edit_lease_lost`, `${item}_edit_forbidden`];

  // The methods below take the account as it is and don't check again whether it is current, so
  // callers need this result first.
  async function accountOf(given?: LeaseAccount): Promise<LeaseAccount | Failure> {
    const context = given ?? (await openAccount());
    if (context.error !== undefined) return refusal(context.error);
    return isScopeCurrent(context.expectedAccountScope) ? context : refusal('project_write_account_changed');
  }

  /**
   * Returns the same session id for a window until another user signs in. After an expired session, the window can then
   * continue at once, instead of waiting until its own lease has expired on the server.
   */
  function holderSessionOf({ userId, expectedAccountScope: { generation } }: LeaseAccount, windowId: string): string {
    // Leases end with the user or the generation, but session ids only with the user. Deleting
    // entries of a map while looping over it is allowed in JavaScript.
    for (const [key, lease] of leases)
      if (lease.userId !== userId || lease.accountGeneration !== generation) leases.delete(key);
    const account = `${userId}:`;
    // The colon belongs to the compared text, so user `a1` doesn't keep the entries of user `a12`.
    for (const key of holderSessions.keys()) if (!key.startsWith(account)) holderSessions.delete(key);
    const id = holderSessions.get(account + windowId) ?? randomUUID();
    holderSessions.set(account + windowId, id);
    return id;
  }

  // Also removes a lease that belongs to another user or generation, so the null result leaves no
  // stale entry behind.
  function heldLease(account: LeaseAccount, key: string): HeldLease | null {
    const lease = leases.get(key);
    const isOfAccount =
      lease?.userId === account.userId && lease.accountGeneration === account.expectedAccountScope.generation;
    if (lease && isOfAccount) return lease;
    leases.delete(key);
    return null;
  }

  // Stores a new object each time, even for an equal token, and replaces an older lease under the
  // same key. `drop` relies on that.
  function keep(account: LeaseAccount, key: string, holderSessionId: string, leaseToken: unknown): void {
    if (!isToken(leaseToken)) return;
    const { userId, expectedAccountScope } = account;
    leases.set(key, { userId, accountGeneration: expectedAccountScope.generation, holderSessionId, leaseToken });
  }

  /** Keeps the lease if it is a newer one, which the window may have acquired while waiting for the server. */
  function drop(key: string, lease: HeldLease): void {
    // Compares the objects themselves. If `keep` has stored another lease during the wait, the
    // older one no longer matches and the newer one stays.
    if (leases.get(key) === lease) leases.delete(key);
  }

  /** Returns null if the window has no lease. */
  async function callWithLease(account: LeaseAccount, key: string, procedure: string, more: LooseRecord) {
    // The lease is read before the call and returned with the answer, so that callers can pass
    // `drop` exactly the lease that was used.
    const lease = heldLease(account, key);
    if (!lease) return null;
    const proof = { p_holder_session_id: lease.holderSessionId, p_lease_token: lease.leaseToken };
    // The proof comes last, so that nothing in `more` can replace the session id or the token.
    return { lease, answer: await callProcedure(account, procedure, { ...more, ...proof }) };
  }

  return {
    accountOf,

    // The answer is returned as the server gave it, including any token in it.
    async acquire(account: LeaseAccount, id: string, windowId: string): Promise<LooseRecord> {
      const holderSessionId = holderSessionOf(account, windowId);
      const request = { [`p_${item}_id`]: id, p_holder_session_id: holderSessionId };
      const answer = await callProcedure(account, `rpc_${item}_edit_acquire`, request);
      // A call can succeed without granting the lease, so both values must be true before one is
      // stored.
      if (answer.success === true && answer.granted === true)
        keep(account, keyOf(windowId, id), holderSessionId, answer.leaseToken);
      return answer;
    },

    // Needs no lease, so it also works for a window that isn't editing the item.
    status: (account: LeaseAccount, id: string): Promise<LooseRecord> =>
      callProcedure(account, `rpc_${item}_edit_status`, { [`p_${item}_id`]: id }),

    // Returns null without calling the server if the window has no lease. An answer without
    // success drops the lease, but a thrown error skips that step and leaves the lease for another
    // attempt.
    async renew(account: LeaseAccount, id: string, windowId: string): Promise<LooseRecord | null> {
      const key = keyOf(windowId, id);
      const renewed = await callWithLease(account, key, `rpc_${item}_edit_renew`, { [`p_${item}_id`]: id });
      if (renewed && renewed.answer.success !== true) drop(key, renewed.lease);
      return renewed?.answer ?? null;
    },

    async release(account: LeaseAccount, id: string, windowId: string) {
      const key = keyOf(windowId, id);
      // Read here as well, because the result of `callWithLease` is not available in `finally`
      // when the call throws.
      const lease = heldLease(account, key);
      try {
        const released = await callWithLease(account, key, `rpc_${item}_edit_release`, { [`p_${item}_id`]: id });
        if (!released) return refusal(`${item}_edit_lease_lost`);
        const { success, released: isFree, error } = released.answer;
        return { success: success === true, released: isFree === true, error: codeOrNull(error) };
      } finally {
        // The window gives up its lease even if the server refuses or can't be reached.
        if (lease) drop(key, lease);
      }
    },

    /** Returns null unless the server created the item together with a lease for the window. */
    async createWithLease(account: LeaseAccount, id: string, windowId: string, more: LooseRecord) {
      const holderSessionId = holderSessionOf(account, windowId);
      // `more` may add fields or replace the id, but not the session id, which comes after it.
      const request = { [`p_${item}_id`]: id, ...more, p_holder_session_id: holderSessionId };
      const answer = await callProcedure(account, `rpc_${item}_create_with_lease`, request);
      const lease = recordOf(answer.lease);
      // Success alone is not enough: without the item or a usable token, nothing is stored and
      // `created` is null.
      if (answer.success !== true || !answer[item] || !isToken(lease.leaseToken)) return { answer, created: null };
      keep(account, keyOf(windowId, id), holderSessionId, lease.leaseToken);
      return { answer, created: { item: recordOf(answer[item]), lease } };
    },

    /** Returns null if the window has no lease. */
    async mutate(
      account: LeaseAccount,
      id: string,
      windowId: string,
      change: { operation: string; value?: unknown; expectedRevision?: number | undefined },
    ): Promise<LooseRecord | null> {
      const key = keyOf(windowId, id);
      // `??` replaces only missing values, so a revision of 0 and values such as `false` or an
      // empty text are sent as they are.
      const changed = await callWithLease(account, key, `rpc_${item}_mutate_locked`, {
        [`p_${item}_id`]: id,
        p_operation: change.operation,
        p_value: change.value ?? null,
        p_expected_revision: change.expectedRevision ?? null,
      });
      if (!changed) return null;
      const { lease, answer } = changed;
      // A successful change ends the lease only if it was `soft_delete`. After a failure, only the
      // codes in `lostCodes` end it, so the window keeps its lease after other refusals.
      const isOver =
        answer.success === true ? change.operation === 'soft_delete' : lostCodes.includes(`${answer.error}`);
      if (isOver) drop(key, lease);
      return answer;
    },

    // Forgets everything without telling the server. The windows get new session ids when they
    // next acquire a lease.
    clearLocal(): void {
      leases.clear();
      holderSessions.clear();
    },
  };
}

/**
 * Throws if the call itself fails. A refusal by the procedure is part of the returned record, so
 * callers must check `success`.
 */
export async function callProcedure(
  { client }: LeaseAccount,
  procedure: string,
  parameters: LooseRecord,
): Promise<LooseRecord> {
  const { data, error } = await client.rpc(procedure, parameters);
  if (error) throw error;
  return recordOf(data);
}

/**
 * Covers U+0000 to U+001F and U+007F to U+009F, which include tabs and line breaks.
 */
const CONTROL = /[\u0000-\u001f\u007f-\u009f]/;

/** Returns null for an e-mail address, which must not be shown as a name. */
export function shownName(value: unknown): string | null {
  // Unsuitable names are refused, not repaired: a space at either end or a length of 121
  // characters gives null.
  const isName =
    typeof value === 'string' && value !== '' && value === value.trim() && value.length <= 120 && !CONTROL.test(value);
  return isName && !value.includes('@') ? value : null;
}

/**
 * Accepts only an address that is already trimmed and in lower case. The pattern needs exactly one
 * @ with text on both sides, but no dot.
 */
export function shownEmail(value: unknown): string | null {
  const isEmail = typeof value === 'string' && value === value.trim().toLowerCase() && value.length <= 254;
  return isEmail && /^[^\s@]+@[^\s@]+$/.test(value) ? value : null;
}

export function codeOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

export function refusal(error: string): Failure {
  return { success: false, error };
}

function isToken(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/**
 * JSON keeps the two parts apart. Joined with colons, the pairs `a`, `b:c` and `a:b`, `c` would
 * both give `a:b:c`.
 */
function keyOf(windowId: string, id: string): string {
  return JSON.stringify([windowId, id]);
}
