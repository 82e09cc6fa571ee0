/**
 * Handles the requests of the library window in the main window: adds items to the board, opens projects and lists
 * their names.
 */
import { isTeamProjectAccess } from '../../../shared/board/access/boardAccessMode.ts';
import type { LibraryProjectKind, ProjectCatalogRow } from '../../../shared/channels/library.ts';
import { currentExpectedUserId, sendToMain, useMainEvent } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { folderNameOf } from '../../project/folderNames.ts';
import { projects } from '../../project/index.ts';
import { type BoardKind, editedAt, kindOf, type ProjectItem, projectItemsOf } from '../../project/projectItems.ts';
import { placeCopiedItem } from './onlineItems.ts';
import { putOnShownBoard, type Refusal, shownBoard } from './shownBoard.ts';

export function useLibraryRequests(): void {
  // The request id is taken out, so that the board receives only the item's own fields.
  useMainEvent('library:add-to-canvas', async ({ boardTransferRequestId: requestId, ...item }) => {
    // This has to be sent before the wait below, which lasts until the board has taken the item.
    if (requestId) reportStart(requestId);
    report(requestId, await putOnShownBoard(item));
  });
  useMainEvent('online-library:add-to-canvas', async (item) => {
    const { boardTransferRequestId: requestId } = item;
    // Without this mark, the picture is already stored and only has to be placed. Its request id
    // can be one that `followTransfer` created in this window, which is how `placeCopiedItem`
    // finds the right board. With the mark, only the item's id is used, and the board has the
    // picture fetched first.
    if (!('_onlineLibraryCopyIntent' in item)) return report(requestId, await placeCopiedItem(item));
    reportStart(item.boardTransferRequestId);
    // The fallback applies to a missing board, not to the awaited result. A null from the board
    // means success and must not turn into 'no_open_board'.
    report(requestId, await (shownBoard()?.copyOnlineItem(item.itemId) ?? 'no_open_board'));
  });
  useMainEvent('library:open-project-request', ({ boardId }) => openPage('board', { id: boardId }));
  useMainEvent('library:project-catalog-request', async ({ requestId }) => {
    // These texts include the names of folders that the program created.
    await i18n.loadNamespaces('tools');
    const items = projectItemsOf(projects.store.getState().projects);
    // The project that was edited last comes first.
    const rows = items.sort((a, b) => editedAt(b.board) - editedAt(a.board)).map(catalogRowOf);
    sendToMain('library:project-catalog-reply', { requestId, userId: currentExpectedUserId(), rows });
  });
}

/**
 * Tells the library window that its request is being handled. From then on, it waits without a time limit, because a
 * file may take long.
 */
function reportStart(requestId: string): void {
  sendToMain('library:add-to-canvas-result', { requestId, started: true });
}

function report(requestId: string | undefined, refusal: Refusal): void {
  // Without an id, the answer could not be matched to a request.
  if (!requestId) return;
  const outcome = refusal ? { success: false, error: refusal } : { success: true };
  sendToMain('library:add-to-canvas-result', { requestId, ...outcome });
}

/**
 * Several board kinds share one kind in the library window: own and local boards are both
 * personal. The `Record` type makes the compiler demand an entry for each new board kind.
 */
const KINDS: Readonly<Record<BoardKind, LibraryProjectKind>> = {
  own: 'personal',
  local: 'personal',
  shared: 'shared',
  collab: 'team',
  team: 'team',
};

function catalogRowOf(item: ProjectItem): ProjectCatalogRow {
  const { board, folder } = item;
  const { organizationName } = folder;
  // Missing texts and roles become empty strings. The team role is also left empty if the folder
  // has no team access, even if the board itself has an `orgRole`.
  return {
    id: board.id,
    projectId: folder.id,
    kind: KINDS[kindOf(item)],
    name: board.name,
    folderName: folderNameOf(folder),
    editedAt: editedAt(board),
    organizationName: typeof organizationName === 'string' ? organizationName : '',
    shareRole: (board.shareRole ?? '') as ProjectCatalogRow['shareRole'],
    teamRole: (isTeamProjectAccess(folder) ? (board.orgRole ?? '') : '') as ProjectCatalogRow['teamRole'],
  };
}
