/**
 * The right to edit a page, as the server grants it: to one window at a time. What proves it never leaves this module;
 * every change of a single page goes through here.
 */
import { randomUUID } from 'node:crypto';
import type { PageEditorProfile, PublicEditLease } from '../../../shared/channels/pages.ts';
import type { PageBlock } from '../../../shared/pages/pageBlocks.ts';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { getUserScopedDataContext, type UserScopedDataContext } from '../../supabase/userDataClient.ts';
import type { ResolveProfileCards } from '../project/sharing/profileCards.ts';

export type PageAccount = Extract<UserScopedDataContext, { userId: string }>;
export type Failure = { success: false; error: string };

export interface PageChange {
  pageId: string;
  operation: 'title' | 'icon' | 'content' | 'soft_delete';
  value?: string | null | readonly PageBlock[];
  expectedRevision?: number;
}

interface HeldLease {
  userId: string;
  accountGeneration: number;
  holderSessionId: string;
  leaseToken: string;
}

export interface PageEditLeaseParts {
  openAccount?: () => Promise<UserScopedDataContext>;
  isScopeCurrent?: (scope: PageAccount['expectedAccountScope']) => boolean;
  resolveProfileCards?: ResolveProfileCards;
}

export type PageEditLease = ReturnType<typeof createPageEditLease>;

export function createPageEditLease({
  openAccount = getUserScopedDataContext,
  isScopeCurrent = authSessionProvider.isAccountScopeCurrent,
  resolveProfileCards = async (cards) =>
    (await import('../project/sharing/profileCards.ts')).resolveProfileCards(cards),
}: PageEditLeaseParts = {}) {
  const leases = new Map<string, HeldLease>();
  const holderSessions = new Map<string, string>();

  async function accountOf(given?: PageAccount): Promise<PageAccount | Failure> {
    const context = given ?? (await openAccount());
    if (context.error !== undefined) return refusal(context.error);
    return isScopeCurrent(context.expectedAccountScope) ? context : refusal('project_write_account_changed');
  }

  /** A window is one holder as long as its account stays signed in. */
  function holderSessionOf({ userId, expectedAccountScope: { generation } }: PageAccount, windowId: string): string {
    for (const [key, lease] of leases)
      if (lease.userId !== userId || lease.accountGeneration !== generation) leases.delete(key);
    const account = `${userId}:${generation}:`;
    for (const key of holderSessions.keys()) if (!key.startsWith(account)) holderSessions.delete(key);
    const id = holderSessions.get(account + windowId) ?? randomUUID();
    holderSessions.set(account + windowId, id);
    return id;
  }

  function heldLease(account: PageAccount, key: string): HeldLease | null {
    const lease = leases.get(key);
    const isOfAccount =
      lease?.userId === account.userId && lease.accountGeneration === account.expectedAccountScope.generation;
    if (lease && isOfAccount) return lease;
    leases.delete(key);
    return null;
  }

  function keep(account: PageAccount, key: string, holderSessionId: string, leaseToken: string): void {
    const { userId, expectedAccountScope } = account;
    leases.set(key, { userId, accountGeneration: expectedAccountScope.generation, holderSessionId, leaseToken });
  }

  /** What was taken again meanwhile is another lease. */
  function drop(key: string, lease: HeldLease): void {
    if (leases.get(key) === lease) leases.delete(key);
  }

  /** The answer of a procedure for the lease that this window holds; null without one. */
  async function callWithLease(account: PageAccount, key: string, procedure: string, more: LooseRecord) {
    const lease = heldLease(account, key);
    if (!lease) return null;
    const proof = { p_holder_session_id: lease.holderSessionId, p_lease_token: lease.leaseToken };
    return { lease, answer: await call(account, procedure, { ...more, ...proof }) };
  }

  async function holderProfileOf(answer: LooseRecord): Promise<PageEditorProfile | null> {
    const displayName = shownName(answer.holderDisplayName);
    const email = shownEmail(answer.holderEmail);
    const avatarDataUrl = await avatarOf(answer.holderAvatarSourceUrl);
    return displayName || email || avatarDataUrl ? { displayName, email, avatarDataUrl } : null;
  }

  async function avatarOf(avatarSourceUrl: unknown): Promise<string | null> {
    if (typeof avatarSourceUrl !== 'string') return null;
    try {
      const userId = 'page-lease-holder';
      const found = (await resolveProfileCards([{ userId, avatarSourceUrl }])).get(userId) ?? '';
      return found.length <= MAX_AVATAR_CHARS && AVATAR.test(found) ? found : null;
    } catch {
      return null; // A face is worth no failure.
    }
  }

  return {
    async acquire(pageId: unknown, windowId: string, context?: PageAccount): Promise<PublicEditLease | Failure> {
      if (!isPageId(pageId)) return refusal('page_id_required');
      const account = await accountOf(context);
      if ('success' in account) return account;
      const holderSessionId = holderSessionOf(account, windowId);
      const ids = { p_page_id: pageId, p_holder_session_id: holderSessionId };
      const answer = await call(account, 'rpc_page_edit_acquire', ids);
      if (answer.success === true && answer.granted === true && isToken(answer.leaseToken))
        keep(account, keyOf(windowId, pageId), holderSessionId, answer.leaseToken);
      return publicLease(answer);
    },

    async status(pageId: unknown, context?: PageAccount): Promise<PublicEditLease | Failure> {
      if (!isPageId(pageId)) return refusal('page_id_required');
      const account = await accountOf(context);
      if ('success' in account) return account;
      const answer = await call(account, 'rpc_page_edit_status', { p_page_id: pageId });
      return publicLease(answer, isLocked(answer) ? await holderProfileOf(answer) : null);
    },

    async renew(pageId: unknown, windowId: string): Promise<PublicEditLease | Failure> {
      if (!isPageId(pageId)) return refusal('page_id_required');
      const account = await accountOf();
      if ('success' in account) return account;
      const key = keyOf(windowId, pageId);
      const renewed = await callWithLease(account, key, 'rpc_page_edit_renew', { p_page_id: pageId });
      if (!renewed) return refusal('page_edit_lease_lost');
      if (renewed.answer.success !== true) drop(key, renewed.lease);
      return publicLease(renewed.answer);
    },

    async release(pageId: unknown, windowId: string) {
      if (!isPageId(pageId)) return refusal('page_id_required');
      const account = await accountOf();
      if ('success' in account) return account;
      const key = keyOf(windowId, pageId);
      const lease = heldLease(account, key);
      try {
        const released = await callWithLease(account, key, 'rpc_page_edit_release', { p_page_id: pageId });
        if (!released) return refusal('page_edit_lease_lost');
        const { success, released: isFree, error } = released.answer;
        return { success: success === true, released: isFree === true, error: codeOrNull(error) };
      } finally {
        if (lease) drop(key, lease);
      }
    },

    async createWithLease(
      page: { pageId: string; boardId: string; title: string; content: readonly PageBlock[] },
      windowId: string,
      context: PageAccount,
    ): Promise<{ success: true; page: LooseRecord; lease: PublicEditLease } | Failure> {
      const account = await accountOf(context);
      if ('success' in account) return account;
      const holderSessionId = holderSessionOf(account, windowId);
      const answer = await call(account, 'rpc_page_create_with_lease', {
        p_page_id: page.pageId,
        p_board_id: page.boardId,
        p_title: page.title,
        p_content: page.content,
        p_holder_session_id: holderSessionId,
      });
      const lease = recordOf(answer.lease);
      if (answer.success !== true || !answer.page || !isToken(lease.leaseToken))
        return refusal(codeOrNull(answer.error) ?? 'pages_create_failed');
      keep(account, keyOf(windowId, page.pageId), holderSessionId, lease.leaseToken);
      return { success: true, page: recordOf(answer.page), lease: publicLease({ ...lease, success: true }) };
    },

    async mutateWithLease(
      { pageId, operation, value = null, expectedRevision }: PageChange,
      windowId: string,
      context: PageAccount,
    ): Promise<{ success: true; page: LooseRecord } | Failure> {
      const account = await accountOf(context);
      if ('success' in account) return account;
      const key = keyOf(windowId, pageId);
      const changed = await callWithLease(account, key, 'rpc_page_mutate_locked', {
        p_page_id: pageId,
        p_operation: operation,
        p_value: value,
        p_expected_revision: expectedRevision ?? null,
      });
      if (!changed) return refusal('page_edit_lease_lost');
      const { lease, answer } = changed;
      if (answer.success !== true) {
        const error = codeOrNull(answer.error) ?? 'page_mutation_failed';
        if (error === 'page_edit_lease_lost' || error === 'page_edit_forbidden') drop(key, lease);
        return refusal(error);
      }
      if (operation === 'soft_delete') drop(key, lease);
      return { success: true, page: recordOf(answer.page) };
    },

    clearLocal(): void {
      leases.clear();
      holderSessions.clear();
    },
  };
}

async function call({ client }: PageAccount, procedure: string, parameters: LooseRecord): Promise<LooseRecord> {
  const { data, error } = await client.rpc(procedure, parameters);
  if (error) throw error;
  return recordOf(data);
}

function publicLease(answer: LooseRecord, holderProfile: PageEditorProfile | null = null): PublicEditLease {
  return {
    success: answer.success === true,
    granted: answer.granted === true,
    locked: answer.locked === true,
    heldByCurrentUser: answer.heldByCurrentUser === true,
    generation: Number.isSafeInteger(answer.generation) ? Number(answer.generation) : null,
    expiresAt: typeof answer.expiresAt === 'string' ? answer.expiresAt : null,
    error: codeOrNull(answer.error),
    ...(isLocked(answer) && { holderProfile }),
  };
}

function isLocked({ locked, error }: LooseRecord): boolean {
  return locked === true || error === 'page_edit_locked';
}

const MAX_AVATAR_CHARS = 256 * 1024;
const AVATAR = /^data:image\/(?:gif|jpeg|png|webp);base64,[A-Za-z0-9+/]+={0,2}$/;
const CONTROL = /[\u0000-\u001f\u007f-\u009f]/;
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** An id or an address is no name to show. */
function shownName(value: unknown): string | null {
  const isName =
    typeof value === 'string' && value !== '' && value === value.trim() && value.length <= 120 && !CONTROL.test(value);
  return isName && !value.includes('@') && !UUID.test(value) ? value : null;
}

function shownEmail(value: unknown): string | null {
  const isEmail = typeof value === 'string' && value === value.trim().toLowerCase() && value.length <= 254;
  return isEmail && /^[^\s@]+@[^\s@]+$/.test(value) ? value : null;
}

function isPageId(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function isToken(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function keyOf(windowId: string, pageId: string): string {
  return JSON.stringify([windowId, pageId]);
}

function codeOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

function refusal(error: string): Failure {
  return { success: false, error };
}
