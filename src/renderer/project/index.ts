/**
 * The account's projects in this window. Screens read `projects`, change them through `projectActions`, and open a board
 * with `openBoards`; a board that is open saves itself.
 */
import { createKeyedQueue } from '../../shared/async/keyedQueue.ts';
import { boardSessionFreeze, boardSessions } from '../app/closing/index.ts';
import { boardRows } from './saving/boardRows.ts';
import { keptBodies } from './saving/keptBodies.ts';
import { pageDataClient } from './saving/pageDataClient.ts';
import { createProjectMirror } from './saving/projectMirror.ts';
import { createOpenBoards } from './session/openBoards.ts';
import { createProjectStore } from './state/projectStore.ts';
import { projectsStorage } from './state/projectsPayload.ts';
import { tabSessions } from './state/tabSession.ts';

const serverTurn = createKeyedQueue();

export const projectMirror = createProjectMirror({
  owed: (userId) => openBoards.owed(userId),
  saveOwed: (mark) => openBoards.saveOwed(mark),
  inTurn: (task) => serverTurn.run('server', task),
});

export const projects = createProjectStore({ tabSessions, storage: projectsStorage, mirror: projectMirror });

export const openBoards = createOpenBoards({
  projects,
  rows: boardRows,
  kept: keptBodies,
  client: pageDataClient,
  registry: boardSessions,
  freeze: boardSessionFreeze,
});
