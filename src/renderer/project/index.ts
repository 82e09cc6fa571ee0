/**
 * The account's projects in this window. Screens read `projects`, change them through `projectActions`, and open a board
 * with `openBoards`; a board that is open saves itself.
 */
import { createKeyedQueue } from '../../shared/async/keyedQueue.ts';
import { primaryBoardCanvasId } from '../../shared/board/rows/boardCanvasIds.ts';
import { memberOf } from '../../shared/records/memberOf.ts';
import { invokeMain } from '../bridge/index.ts';
import { boardSessionFreeze, boardSessions } from '../platform/closing/index.ts';
import { markStartup } from '../platform/session/startupReport.ts';
import { createBoardSharing } from './access/boardSharing.ts';
import { createInvitations } from './access/invitations.ts';
import { createSoloBoards } from './access/soloBoards.ts';
import type { ActionParts } from './actions/actionParts.ts';
import { createCanvases } from './actions/canvases.ts';
import { createFolders } from './actions/folders.ts';
import { createLocalCopies } from './actions/localCopies.ts';
import { createProjectLifecycle } from './actions/projectLifecycle.ts';
import { createRowChanges } from './actions/rowChanges.ts';
import { createClosedBoards } from './live/closedBoards.ts';
import { createLiveBoardOpening } from './photos/openLiveBoard.ts';
import { createPhotoUploads } from './photos/photoUploads.ts';
import { boardRows } from './saving/boardRows.ts';
import { localBodies } from './saving/localBodies.ts';
import { pageDataClient } from './saving/pageDataClient.ts';
import { createProjectMirror } from './saving/projectMirror.ts';
import {
  dismissBoardNotice,
  dismissConflictNotice,
  showConflictNotice,
  showUnfinishedDocumentsNotice,
  showUnsentEditsNotice,
} from './savingNotices.ts';
import { createOpenBoards } from './session/openBoards.ts';
import { canvasLists } from './state/canvasLists.ts';
import { createProjectStore } from './state/projectStore.ts';
import { projectsStorage } from './state/projectsPayload.ts';
import { findBoard } from './state/projectsState.ts';
import { tabSessions } from './state/tabSession.ts';
import { createOwnedProjectSync } from './sync/projectSync.ts';
import { createTeamMembership } from './teams/teamMembership.ts';
import { createTeamProjects } from './teams/teamProjects.ts';
import { withTeamProjects } from './teams/withTeamProjects.ts';

const serverQueue = createKeyedQueue();
const runInServerQueue = <Result>(task: () => Promise<Result>) => serverQueue.run('server', task);
/** Increases when a change of the projects starts and when it ends, so that older lists can be recognized. */
let changeCount = 0;

export const projectMirror = createProjectMirror({
  unsynced: (userId) => openBoards.unsynced(userId),
  saveUnsynced: (copy) => openBoards.saveUnsynced(copy),
  enqueue: runInServerQueue,
});

export const projects = createProjectStore({ tabSessions, storage: projectsStorage, mirror: projectMirror });

export const openBoards = createOpenBoards({
  projects,
  rows: boardRows,
  localBodies,
  client: pageDataClient,
  registry: boardSessions,
  freeze: boardSessionFreeze,
  readListAgain: () => void projectSync.syncSupabaseProjects(),
  onUnsynced: () => projectMirror.schedule(),
  onUnfinishedDocuments: (board, count) => void showUnfinishedDocumentsNotice(board, count),
  onConflict: (conflict) => void showConflictNotice(conflict),
  onSaved: (canvasId) => dismissConflictNotice(canvasId),
});

export const projectSync = createOwnedProjectSync({
  projects,
  tabSessions,
  rows: boardRows,
  localBodies,
  runWithSupabaseMirrorWriteQueue: runInServerQueue,
  changeCount: () => changeCount,
  onListed: () => {
    void openBoards.followSharing();
    boardSharing.resume();
    soloBoards.migrateOpenBoards();
    for (const session of openBoards.all()) void session.followRow();
  },
  markStartup,
});
export const { syncSupabaseProjects } = projectSync;

const parts: ActionParts = {
  projects,
  openBoards,
  rows: boardRows,
  localBodies,
  invoke: invokeMain,
  sync: syncSupabaseProjects,
  async changing(change) {
    changeCount += 1;
    try {
      return await change();
    } finally {
      changeCount += 1;
    }
  },
};
export const boardSharing = createBoardSharing(parts);
const soloBoards = createSoloBoards(parts);
openBoards.opened.subscribe(soloBoards.migrateOpenBoards);
export const teams = createTeamMembership({ onChanged: () => void syncSupabaseProjects() });
export const invitations = createInvitations({ teams });

const openLiveBoard = createLiveBoardOpening({ projects, openBoards });
export const photoUploads = createPhotoUploads({
  openLiveBoard,
  async findFirstCanvas(boardId) {
    await openBoards.readCanvases(boardId);
    return memberOf(canvasLists.getState(), boardId)?.[0]?.id ?? primaryBoardCanvasId(boardId);
  },
});
export const closedBoards = createClosedBoards({
  openLiveBoard,
  listUnsynced: openBoards.unsynced,
  sessionOf: openBoards.get,
  onBlocked(place) {
    const project = findBoard(projects.store.getState().projects, place.boardId);
    // Without access to the project, the home screen lists the edits.
    if (project) void showUnsentEditsNotice(place, project.board.name);
  },
  onSent: ({ canvasId }) => dismissBoardNotice(canvasId),
});

const basics = { ...createFolders(parts), ...createLocalCopies(parts) };
const ownActions = { ...basics, ...createRowChanges(parts), ...createProjectLifecycle(parts, basics) };

export const projectActions = {
  ...ownActions,
  ...withTeamProjects(projects, ownActions, createTeamProjects(parts, basics)),
  ...createCanvases(parts),
};
