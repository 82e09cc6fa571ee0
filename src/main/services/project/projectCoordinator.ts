/** Connects the channels with the operations, most of which first refresh the session if necessary. */
import type { AppWindow } from '../../../desktop/contract.ts';
import { idOrNull } from '../../../shared/board/rows/boardScopeIds.ts';
import type { BoardDataClient } from '../../../shared/board/saving/boardDataClient.ts';
import type { ProjectCalls } from '../../../shared/channels/project.ts';
import type { ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord } from '../../../shared/records/looseValues.ts';
import { sendEvent } from '../../bridge/channels.ts';
import { type AuthSession, authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { ensureFreshSession } from '../../supabase/auth/sessionRefresh.ts';
import { createAccountFences } from './accountFences.ts';
import { boardCanvasService } from './canvases/boardCanvasService.ts';
import { projectCopyService } from './copies/projectCopyService.ts';
import {
  readBoardListSummaries,
  readBoardReviewOpenCounts,
  readBoardUpcomingPlanning,
} from './home/homeDashboardReadRepository.ts';
import { projectLocalCacheRepository } from './local/projectLocalCacheRepository.ts';
import { projectTabSessionRepository } from './local/projectTabSessionRepository.ts';
import { projectAccount } from './projectAccount.ts';
import { projectExtensions } from './projectExtensions.ts';
import { createProjectReadRepository } from './projectReadRepository.ts';
import { ACCOUNT_CHANGED } from './projectRefusals.ts';
import { createBoardCommands } from './writes/boardCommands.ts';
import { createBoardCreation } from './writes/boardCreation.ts';
import { createFolderCommands } from './writes/folderCommands.ts';
import { createProjectCatalogRepository } from './writes/projectCatalog.ts';
import { createProjectImport } from './writes/projectImport.ts';

const reads = createProjectReadRepository();
const boards = createBoardCommands();
const folders = createFolderCommands();
/**
 * The two removals are wrapped here and not in the object below, because `deleteBoard` and
 * `deleteProject` first check the input. A request without an id is then refused without
 * refreshing the session.
 */
const removeBoard = checked(boards.removeBoard);
const removeProject = checked(folders.removeProject);

export const { runBoardAccountOperation, runBoardSessionOperation } = createAccountFences(projectAccount);

/**
 * The wrapper decides what happens around an operation. `checked` refreshes the session and
 * refuses if the account changed meanwhile, `afterRenewal` only refreshes, and a bare function
 * starts immediately. A new operation that waits for a refresh and acts for the account of the
 * caller needs `checked`. The local tab calls must stay bare, because a wrapper would make them
 * asynchronous.
 */
export const projectCoordinator = Object.freeze({
  createProjectCatalogEntry: checked(createProjectCatalogRepository().createProjectCatalogEntry),
  createBoard: checked(createBoardCreation().createBoard),
  updateBoardMetadata: checked(boards.updateBoardMetadata),
  updateProjectMetadata: checked(folders.updateProjectMetadata),
  getAllProjects: afterRenewal(reads.readAllProjects),
  listDeletedBoardIds: checked(reads.readDeletedBoardIds),
  getProjectById: afterRenewal(reads.readProjectById),
  getBoardDetail: checked(reads.readBoardDetail),
  recomputeStats: checked(folders.recomputeProjectStats),
  migrateFromLocalStorage: checked(createProjectImport().importProjectsFromLocalStorage),
  deleteProject,
  deleteBoard,

  createBoardCanvas: checked(boardCanvasService.createBoardCanvas),
  renameBoardCanvas: checked(boardCanvasService.renameBoardCanvas),
  reorderBoardCanvases: checked(boardCanvasService.reorderBoardCanvases),
  trashBoardCanvas: checked(boardCanvasService.trashBoardCanvas),
  listDeletedBoardCanvases: checked(boardCanvasService.listDeletedBoardCanvases),
  restoreBoardCanvas: checked(boardCanvasService.restoreBoardCanvas),
  readBoardCanvasThumbnails: checked(boardCanvasService.readBoardCanvasThumbnails),

  copyBoardCanvas: checked((input: LooseRecord) =>
    input.team === true ? projectCopyService.copyTeamBoardCanvas(input) : projectCopyService.copyBoardCanvas(input),
  ),
  duplicateProject: checked(projectCopyService.duplicateProject),
  duplicateTeamProject: checked(projectCopyService.duplicateTeamProject),

  readHomeBoardReviewOpenCounts: checked(homeRead(readBoardReviewOpenCounts)),
  readHomeBoardUpcomingPlanning: checked(homeRead(readBoardUpcomingPlanning)),
  readBoardListSummaries: checked(homeRead(readBoardListSummaries)),

  getTabSession: checked(async (userId: string | null) => projectTabSessionRepository.readLocalTabSession(userId)),
  upsertTabSession: checked(async (input: LooseRecord, userId: string | null) => upsertLocalTabSession(input, userId)),
  /** These run while the page is blocked, so they do not refresh the session. */
  getLocalTabSession: projectTabSessionRepository.readLocalTabSession,
  upsertLocalTabSession,

  hasUnconfirmedBoardCollaborationChanges,
  migrate,
});

/**
 * Refreshes the session if necessary. Errors are ignored: without a valid session, the operation itself uses the local
 * copy or refuses.
 */
export async function ensureProjectAuthBoundary(): Promise<AuthSession | null> {
  // Keep the session from before the wait, because it is the one to mark if the refresh fails. If
  // nobody is signed in, there is nothing to refresh or mark.
  const held = authSessionProvider.getCurrentSession();
  if (!held) return null;
  try {
    const session = await ensureFreshSession();
    if (session) return session;
  } catch (error) {
    console.warn('[project:auth] session verification failed:', messageOf(error));
  }
  // Reached both when the refresh throws and when it returns no session. Callers get null in
  // either case and never an error from the refresh, so the operation still runs and has to handle
  // the unavailable session itself.
  authSessionProvider.markSessionUnavailable(held);
  return null;
}

/**
 * Does not compare accounts, so the operation runs for whichever account is signed in after the
 * refresh. It is used only for reading projects, and its answer type therefore has no refusal for
 * a changed account.
 */
function afterRenewal<Input extends unknown[], Answer>(operation: (...input: Input) => Promise<Answer>) {
  return async (...input: Input): Promise<Answer> => {
    await ensureProjectAuthBoundary();
    return operation(...input);
  };
}

/**
 * Refreshing the session can take seconds. If the account changes meanwhile, the operation must not run for the new
 * account.
 */
function checked<Input extends unknown[], Answer>(operation: (...input: Input) => Promise<Answer>) {
  return async (...input: Input): Promise<Answer | ProjectRefusal> => {
    // Capture the account before the first wait. Captured after the refresh, it would already be
    // the new account and the check below could not notice the change. For example, if user A
    // starts a removal and user B signs in during the refresh, the answer is `ACCOUNT_CHANGED` and
    // nothing is removed.
    const account = authSessionProvider.captureAccountScope();
    await ensureProjectAuthBoundary();
    // There is no wait between this check and the start of the operation, so the account cannot
    // change in between. Changes after the operation's own first wait are not covered here.
    return authSessionProvider.isAccountScopeCurrent(account) ? operation(...input) : ACCOUNT_CHANGED;
  };
}

function homeRead<Figures extends object>(
  read: (client: BoardDataClient, userId: string, input: LooseRecord) => Promise<Figures>,
) {
  // The input is used twice: the account fence gets it to run the operation, and the read gets it
  // as its own parameters. The client and user id come from the fence, not from the input.
  return (input: LooseRecord) =>
    runBoardAccountOperation(input, (client, userId) => read(client, userId, input), 'home_dashboard');
}

/** Accepts an object or a plain id. */
async function deleteProject(input: unknown): Promise<ProjectCalls['project:delete']['answer']> {
  // A plain id such as 'p1' becomes `{ projectId: 'p1' }`, so the lines below handle only one
  // form.
  const request: LooseRecord = isRecord(input) ? input : { projectId: input };
  const projectId = idOrNull(request.projectId ?? request.id);
  if (!projectId) return { success: false, error: 'missing projectId' };
  // Both names for the target project are accepted, and `targetProjectId` wins if both are set.
  // Without either, the removal gets null as its target.
  return removeProject(projectId, idOrNull(request.targetProjectId ?? request.moveBoardsToProjectId));
}

async function deleteBoard(input: unknown): Promise<ProjectCalls['project:delete-board']['answer']> {
  const request: LooseRecord = isRecord(input) ? input : { boardId: input };
  // Only null or undefined falls through to `id`. An empty `boardId` is refused even if `id` is
  // set. Unlike the project removal, this passes on the whole request, so its other fields also
  // reach the operation.
  if (!(request.boardId ?? request.id)) return { success: false, error: 'missing boardId' };
  return removeBoard(request);
}

/**
 * Accepts the session itself or an object that holds it under `session`. Both the checked and the
 * blocking channel call use this function, so it must stay synchronous. An invalid time throws,
 * while a missing user id is returned as a refusal.
 */
function upsertLocalTabSession(input: LooseRecord, userId: string | null) {
  return projectTabSessionRepository.writeLocalTabSession(input.session ?? input, userId);
}

/** Synchronous, because it is called while a window closes. */
function hasUnconfirmedBoardCollaborationChanges(): boolean {
  // The service is null until it is registered, and the answer is then false, the same as when
  // there are no unconfirmed edits.
  return projectExtensions.hasUnconfirmedCollaborationChanges?.() === true;
}

/** Asks the main window for projects that older versions stored there, if there are none in the database. */
async function migrate(window: AppWindow | null) {
  if (!window || window.destroyed) return { skipped: true, reason: 'no window' };
  // This count is outside the try block, so a database error rejects the call instead of being
  // reported as skipped. A single project is enough to skip the migration.
  const projects = projectLocalCacheRepository.countProjects();
  if (projects) {
    console.log(`[projectService.migrate] skipped (projects=${projects} already)`);
    return { skipped: true, projects };
  }
  try {
    sendEvent(window.page, 'project:request-migration-data');
    console.log('[projectService.migrate] request sent → waiting Renderer invoke');
    // This only means that the event was sent. The projects arrive later in a separate call from
    // the page.
    return { requested: true };
  } catch (error) {
    console.warn('[projectService.migrate] send failed:', messageOf(error));
    // A failed send is returned as skipped with its reason, so the caller does not have to catch
    // it.
    return { skipped: true, reason: messageOf(error) };
  }
}
