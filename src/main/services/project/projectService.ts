/**
 * The channels of projects, boards, tabs, home figures and the trash, and those that are registered for other services.
 */

import type { ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { failureCodeOf } from '../../utils/http.ts';
import {
  fenced,
  fencedAsSent,
  requiring,
  signedInUserId,
  validateExpectedAccount,
  validateExpectedSession,
} from './channels/channelFences.ts';
import { registerExtensionChannels } from './channels/extensionChannels.ts';
import { projectCoordinator as coordinator } from './projectCoordinator.ts';
import { refused } from './projectRefusals.ts';
import { personalBoardTrashClient } from './trash/personalBoardTrashClient.ts';
import { teamBoardTrashClient } from './trash/teamBoardTrashClient.ts';

/**
 * Callers get `migrate` without the coordinator in front of it, so it must work without `this`.
 * The same holds for the coordinator methods that are passed to `fenced` below.
 */
export const { migrate } = coordinator;

export function register(channels: AppChannels): void {
  registerProjectChannels(channels);
  registerTabSessionChannels(channels);
  registerTrashChannels(channels);
  registerExtensionChannels(channels);
}

function registerProjectChannels(channels: AppChannels): void {
  // A check gets the payload and returns a refusal, or nothing if the operation may run.
  // `ofReader` and `ofHome` differ just in the error text they are built with.
  const ofReader = requiring('project_read_expected_user_required');
  const ofHome = requiring('home_dashboard_expected_user_required');
  const ofAccount = validateExpectedAccount;

  channels.handle('project:get-all', (options) => coordinator.getAllProjects(options));
  channels.handle('project:get-by-id', (id) => coordinator.getProjectById(id));
  channels.handle('project:update-stats', (id) => coordinator.recomputeStats(id));
  channels.handle(
    'project:create-catalog',
    fenced(requiring('project_catalog_expected_user_required'), coordinator.createProjectCatalogEntry),
  );
  channels.handle('project:list-deleted-board-ids', fenced(ofReader, coordinator.listDeletedBoardIds));
  channels.handle('project:list-summaries', fenced(ofReader, coordinator.readBoardListSummaries));
  channels.handle('project:get-board-detail', fencedAsSent(ofAccount, coordinator.getBoardDetail));
  channels.handle('project:create-board-canvas', fenced(ofAccount, coordinator.createBoardCanvas));
  channels.handle('project:rename-board-canvas', fenced(ofAccount, coordinator.renameBoardCanvas));
  channels.handle('project:reorder-board-canvases', fenced(ofAccount, coordinator.reorderBoardCanvases));
  channels.handle('project:trash-board-canvas', fenced(ofAccount, coordinator.trashBoardCanvas));
  channels.handle('project:list-deleted-board-canvases', fenced(ofAccount, coordinator.listDeletedBoardCanvases));
  channels.handle('project:restore-board-canvas', fenced(ofAccount, coordinator.restoreBoardCanvas));
  channels.handle('project:read-board-canvas-thumbnails', fenced(ofAccount, coordinator.readBoardCanvasThumbnails));
  channels.handle('project:copy-board-canvas', fenced(ofAccount, coordinator.copyBoardCanvas));
  // The check depends on the input here, so the fenced function is built for each call. `{ team:
  // true }` takes the team path with the account check; a missing input or `{ team: 'true' }`
  // takes the other, with the session check.
  channels.handle('project:duplicate', (input) => {
    if (input?.team === true) return fenced(ofAccount, coordinator.duplicateTeamProject)(input);
    return fenced(validateExpectedSession, coordinator.duplicateProject)(input);
  });
  channels.handle('project:delete', fencedAsSent(ofAccount, coordinator.deleteProject));
  channels.handle('project:delete-board', fencedAsSent(ofAccount, coordinator.deleteBoard));
  channels.handle('project:update-board-metadata', fenced(ofAccount, coordinator.updateBoardMetadata));
  channels.handle('project:update-project-metadata', fenced(ofAccount, coordinator.updateProjectMetadata));
  // A payload without a user id is refused here with its own text, before
  // `validateExpectedAccount` is asked. With an id, that check decides.
  channels.handle(
    'project:migrate-from-localstorage',
    fenced(
      (payload) =>
        payload.expectedUserId
          ? validateExpectedAccount(payload)
          : refused('account-mismatch', 'missing project migration user id'),
      coordinator.migrateFromLocalStorage,
    ),
  );
  channels.handle('board:create', fenced(validateExpectedSession, coordinator.createBoard));
  channels.handle('home:review-open-counts', fenced(ofHome, coordinator.readHomeBoardReviewOpenCounts));
  channels.handle('home:upcoming-planning', fenced(ofHome, coordinator.readHomeBoardUpcomingPlanning));
}

/** Always uses the signed-in user, whatever user the page names. */
function registerTabSessionChannels(channels: AppChannels): void {
  // `signedInUserId()` is called inside the callback, so it is read for each request. Reading it
  // at registration would tie the channel to whoever was signed in at that moment.
  channels.handle(
    'project-session:get',
    fenced(validateExpectedAccount, () => coordinator.getTabSession(signedInUserId())),
  );
  // The user id is passed beside the payload, so the coordinator doesn't have to take it from what
  // the page sent.
  channels.handle(
    'project-session:upsert',
    fenced(validateExpectedAccount, (payload) => coordinator.upsertTabSession(payload, signedInUserId())),
  );
  // These two channels block the page, so they call the coordinator's local methods and return the
  // answer directly.
  channels.handleSync('project-session:get-local-sync', (input) =>
    answerAtOnce(input, () => coordinator.getLocalTabSession(signedInUserId())),
  );
  channels.handleSync('project-session:upsert-local-sync', (input) =>
    answerAtOnce(input, (payload) => coordinator.upsertLocalTabSession(payload, signedInUserId())),
  );
}

/** The page is blocked until it gets an answer, so errors are returned as answers too. */
function answerAtOnce<Answer>(input: unknown, answer: (payload: LooseRecord) => Answer): Answer | ProjectRefusal {
  const payload = recordOf(input);
  try {
    // A refusal from the check ends the call here, and `answer` doesn't run. Both are inside the
    // `try`, so an error in the check becomes an answer too. `answer` must not return a promise: a
    // later rejection would get past this `catch`.
    return validateExpectedAccount(payload) ?? answer(payload);
  } catch (error) {
    return { success: false, error: errorTextForPage(error, 'project_session_failed') };
  }
}

function registerTrashChannels(channels: AppChannels): void {
  // The two trash areas report a failure in different shapes. For the code 'x', the personal one
  // answers with 'x' in both `code` and `error`, the team one in `error` alone, so code that
  // handles both has to read `error`.
  const personal = trashChannel('personal_board_trash', (code) => ({ success: false, code, error: code }));
  channels.handle('personal-board-trash:list', personal(personalBoardTrashClient.list));
  channels.handle('personal-board-trash:context', personal(personalBoardTrashClient.context));
  channels.handle('personal-board-trash:trash', personal(personalBoardTrashClient.trash));
  channels.handle('personal-board-trash:restore', personal(personalBoardTrashClient.restore));
  channels.handle('personal-board-trash:empty', personal(personalBoardTrashClient.empty));

  const team = trashChannel('team_board_trash', (error) => ({ success: false, error }));
  channels.handle('team-board-trash:list', team(teamBoardTrashClient.list));
  channels.handle('team-board-trash:context', team(teamBoardTrashClient.context));
  channels.handle('team-board-trash:trash', team(teamBoardTrashClient.trash));
  channels.handle('team-board-trash:restore', team(teamBoardTrashClient.restore));
  channels.handle('team-board-trash:empty', team(teamBoardTrashClient.empty));
}

/** Converts errors of the clients to answers with a code. */
function trashChannel(area: string, failure: (code: string) => ProjectRefusal) {
  // `area` is the start of both codes: 'team_board_trash' gives
  // 'team_board_trash_expected_user_required' for the check and 'team_board_trash_request_failed'
  // as the second argument of `failureCodeOf`. The `catch` sees rejected promises, so an operation
  // has to return a promise and not throw before it.
  return <Answer>(operation: (input: LooseRecord) => Promise<Answer>) =>
    fenced(requiring(`${area}_expected_user_required`), (input) =>
      operation(input).catch((error) => failure(failureCodeOf(error, `${area}_request_failed`))),
    );
}
