/** The sheets in this window, and the open one. */

import { createStore } from 'zustand/vanilla';
import type { SheetRecord } from '../../../../shared/channels/sheets.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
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
  return {
    store,
    leases,
    lists,
    session: {
      ...session,

      /** Releases the edit lease, so that others can edit the sheet. */
      async finishEditing(): Promise<void> {
        const sent = await session.flush();
        if (!sent.success) return;
        await session.endEditing();
      },

      /**
       * Resolves a conflict. "copy" keeps both versions and returns the new sheet with the changes from this computer.
       */
      async resolve(
        choice: 'mine' | 'theirs' | 'copy',
        copy: { boardId: ProjectId; title: string },
      ): Promise<SheetRecord | null> {
        const content = session.content();
        const created = choice === 'copy' && content ? await lists.create(copy.boardId, copy.title, content) : null;
        await session.resolveConflict(choice === 'mine' ? 'mine' : 'theirs');
        return created;
      },
    },
  };
}

export const sheets = createSheets();

// Save the draft now: the page reloads after signing out, which would cancel a pending write.
onAccountCleanup(({ reason }) => (reason === 'account-deleted' ? undefined : sheets.session.persistDraft()));
