/** The sheets in this window, and the open one. */

import { createStore } from 'zustand/vanilla';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { type InvokeMain, invokeMain } from '../../../bridge/index.ts';
import { createDrafts, type Drafts } from '../../../platform/drafts/drafts.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import { createPageEditLeases } from '../../items/pageEditLeases.ts';
import { CLOSED_SESSION, type SessionState } from '../../items/session/documentKind.ts';
import { createDocumentSession } from '../../items/session/documentSession.ts';
import { createSheetKind } from './sheetKind.ts';
import { createSheetLists } from './sheetLists.ts';

export interface OpenSheetState extends SessionState {
  /** Increases when the editor has to replace its content. */
  contentReloadToken: number;
}

export function createSheets({
  invoke = invokeMain,
  drafts = createDrafts('sheet'),
}: {
  invoke?: InvokeMain;
  drafts?: Drafts;
} = {}) {
  const store = createStore<OpenSheetState>(() => ({ ...CLOSED_SESSION, contentReloadToken: 0 }));
  const leases = createPageEditLeases(
    {
      acquire: (sheetId) => invoke('sheets:acquire-edit', { sheetId }),
      release: (sheetId) => invoke('sheets:release-edit', { sheetId }),
      status: (sheetId) => invoke('sheets:edit-status', { sheetId }),
    },
    'sheet',
  );
  const lists = createSheetLists({ leases, invoke });
  const session = createDocumentSession<WorkbookSnapshot>({
    kind: createSheetKind({ invoke, lists }),
    leases,
    drafts,
    onState: (state) => store.setState(state),
    onContent: () => store.setState(({ contentReloadToken }) => ({ contentReloadToken: contentReloadToken + 1 })),
  });
  return { store, leases, lists, session };
}

export const sheets = createSheets();

// Save the draft now: the page reloads after signing out, which would cancel a pending write.
onAccountCleanup(({ reason }) => (reason === 'account-deleted' ? undefined : sheets.session.persistDraft()));
