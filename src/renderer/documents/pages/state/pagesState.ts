/** What the window knows of the pages of boards, and of the one that is open. */
import { createStore } from 'zustand/vanilla';
import type { PageEditorProfile, PageRecord } from '../../../../shared/channels/pages.ts';

/** "locked": somebody else writes, or this account does elsewhere. "view-only": nobody here has asked to write. */
export type EditLeaseStatus = 'idle' | 'acquiring' | 'editing' | 'locked' | 'view-only';

/** "waiting": what was written stands on this computer and is sent again. "conflict": its person has to choose. */
export type ContentSaveStatus = 'idle' | 'saving' | 'saved' | 'waiting' | 'conflict';

export interface EditLeaseHolder extends PageEditorProfile {
  heldByCurrentUser: boolean;
}

export interface PagesState {
  activeBoardId: string | null;
  /** A page that was just made here: its title is to be written first. */
  pendingOpenPage: string | null;
  /** Without contents. A board is missing until its list was read. */
  pagesByBoard: Readonly<Record<string, readonly PageRecord[]>>;
  selectedPageId: string | null;
  detailOpen: boolean;
  /** The page that this window may write. */
  editingPageId: string | null;
  loading: boolean;
  detailLoading: boolean;
  saving: boolean;
  contentSaveStatus: ContentSaveStatus;
  contentSaveError: string | null;
  /** Neither the server nor this computer's storage took the newest words. It lasts through further tries. */
  isUnkept: boolean;
  editLeaseStatus: EditLeaseStatus;
  editLeaseError: string | null;
  editLeaseHolder: EditLeaseHolder | null;
  /** Editing ended by itself, after a long time without a change. */
  idleCloseNotice: string | null;
  /** Sends what the open page has not sent yet. */
  detailFlushHandler: (() => Promise<unknown>) | null;
  /** Why a list could not be read. */
  error: string | null;
  /** Why the open page could not be read. */
  detailError: string | null;
  /** Rises whenever the open page has to be shown anew. */
  contentReloadToken: number;
}

const RESET: Omit<PagesState, 'contentReloadToken'> = {
  activeBoardId: null,
  pendingOpenPage: null,
  pagesByBoard: {},
  selectedPageId: null,
  detailOpen: false,
  editingPageId: null,
  loading: false,
  detailLoading: false,
  saving: false,
  contentSaveStatus: 'idle',
  contentSaveError: null,
  isUnkept: false,
  editLeaseStatus: 'idle',
  editLeaseError: null,
  editLeaseHolder: null,
  idleCloseNotice: null,
  detailFlushHandler: null,
  error: null,
  detailError: null,
};

/** Of an open page alone. */
export const CLOSED_DETAIL = {
  selectedPageId: null,
  detailOpen: false,
  editingPageId: null,
  detailLoading: false,
  contentSaveStatus: 'idle',
  contentSaveError: null,
  isUnkept: false,
  editLeaseStatus: 'idle',
  editLeaseError: null,
  editLeaseHolder: null,
  idleCloseNotice: null,
  detailFlushHandler: null,
  detailError: null,
} as const satisfies Partial<PagesState>;

export type PagesStore = ReturnType<typeof createPagesState>;

export function createPagesState() {
  const store = createStore<PagesState>(() => ({ ...RESET, contentReloadToken: 0 }));
  return Object.assign(store, { resetForAccountCleanup: () => store.setState(RESET) });
}
