/**
 * A page has one editor at a time, who holds its lease. A list needs the lease for a moment to rename a page, but must
 * not release it while an editor of the same window still uses it: the server has only one lease per page and window.
 * So this module counts the uses.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { createPermits } from '../../../shared/async/permits.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';

/** The calls to the server for pages or sheets. */
export interface PageLeaseClient {
  acquire: (pageId: string) => Promise<unknown>;
  release: (pageId: string) => Promise<unknown>;
  status: (pageId: string) => Promise<unknown>;
}

export interface LeaseHolder {
  displayName: string | null;
  email: string | null;
  avatarDataUrl: string | null;
}

const MOST_HOLDERS_READ = 60;
const READS_AT_ONCE = 4;

/** `item` is the first part of the error codes. */
export function createPageEditLeases(client: PageLeaseClient, item: 'page' | 'sheet' = 'page') {
  const holds = new Map<string, number>();
  const queue = createKeyedQueue();

  function hold(pageId: string): Promise<void> {
    return queue.run(pageId, async () => {
      const answer = recordOf(await client.acquire(pageId));
      if (answer.success !== true || answer.granted !== true) {
        const error = typeof answer.error === 'string' && answer.error ? answer.error : `${item}_edit_lease_failed`;
        throw codedError(answer.locked === true ? `${item}_edit_locked` : error);
      }
      holds.set(pageId, (holds.get(pageId) ?? 0) + 1);
    });
  }

  /** Returns the server's answer to the release, or undefined if the lease is still in use. */
  function letGo(pageId: string): Promise<unknown> {
    return queue.run(pageId, async () => {
      const left = (holds.get(pageId) ?? 1) - 1;
      if (left > 0) return void holds.set(pageId, left);
      holds.delete(pageId);
      // If the request fails, the lease expires on the server.
      return client.release(pageId).catch(() => {});
    });
  }

  async function withPageEditLease<Result>(pageId: string, operation: () => Promise<Result>): Promise<Result> {
    await hold(pageId);
    try {
      return await operation();
    } finally {
      await letGo(pageId);
    }
  }

  return {
    hold,
    letGo,
    /**
     * Releases a lease that this window took before a reload, or whose release request was lost. Returns false if there
     * is none: the account is then editing on another computer. If the connection fails again, nobody knows yet, and the
     * user may edit, as always without a connection.
     */
    releaseLeftover: (pageId: string): Promise<boolean> =>
      queue.run(pageId, async () => {
        if (holds.has(pageId)) return false;
        // The server grants a lease that is taken only to its holder. After a lost release request, this is the only
        // proof that it is ours.
        const answer = recordOf(await client.acquire(pageId).catch(() => null));
        if (answer.granted !== true) return answer.locked !== true;
        await client.release(pageId).catch(() => {});
        return true;
      }),
    withPageEditLease,
    /** Also succeeds if the document is already deleted, by a colleague or by an attempt whose answer was lost. */
    async deleteWithLease(
      pageId: string,
      operation: () => Promise<{ success: true } | { success: false; error: string }>,
    ): Promise<void> {
      try {
        const answer = await withPageEditLease(pageId, operation);
        if (!answer.success) throw codedError(answer.error);
      } catch (error) {
        // With the second code, the document is deleted, too. Only the references to its images remain.
        if (![`${item}_not_found`, `${item}_asset_release_failed`].includes(codeOf(error) ?? '')) throw error;
      }
    },
    /** Returns the other users who are editing, by page. Pages whose lease cannot be read are left out. */
    async readLeaseHolders(
      documentIds: readonly unknown[],
      isCurrent: () => boolean = () => true,
    ): Promise<Map<string, LeaseHolder>> {
      const ids = new Set(documentIds.filter((id): id is string => typeof id === 'string' && id !== ''));
      const holders = new Map<string, LeaseHolder>();
      const permits = createPermits(READS_AT_ONCE);
      const read = async (id: string) => {
        if (!isCurrent()) return;
        const holder = holderOf(await client.status(id).catch(() => null));
        if (holder) holders.set(id, holder);
      };
      await Promise.all([...ids].slice(0, MOST_HOLDERS_READ).map((id) => permits.run(() => read(id))));
      return holders;
    },
  };
}

function holderOf(status: unknown): LeaseHolder | null {
  const { success, locked, heldByCurrentUser, holderProfile } = recordOf(status);
  if (success !== true || locked !== true || heldByCurrentUser === true) return null;
  const { displayName, email, avatarDataUrl } = recordOf(holderProfile);
  return { displayName: textOrNull(displayName), email: textOrNull(email), avatarDataUrl: textOrNull(avatarDataUrl) };
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
