/** The pages of the boards and the open page in this window. */

import { createStore } from 'zustand/vanilla';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { CLOSED_SESSION, type SessionState } from '../../items/session/documentKind.ts';

export interface PagesState extends SessionState {
  activeBoardId: ProjectId | null;
  /** A page that was just created in this window. Its title gets the focus. */
  pendingOpenPage: string | null;
  /** List entries without content. Boards whose list is not loaded yet are missing. */
  pagesByBoard: Readonly<Record<string, readonly PageRecord[]>>;
  selectedPageId: string | null;
  /** The open page, while the user waits for a new one. It ignores what the user types for the new one. */
  leftPageId: string | null;
  detailOpen: boolean;
  /** The page for which this window has the edit lease. */
  editingPageId: string | null;
  loading: boolean;
  /** Sends the unsent changes of the open page. */
  detailFlushHandler: (() => Promise<unknown>) | null;
  /** The reason why a list could not be read. */
  error: string | null;
  /** Increases when the editor has to replace its content. */
  contentReloadToken: number;
}

const RESET: Omit<PagesState, 'contentReloadToken'> = {
  ...CLOSED_SESSION,
  activeBoardId: null,
  pendingOpenPage: null,
  pagesByBoard: {},
  selectedPageId: null,
  leftPageId: null,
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
