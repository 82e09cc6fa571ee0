/**
 * The page that is open: the right to write it, and its way to the server. What was written stands on this computer
 * until the server has confirmed it, and whoever wrote meanwhile is never overwritten unasked.
 */
import type { Calls } from '../../../../shared/channels/index.ts';
import type { PageFailure, PageRecord } from '../../../../shared/channels/pages.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { isPageRevisionConflict, PAGE_REVISION_CONFLICT_CODE } from '../../../../shared/pages/pageSaveConflict.ts';
import { type AccountScope, captureAccountScope, isAccountScopeCurrent } from '../../../bridge/index.ts';
import { createGatheredRun } from '../../../project/saving/gatheredRun.ts';
import { contentFingerprint, type PageDrafts } from './pageDrafts.ts';
import type { PageLists, PagePorts } from './pageLists.ts';
import { CLOSED_DETAIL, type PagesState } from './pagesState.ts';

/** The server's leases run out after a minute. */
export const RENEW_MS = 20_000;
const WATCH_MS = 5_000;
const RETRY_MS = 8_000;
const IDLE_MS = 10 * 60_000;
const SAVE_TIMES = { delayMs: 800, longestMs: 5_000 };
const DRAFT_TIMES = { delayMs: 200, longestMs: 1_000 };

interface OpenPage {
  readonly id: string;
  /** Who wrote: nothing of it is sent or kept for the next account. */
  readonly account: AccountScope;
  revision: number;
  blocks: readonly PageBlock[];
  isDirty: boolean;
  isDraftRefused: boolean;
  isEditing: boolean;
  /** Fingerprints of what was sent without an answer. */
  unanswered: Set<string>;
  changedAt: number;
  saving: Promise<SaveOutcome> | null;
  retry?: ReturnType<typeof setTimeout>;
}

type SaveOutcome = { success: true } | { success: false; error: string };

/** The words stand neither on the server nor in this computer's storage. */
export const DRAFT_REFUSED = 'page_draft_refused';
const LOST = 'page_edit_lease_lost';
const LOCKED = 'page_edit_locked';
/** Sending again does not help. */
const FINAL_REFUSALS = [LOCKED, 'page_not_found', 'page_edit_forbidden'];

export function createPageDetail({
  store,
  leases,
  invoke,
  drafts,
  lists,
}: PagePorts & { drafts: PageDrafts; lists: PageLists }) {
  let open: OpenPage | null = null;
  /** Pages that are still being saved after somebody has left them. */
  const closings = new Map<string, Promise<unknown>>();
  const gatheredSave = createGatheredRun(() => open && void save(open), SAVE_TIMES);
  const gatheredDraft = createGatheredRun(() => open?.isDirty && keepDraft(open), DRAFT_TIMES);

  function show(page: OpenPage, state: Partial<PagesState>): void {
    if (open === page) store.setState(state);
  }

  function keepDraft(page: OpenPage): void {
    const { id: pageId, revision: baseRevision, blocks, unanswered, account } = page;
    if (!isAccountScopeCurrent(account)) return;
    page.isDraftRefused = !drafts.write({ pageId, baseRevision, blocks, unanswered: [...unanswered] });
    // In a conflict nothing is sent, so no failed save would tell of it.
    if (store.getState().contentSaveStatus === 'conflict') show(page, { isUnkept: page.isDraftRefused });
  }

  // Reading

  async function load(page: OpenPage): Promise<void> {
    const { revision } = page;
    const answer = await invoke('pages:get', { pageId: page.id }).catch(failureOf);
    if (open !== page) return;
    // An own save has overtaken this answer.
    if (page.saving || page.revision !== revision) return showLoaded(page);
    if (!answer.success || !answer.page) {
      const detailError = answer.success ? 'page_not_found' : answer.error;
      return store.setState({ detailLoading: false, detailError });
    }
    const record = answer.page;
    lists.adopt(record);
    if (!page.isDirty) take(page, record);
    const isOwn = record.revision === page.revision || page.unanswered.has(contentFingerprint(record.content));
    showLoaded(page);
    store.setState(({ contentReloadToken }) => ({
      contentReloadToken: contentReloadToken + 1,
      contentSaveStatus: isOwn ? 'idle' : 'conflict',
      contentSaveError: isOwn ? null : PAGE_REVISION_CONFLICT_CODE,
      isUnkept: false,
    }));
    if (page.isDirty) keepDraft(page);
    if (!isOwn) return;
    page.revision = record.revision;
    if (page.isDirty) void save(page);
  }

  /** The keys are let in only now: what was typed before would take the place of a draft that nobody has read. */
  function showLoaded(page: OpenPage): void {
    store.setState({ detailLoading: false, detailError: null });
    if (page.isEditing) store.setState({ editLeaseStatus: 'editing', editLeaseHolder: null, editingPageId: page.id });
  }

  /** Whoever may write goes on with the words that this computer still holds. */
  function take(page: OpenPage, record: PageRecord): void {
    const kept = page.isEditing ? drafts.readLocalPageDraft(record) : null;
    const draft = kept && contentFingerprint(kept.blocks) !== contentFingerprint(record.content) ? kept : null;
    if (kept && !draft) drafts.remove(page.id);
    page.revision = draft?.baseRevision ?? record.revision;
    page.blocks = draft?.blocks ?? record.content;
    page.unanswered = new Set(draft?.unanswered);
    page.isDirty = draft !== null;
  }

  // The right to write

  async function takeLease(page: OpenPage): Promise<void> {
    show(page, { editLeaseStatus: 'acquiring', editLeaseError: null, idleCloseNotice: null });
    try {
      await leases.hold(page.id);
      if (open !== page) return void (await leases.letGo(page.id));
      page.isEditing = true;
      page.changedAt = Date.now();
    } catch (error) {
      const code = codeOf(error) ?? messageOf(error);
      if (code === LOCKED) await showHolder(page);
      else show(page, { editLeaseStatus: 'view-only', editLeaseError: code });
    }
  }

  async function showHolder(page: OpenPage): Promise<void> {
    const status = await invoke('pages:edit-status', { pageId: page.id }).catch(failureOf);
    const heldByCurrentUser = 'locked' in status && status.heldByCurrentUser;
    const profile = ('locked' in status && status.holderProfile) || NOBODY;
    const editLeaseHolder = { ...profile, heldByCurrentUser };
    show(page, { editLeaseStatus: 'locked', editLeaseHolder, editingPageId: null });
  }

  /**
   * After a sleep or a long time without a connection the lease has run out. It comes back unless somebody took it.
   * Answers why it did not.
   */
  async function regainLease(page: OpenPage): Promise<string | null> {
    if (!page.isEditing) return LOCKED;
    const lease = await invoke('pages:acquire-edit', { pageId: page.id }).catch(failureOf);
    if ('granted' in lease && lease.granted) return null;
    if (!('locked' in lease && lease.locked)) return lease.error ?? LOST;
    show(page, { editLeaseStatus: 'acquiring' });
    await stopEditing(page);
    await showHolder(page);
    return LOCKED;
  }

  async function stopEditing(page: OpenPage): Promise<unknown> {
    if (!page.isEditing) return undefined;
    page.isEditing = false;
    return leases.letGo(page.id);
  }

  async function lookAfterLease(page: OpenPage): Promise<void> {
    const { editLeaseStatus, editLeaseHolder } = store.getState();
    if (page.isEditing) {
      if (!page.isDirty && Date.now() - page.changedAt > IDLE_MS) {
        await finishEditing();
        return show(page, { idleCloseNotice: page.id });
      }
      const renewed = await invoke('pages:renew-edit', { pageId: page.id }).catch(failureOf);
      const isBack = renewed.error === LOST && open === page && (await regainLease(page)) === null;
      if (isBack && !page.isDirty && !page.saving) await load(page);
    } else if (editLeaseStatus === 'locked') {
      const status = await invoke('pages:edit-status', { pageId: page.id }).catch(failureOf);
      if (open !== page || !status.success || ('locked' in status && status.locked)) return;
      // The account's own lease of an earlier run, or words that still wait: somebody here meant to go on writing.
      if (editLeaseHolder?.heldByCurrentUser || page.isDirty) return edit();
      store.setState({ editLeaseStatus: 'view-only', editLeaseHolder: null });
      await load(page);
    }
  }

  let lookedAt = 0;
  const keeper = () => {
    const page = open;
    const wait = page?.isEditing ? RENEW_MS : WATCH_MS;
    if (!page || Date.now() - lookedAt < wait) return;
    lookedAt = Date.now();
    void lookAfterLease(page);
  };

  async function edit(): Promise<void> {
    const page = open;
    if (!page || page.isEditing || store.getState().editLeaseStatus === 'acquiring') return;
    await takeLease(page);
    // What others wrote before the lease was ours.
    if (page.isEditing && open === page) await load(page);
  }

  async function finishEditing(): Promise<void> {
    const page = open;
    if (!page) return;
    const { success } = await flush();
    if (success && open === page) await endExplicitEdit(page.id);
  }

  async function endExplicitEdit(pageId: string | null): Promise<ReleaseAnswer & { skipped?: true }> {
    if (!pageId) return { success: true, released: false, error: null, skipped: true };
    const { selectedPageId, detailOpen, editLeaseStatus } = store.getState();
    if (pageId === selectedPageId && detailOpen && editLeaseStatus !== 'view-only') {
      store.setState(({ contentReloadToken }) => ({
        editLeaseStatus: 'view-only',
        editLeaseError: null,
        editLeaseHolder: null,
        editingPageId: null,
        contentReloadToken: contentReloadToken + 1,
      }));
    }
    try {
      if (open?.id === pageId && open.isEditing)
        return ((await stopEditing(open)) as ReleaseAnswer | undefined) ?? NOT_RELEASED;
      return await invoke('pages:release-edit', { pageId });
    } catch (error) {
      return { success: false, error: messageOf(error) || 'page_edit_lease_release_failed' };
    }
  }

  // Saving

  function save(page: OpenPage): Promise<SaveOutcome> {
    clearTimeout(page.retry);
    page.saving ??= saveAll(page).finally(() => {
      page.saving = null;
    });
    return page.saving;
  }

  async function saveAll(page: OpenPage): Promise<SaveOutcome> {
    while (page.isDirty) {
      if (!isAccountScopeCurrent(page.account)) return { success: false, error: 'account_changed' };
      show(page, { contentSaveStatus: 'saving', contentSaveError: null, saving: true });
      const { blocks: content, revision, id: pageId } = page;
      page.isDirty = false;
      page.unanswered.add(contentFingerprint(content));
      keepDraft(page);
      const answer = await invoke('pages:update-content', { pageId, content, revision }).catch(failureOf);
      if (answer.success) {
        page.revision = answer.page.revision;
        page.unanswered.clear();
        lists.adopt(answer.page);
        if (page.isDirty) keepDraft(page);
        else drafts.remove(pageId);
        continue;
      }
      page.isDirty = true;
      // The server took the save back, which is a revision of its own.
      if (answer.page) page.revision = answer.page.revision;
      keepDraft(page);
      if (await canGoOn(page, answer.error)) continue;
      show(page, { saving: false, isUnkept: page.isDraftRefused });
      return { success: false, error: page.isDraftRefused ? DRAFT_REFUSED : answer.error };
    }
    show(page, { contentSaveStatus: 'saved', saving: false, isUnkept: false });
    return { success: true };
  }

  /** Whether a refused save can be sent again at once. */
  async function canGoOn(page: OpenPage, refusal: string): Promise<boolean> {
    const error = refusal === LOST ? await regainLease(page) : refusal;
    if (error === null) return true;
    if (isPageRevisionConflict(error)) {
      const answer = await invoke('pages:get', { pageId: page.id }).catch(failureOf);
      if (!answer.success) {
        waitAndRetry(page, answer.error);
        return false;
      }
      const standing = answer.page;
      if (standing && page.unanswered.has(contentFingerprint(standing.content))) {
        page.revision = standing.revision;
        return true;
      }
    }
    if (isPageRevisionConflict(error) || FINAL_REFUSALS.includes(error))
      show(page, { contentSaveStatus: 'conflict', contentSaveError: error });
    else waitAndRetry(page, error);
    return false;
  }

  function waitAndRetry(page: OpenPage, error: string): void {
    show(page, { contentSaveStatus: 'waiting', contentSaveError: error });
    page.retry = setTimeout(() => open === page && void save(page), RETRY_MS);
  }

  async function flush(): Promise<SaveOutcome> {
    gatheredSave.cancel();
    gatheredDraft.cancel();
    if (!open) return { success: true };
    if (open.isDirty) keepDraft(open);
    return save(open);
  }

  /** Saving goes on; what cannot be sent now is sent when the page is opened again. */
  async function closePage(): Promise<SaveOutcome> {
    const page = open;
    if (!page) return { success: true };
    const closing = flush().finally(async () => {
      clearTimeout(page.retry);
      await stopEditing(page);
      if (closings.get(page.id) === closing) closings.delete(page.id);
    });
    closings.set(page.id, closing);
    open = null;
    store.setState(CLOSED_DETAIL);
    return closing;
  }

  let isPaused = false;

  return {
    edit,
    flush,
    closePage,
    /** For a window that closes: others, and this computer after a new start, need not wait for the lease to run out. */
    async pauseEditing(): Promise<void> {
      isPaused = open?.isEditing === true;
      const sent = await flush();
      if (!sent.success && sent.error === DRAFT_REFUSED) throw codedError('close_save_pending');
      if (isPaused && open) await stopEditing(open);
    },
    /** The window stays after all. */
    resumeEditing(): void {
      if (isPaused) void edit();
      isPaused = false;
    },
    finishEditing,
    endExplicitEdit,
    blocks: () => open?.blocks ?? [],
    /** Keeps the lease alive, and notices when somebody else's ends. */
    watch(): () => void {
      const timer = setInterval(keeper, 1_000);
      return () => clearInterval(timer);
    },

    async openPage(pageId: string): Promise<void> {
      void closePage();
      const page: OpenPage = {
        id: pageId,
        account: captureAccountScope(),
        revision: 0,
        blocks: [],
        isDirty: false,
        isDraftRefused: false,
        isEditing: false,
        unanswered: new Set(),
        changedAt: Date.now(),
        saving: null,
      };
      open = page;
      const detail = { selectedPageId: pageId, detailOpen: true, detailLoading: true, detailFlushHandler: flush };
      store.setState({ ...CLOSED_DETAIL, ...detail });
      await closings.get(pageId);
      if (open === page) await takeLease(page);
      if (open === page) await load(page);
    },

    /** Somebody wrote. */
    change(blocks: readonly PageBlock[]): void {
      if (!open?.isEditing) return;
      open.blocks = blocks;
      open.isDirty = true;
      open.changedAt = Date.now();
      gatheredDraft.ask();
      const { contentSaveStatus } = store.getState();
      if (contentSaveStatus === 'conflict') return;
      if (contentSaveStatus !== 'waiting') store.setState({ contentSaveStatus: 'saving' });
      gatheredSave.ask();
    },

    /** Ends a conflict; "copy" keeps both versions and answers the page that holds the own one. */
    async resolveConflict(choice: 'mine' | 'theirs' | 'copy', copyTitle = ''): Promise<PageRecord | null> {
      const page = open;
      const boardId = store.getState().activeBoardId ?? '';
      if (!page) return null;
      if (choice === 'mine') {
        const standing = await invoke('pages:get', { pageId: page.id });
        if (standing.success && standing.page) page.revision = standing.page.revision;
        page.unanswered.clear();
        await save(page);
        return null;
      }
      const copy = choice === 'copy' ? await lists.createPage(boardId, copyTitle, page.blocks) : null;
      page.isDirty = false;
      drafts.remove(page.id);
      await load(page);
      return copy;
    },
  };
}

type ReleaseAnswer = Calls['pages:release-edit']['answer'];
const NOT_RELEASED: ReleaseAnswer = { success: false, error: 'page_edit_lease_release_failed' };
const NOBODY = { displayName: null, email: null, avatarDataUrl: null };

function failureOf(error: unknown): PageFailure {
  return { success: false, error: codeOf(error) ?? messageOf(error) };
}
