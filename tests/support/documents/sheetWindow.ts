/**
 * A window that shows the document of the test server as a sheet. Each text is the id of a worksheet. It has the same
 * functions as a window with a page, so that both can run the same steps.
 */

import type { InvokeMain } from '../../../src/renderer/bridge/index.ts';
import type { TestPageServer } from '../../../src/renderer/documents/pages/state/testPageServer.ts';
import { text } from '../../../src/renderer/documents/pages/state/testPageServer.ts';
import { createSheets } from '../../../src/renderer/documents/sheets/state/index.ts';
import type { WorkbookSnapshot } from '../../../src/shared/office/workbookSnapshot.ts';
import type { PageBlock } from '../../../src/shared/pages/pageBlocks.ts';

const BOARD = 'b';

export function openSheetWindow(server: TestPageServer, name: string) {
  const { invoke, drafts, connection, kill } = server.connect(name);
  // The sheet's store is not asked which document is selected. The wrapper keeps the id itself and
  // adds it to state(), where the run looks for it.
  let selectedPageId: string | null = null;

  // Translates between the two kinds of document: a request for sheets goes to the page server
  // with blocks instead of a snapshot, and its answer comes back with sheets and with error codes
  // for sheets.
  async function invokeSheets(channel: string, { snapshot, ...sent }: Record<string, unknown>): Promise<object> {
    // Only saving has a different name at the page server. For every other channel, replacing the
    // prefix is enough.
    const asked = channel === 'sheets:save' ? 'pages:update-content' : channel.replace('sheets:', 'pages:');
    // Requests without a snapshot carry no content, so they can't overwrite the document with an
    // empty one.
    const content = snapshot && blocksOf(snapshot as WorkbookSnapshot);
    const answer = (await invoke(asked, { ...sent, content })) as { error?: string; page?: Page; pages?: Page[] };
    return {
      ...answer,
      ...(answer.error && { error: answer.error.replace('page_', 'sheet_') }),
      ...(answer.page && { sheet: sheetOf(answer.page) }),
      ...(answer.pages && { sheets: answer.pages.map(sheetOf), more: false }),
    };
  }

  const { session, lists, store } = createSheets({ invoke: invokeSheets as unknown as InvokeMain, drafts });
  session.watch();
  return {
    connection,
    kill,
    state: () => ({ ...store.getState(), selectedPageId }),
    lists: { loadPages: (boardId: string): Promise<unknown> => lists.load(boardId) },
    detail: {
      changeTitle: session.changeTitle,
      finishEditing: session.finishEditing,
      persistDraft: session.persistDraft,
      // Without a loaded document this is an empty list, which the run takes as a sign not to
      // write.
      blocks: (): readonly PageBlock[] => blocksOf(session.content()),
      change: (read: () => readonly PageBlock[]) => session.change(snapshotOf(read())),
      async openPage(id: string): Promise<void> {
        // Set before the loading starts, so the run sees the page as open at once and doesn't open
        // it twice.
        selectedPageId = id;
        await Promise.all([lists.load(BOARD), session.openDocument(id)]);
      },
      closePage(): Promise<unknown> {
        // Cleared before the closing has ended, so the run may open the page again while the last
        // save is still on its way.
        selectedPageId = null;
        return session.closeDocument();
      },
      resolveConflict: (choice: 'mine' | 'theirs'): Promise<unknown> => session.resolveConflict(choice),
    },
  };
}

type Page = TestPageServer['page'];

/** The list of sheets contains no revisions, only the times of the last changes. */
function sheetOf({ content, ...page }: Page) {
  // Revision and title together stand in for a time: the value changes as soon as one of them
  // does.
  return { ...page, updatedAt: `${page.revision} ${page.title}`, snapshot: snapshotOf(content) };
}

function snapshotOf(blocks: readonly PageBlock[]): WorkbookSnapshot {
  // The order of the worksheets carries all the content: blocks with "a1" and "b2" become the
  // order [a1, b2], and blocksOf() turns it back.
  const sheetOrder = textsOf(blocks);
  return { sheetOrder, sheets: {} };
}

function blocksOf(snapshot: WorkbookSnapshot | null): PageBlock[] {
  return (snapshot?.sheetOrder ?? []).flatMap(text);
}

export function textsOf(blocks: readonly PageBlock[]): string[] {
  // Gives one text for each part, not for each block. A part without text counts as an empty text,
  // and a block whose content is no list gives nothing.
  return blocks.flatMap(({ content }) =>
    Array.isArray(content) ? content.map((part) => ('text' in part ? String(part.text) : '')) : [],
  );
}
