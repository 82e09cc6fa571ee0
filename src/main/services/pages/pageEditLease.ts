/** The edit leases of pages, and all changes of a single page, because each one needs the lease. */

import type { PageEditorProfile, PublicEditLease } from '../../../shared/channels/pages.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { PageBlock } from '../../../shared/pages/pageBlocks.ts';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import type { ResolveProfileCards } from '../project/sharing/profileCards.ts';
import {
  codeOrNull,
  createHeldLeases,
  type Failure,
  type LeaseAccount,
  type LeaseParts,
  refusal,
  shownEmail,
  shownName,
} from './heldLeases.ts';

export type PageAccount = LeaseAccount;

export interface PageChange {
  pageId: string;
  operation: 'title' | 'icon' | 'content' | 'soft_delete';
  value?: string | null | readonly PageBlock[];
  expectedRevision?: number;
}

export interface PageEditLeaseParts extends LeaseParts {
  resolveProfileCards?: ResolveProfileCards;
}

export type PageEditLease = ReturnType<typeof createPageEditLease>;

/**
 * Takes `resolveProfileCards` out of the parts, so that `createHeldLeases` gets only its own. The
 * default loads the module when the first avatar is needed.
 */
export function createPageEditLease({
  resolveProfileCards = async (cards) =>
    (await import('../project/sharing/profileCards.ts')).resolveProfileCards(cards),
  ...parts
}: PageEditLeaseParts = {}) {
  const held = createHeldLeases('page', parts);

  /** Runs a task for a page. Returns an error if there is no id or no account. */
  async function forPage<Answer>(
    pageId: unknown,
    task: (account: PageAccount, id: string) => Promise<Answer>,
    context?: PageAccount,
  ): Promise<Answer | Failure> {
    if (typeof pageId !== 'string' || !pageId) return refusal('page_id_required');
    const account = await held.accountOf(context);
    // A property named `success` marks a failure, so an account must not have one. The same test
    // is used in the two methods below that don't go through `forPage`.
    return 'success' in account ? account : task(account, pageId);
  }

  // Chooses what may be shown about the holder. Returns null if name, email and image are all
  // missing, so that windows don't get an empty profile.
  async function holderProfileOf(answer: LooseRecord): Promise<PageEditorProfile | null> {
    const name = shownName(answer.holderDisplayName);
    // A holder without a real name can arrive with an id in its place.
    // `3f2c8a52-8d5e-4b1a-9c3d-000000000001` matches, so it counts as no name.
    const displayName = name && UUID.test(name) ? null : name;
    const email = shownEmail(answer.holderEmail);
    const avatarDataUrl = await avatarOf(answer.holderAvatarSourceUrl);
    return displayName || email || avatarDataUrl ? { displayName, email, avatarDataUrl } : null;
  }

  async function avatarOf(avatarSourceUrl: unknown): Promise<string | null> {
    if (typeof avatarSourceUrl !== 'string') return null;
    try {
      // This id is only the key under which the single card is found again in the returned map. It
      // doesn't identify a user.
      const userId = 'page-lease-holder';
      const found = (await resolveProfileCards([{ userId, avatarSourceUrl }])).get(userId) ?? '';
      // The length is tested first, so the pattern doesn't run over a huge string. A missing card
      // becomes an empty string, which the pattern refuses.
      return found.length <= MAX_AVATAR_CHARS && AVATAR.test(found) ? found : null;
    } catch {
      return null; // If the image can't be loaded, still show who is editing.
    }
  }

  return {
    acquire: (pageId: unknown, windowId: string, context?: PageAccount): Promise<PublicEditLease | Failure> =>
      forPage(pageId, async (account, id) => publicLease(await held.acquire(account, id, windowId)), context),

    status: (pageId: unknown, context?: PageAccount): Promise<PublicEditLease | Failure> =>
      forPage(
        pageId,
        async (account, id) => {
          const answer = await held.status(account, id);
          // The profile may need an image to be loaded, so it is fetched only if the page is
          // locked.
          return publicLease(answer, isLocked(answer) ? await holderProfileOf(answer) : null);
        },
        context,
      ),

    renew: (pageId: unknown, windowId: string): Promise<PublicEditLease | Failure> =>
      forPage(pageId, async (account, id) => {
        const answer = await held.renew(account, id, windowId);
        // No answer means that this window holds no lease to renew, for example because another
        // window acquired it.
        return answer ? publicLease(answer) : refusal('page_edit_lease_lost');
      }),

    release: (pageId: unknown, windowId: string) =>
      forPage(pageId, (account, id) => held.release(account, id, windowId)),

    async createWithLease(
      page: { pageId: string; boardId: ProjectId; title: string; content: readonly PageBlock[] },
      windowId: string,
      context: PageAccount,
    ): Promise<{ success: true; page: LooseRecord; lease: PublicEditLease } | Failure> {
      const account = await held.accountOf(context);
      if ('success' in account) return account;
      const { answer, created } = await held.createWithLease(account, page.pageId, windowId, {
        p_board_id: page.boardId,
        p_title: page.title,
        p_content: page.content,
      });
      if (!created) return refusal(codeOrNull(answer.error) ?? 'pages_create_failed');
      // `success` is added last because the lease inside the answer may lack it, and `publicLease`
      // would then report a failure.
      return { success: true, page: created.item, lease: publicLease({ ...created.lease, success: true }) };
    },

    async mutateWithLease(
      { pageId, ...change }: PageChange,
      windowId: string,
      context: PageAccount,
    ): Promise<{ success: true; page: LooseRecord } | Failure> {
      const account = await held.accountOf(context);
      if ('success' in account) return account;
      const answer = await held.mutate(account, pageId, windowId, change);
      // No answer means that no lease was held for this window. An answer without success is a
      // refusal, and its code is passed on if it has one.
      if (!answer) return refusal('page_edit_lease_lost');
      if (answer.success !== true) return refusal(codeOrNull(answer.error) ?? 'page_mutation_failed');
      return { success: true, page: recordOf(answer.page) };
    },

    clearLocal: held.clearLocal,
  };
}

/**
 * Copies named fields only, which keeps the lease token in the main process. Don't spread `answer`
 * here. Flags count only if they are exactly `true`, and a generation such as 1.5 or "3" becomes
 * null. `holderProfile` is present only for a locked page.
 */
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

/**
 * A lock can be reported in two ways, as the flag or as the error code of a refusal.
 */
function isLocked({ locked, error }: LooseRecord): boolean {
  return locked === true || error === 'page_edit_locked';
}

/**
 * Limits the whole data URL, including its prefix. 262,144 characters hold about 196 KB of image
 * data.
 */
const MAX_AVATAR_CHARS = 256 * 1024;
/**
 * Must match the complete string, so remote addresses and other image types such as SVG are
 * refused.
 */
const AVATAR = /^data:image\/(?:gif|jpeg|png|webp);base64,[A-Za-z0-9+/]+={0,2}$/;
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
