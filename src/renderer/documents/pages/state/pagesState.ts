/** What the window knows of the pages of boards, and of the one that is open. */
import { createStore } from 'zustand/vanilla';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { CLOSED_SESSION, type SessionState } from '../../items/session/documentKind.ts';

export interface PagesState extends SessionState {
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
  /** Sends what the open page has not sent yet. */
  detailFlushHandler: (() => Promise<unknown>) | null;
  /** Why a list could not be read. */
  error: string | null;
  /** Increases when the editor has to show other content than its own. */
  contentReloadToken: number;
}

const RESET: Omit<PagesState, 'contentReloadToken'> = {
  ...CLOSED_SESSION,
  activeBoardId: null,
  pendingOpenPage: null,
  pagesByBoard: {},
  selectedPageId: null,
  detailOpen: false,
  editingPageId: null,
  loading: false,
  detailFlushHandler: null,
  error: null,
};

export type PagesStore = ReturnType<typeof createPagesState>;

export function createPagesState() {
  const store = createStore<PagesState>(() => ({ ...RESET, contentReloadToken: 0 }));
  return Object.assign(store, { resetForAccountCleanup: () => store.setState(RESET) });
}
