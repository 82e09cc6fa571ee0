/**
 * Copies board rows and single canvases. The server makes the copies. This module first prepares what the server can't.
 * After certain refusals, it removes their cause and repeats the same request once.
 */

import { randomUUID } from 'node:crypto';
import { isUnsharedCollaborationBodyMode } from '../../../../shared/board/access/boardSharingMode.ts';
import type { BoardCopyResult, CopyRefusal, ProjectCopyResult } from '../../../../shared/channels/project.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { failureCodeOf } from '../../../utils/http.ts';
import type { RandomBytes } from '../canvases/canvasAnswers.ts';
import type { ProjectUserWriteContext } from '../projectAccount.ts';
import { type ProjectExtensions, projectExtensions, type TeamCopyRequest } from '../projectExtensions.ts';
import { type ProjectParts, projectParts } from '../projectParts.ts';
import {
  type CanvasCopy,
  canvasCopyAnswer,
  idOf,
  projectCopyAnswer,
  projectIdOf,
  readCanvasCopy,
  refusedCopy,
  titleOf,
} from './copyRequests.ts';
import { type AssetTwins, createProjectCopyAssetTwins, type ProjectCopyAssetTwins } from './projectCopyAssetTwins.ts';

/**
 * Each part can be replaced, as the tests do. If randomBytes is missing, the id functions use
 * their own default.
 */
export interface ProjectCopyParts extends Pick<ProjectParts, 'account' | 'runRemoteProjectWrite'> {
  extensions?: ProjectExtensions;
  assetTwins?: ProjectCopyAssetTwins;
  randomBytes?: RandomBytes;
}

/** The source of the copy, and the account that requested it. */
interface Source {
  /**
   * Captured once per copy, so that preparation, requests and repetitions all run for the same
   * account, even if the user switches meanwhile.
   */
  context: ProjectUserWriteContext;
  boardId: ProjectId;
  /**
   * Null when the whole board row is copied.
   */
  canvasId: BoardId | null;
  /** The id that the copy will have. */
  copyKey: string;
  /** True if the canvas is copied to another board row. */
  toOtherBoard: boolean;
  /**
   * Taken from the input unchecked; it only decides whether the newest edits are saved first.
   */
  sharingMode: unknown;
}

/**
 * The two cases are told apart by the key "error". A receipt only means that the server reported
 * success; whether it belongs to this request is checked later, when the answer is built.
 */
type Outcome = { receipt: LooseRecord } | CopyRefusal;

const MAX_TITLE_LENGTH = 200;
const MAX_TEAM_TITLE_LENGTH = 120;
/**
 * Frozen, because the same object is returned to every caller with invalid input.
 */
const PROJECT_INPUT_INVALID = Object.freeze(refusedCopy('project_copy_input_invalid'));
const CANVAS_INPUT_INVALID = Object.freeze(refusedCopy('board_canvas_input_invalid'));

/**
 * Each public method validates its input, sends the copy request and turns the receipt into an
 * answer. Personal copies go through requestCopy, which prepares the source and repeats refused
 * requests. Team copies go through requestTeamCopy, which only sends slide changes first and asks
 * once. Expected failures are returned as refusals, not thrown.
 */
export function createProjectCopyService({
  account,
  runRemoteProjectWrite,
  extensions = projectExtensions,
  assetTwins = createProjectCopyAssetTwins(),
  randomBytes,
}: ProjectCopyParts = projectParts) {
  /**
   * Save the newest edits of a private board first, because they determine which office files are copied. Throws if the
   * server lacks changes of the slides: the copy would lack them too, or would show the slides of the source.
   */
  async function prepare(source: Source): Promise<void> {
    // Deliberately outside continueOnError: an error here must stop the copy, and requestCopy
    // turns it into a refusal.
    await extensions.sendDocumentChanges?.({ boardId: source.boardId, userId: source.context.userId });
    if (isUnsharedCollaborationBodyMode(source.sharingMode)) await settleSoloSource(source);
    const { boardId, copyKey, canvasId } = source;
    // Must come after the private board has been settled, or files added by the newest edits would
    // be missed. An error is only logged.
    await continueOnError('office files were not prepared:', async () =>
      extensions.prepareOfficeFileCopies?.({ boardId, copyKey, ...(canvasId && { canvasId }) }),
    );
  }

  async function settleSoloSource({ context, boardId }: Source): Promise<void> {
    await continueOnError('source documents were not settled:', async () => {
      const answer = recordOf(await extensions.requestBoardSoloSettle?.({ expectedUserId: context.userId, boardId }));
      // Any outcome except "settled" is turned into an error so that continueOnError logs it. The
      // copy goes on with what the server already has.
      if (answer.outcome !== 'settled') throw new Error(String(answer.error ?? answer.outcome ?? 'no answer'));
    });
  }

  // Prepares the source, asks, and handles a refusal because of other users' images. Each round
  // may be repeated once for pending references, so the longest course has four requests: pending,
  // foreign images, pending again, then the final answer. All of them carry the same arguments,
  // and so the same new id.
  async function requestCopy(procedure: string, args: LooseRecord, wanted: Omit<Source, 'context'>): Promise<Outcome> {
    // Checked before the preparation, so nothing is uploaded for a copy that cannot be requested.
    const context = account.getUserWriteContext();
    if (!context) return refusedCopy('project_copy_offline');
    const source = { ...wanted, context };
    const ask = () => requestWithRetry(procedure, args, source);
    try {
      await prepare(source);
      const outcome = await ask();
      if (!('error' in outcome) || outcome.error !== 'project_copy_foreign_assets') return outcome;
      const pictures = await copyForeignPictures(source);
      // Asks again only if no image failed. Otherwise the first refusal is returned, since the
      // server would find the same foreign images again. Lost images do not count as failed; they
      // are added to the receipt.
      return pictures?.failed === 0 ? withLostPictures(await ask(), pictures.lost) : outcome;
    } catch (error) {
      // Mainly reached when the preparation throws, because ask turns its own errors into
      // refusals.
      return refusedCopy(failureCodeOf(error, messageOf(error)));
    }
  }

  /**
   * Sends the request. If the server refuses it because the asset references of the source are not registered yet, this
   * registers them and repeats it.
   */
  async function requestWithRetry(procedure: string, args: LooseRecord, source: Source): Promise<Outcome> {
    const outcome = await ask(procedure, args, source);
    if (!('error' in outcome) || outcome.error !== 'project_copy_sync_pending') return outcome;
    // Even if this fails, the request is repeated, and the server's second answer is final.
    await continueOnError('reference replay failed:', async () =>
      extensions.assetReferences?.replayPendingBoardReferenceSyncs({ reason: 'project-copy' }),
    );
    // The user may have edited a private board since the first preparation, so its newest state is
    // saved again. If this throws, requestCopy reports the error.
    if (isUnsharedCollaborationBodyMode(source.sharingMode)) await prepare(source);
    return ask(procedure, args, source);
  }

  // Sends one request and never throws. An error that the server returns keeps its message and
  // code, such as "denied" with "42501"; a thrown one is reduced to a single text.
  async function ask(procedure: string, args: LooseRecord, { context }: Source): Promise<Outcome> {
    try {
      const write = async () => context.client.rpc(procedure, args);
      const { data, error } = await runRemoteProjectWrite({ ...context, write });
      const code = codeOf(error);
      return error ? { ...refusedCopy(messageOf(error)), ...(code && { code }) } : readOutcome(data);
    } catch (error) {
      return refusedCopy(failureCodeOf(error, messageOf(error)));
    }
  }

  /** Makes the account the owner of every image that the copy needs. Returns null if the images could not be copied. */
  async function copyForeignPictures({ context, boardId, canvasId, toOtherBoard }: Source): Promise<AssetTwins | null> {
    const { expectedAccountScope } = context;
    const request = { sourceBoardId: boardId, canvasId, boardRefs: toOtherBoard, expectedAccountScope };
    // Stays null if the step throws. If only some images fail, the counts are returned, and
    // requestCopy sees from them that it must not ask again.
    let copied: AssetTwins | null = null;
    await continueOnError('pictures of other people were not copied:', async () => {
      copied = await assetTwins.prepare(request);
      const { failed, failure } = copied;
      if (failed) console.warn('[project:copy] pictures of other people were not all copied:', failure ?? failed);
    });
    return copied;
  }

  // Copies through the team folders extension, not through a database procedure. There is no
  // repetition and no preparation of office files or images here.
  async function requestTeamCopy(
    operation: 'copyProject' | 'copyBoard',
    body: LooseRecord & { sourceBoardId: ProjectId },
  ): Promise<Outcome> {
    const expectedAccountScope = account.captureAccountScope();
    const request: TeamCopyRequest = { ...body, expectedAccountScope };
    try {
      if (!extensions.teamFolders) return refusedCopy('team_organization_unavailable');
      const userId = expectedAccountScope.userId ?? '';
      await extensions.sendDocumentChanges?.({ boardId: body.sourceBoardId, userId });
      const answer = recordOf(await extensions.teamFolders[operation](request));
      // Checks only the outer answer for success. The receipt that describes the copy is nested
      // inside it and is read separately below.
      const outcome = readOutcome(answer);
      if ('error' in outcome) return outcome;
      const receipt = recordOf(answer.receipt);
      // An answer that reports success without a receipt says nothing about the copy, so it is
      // refused.
      return Object.keys(receipt).length ? { receipt } : refusedCopy('project_copy_response_invalid');
    } catch (error) {
      // Without a known code, the fallback is empty, and refusedCopy replaces it with its general
      // error. The message itself is not passed on, unlike in ask.
      return refusedCopy(failureCodeOf(error, ''));
    }
  }

  // The copy already exists at this point, so an error here must not make it look failed.
  async function forgetSlideLists(boardId: ProjectId): Promise<void> {
    await continueOnError('slides may be listed later:', async () => extensions.forgetSlideLists?.(boardId));
  }

  async function answerCanvasCopy(outcome: Outcome, copy: CanvasCopy): Promise<BoardCopyResult> {
    if ('error' in outcome) return outcome;
    // Done before the receipt is checked: the server has reported success, so the target's slides
    // may have changed even if the receipt turns out to be unusable.
    await forgetSlideLists(copy.targetBoardId);
    // A copy within the same project is returned without asking for unsynced files.
    const isWithinProject = copy.targetBoardId === copy.sourceBoardId;
    const answer = canvasCopyAnswer(outcome.receipt, copy);
    return isWithinProject ? answer : withFileState(copy.sourceBoardId, answer);
  }

  // Marks a successful answer if the source has office edits that the server lacks, because the
  // copy lacks them too. The field is left out instead of being set to false, and a refused answer
  // is returned unchanged.
  async function withFileState<Answer extends { success: boolean }>(
    boardId: ProjectId,
    answer: Answer,
  ): Promise<Answer> {
    const userId = account.captureAccountScope().userId ?? '';
    const lacksFileEdits = answer.success && (await extensions.hasUnsyncedFiles?.({ boardId, userId }));
    return lacksFileEdits ? { ...answer, lacksFileEdits } : answer;
  }

  return Object.freeze({
    async duplicateProject(input: LooseRecord): Promise<ProjectCopyResult> {
      const sourceBoardId = idOf(input.sourceBoardId);
      const title = titleOf(input.title, MAX_TITLE_LENGTH);
      const newBoardId = projectIdOf(input.newBoardId, randomBytes);
      // Naming the source as the new board is refused here, since a board cannot be its own copy.
      if (!sourceBoardId || !title || !newBoardId || newBoardId === sourceBoardId) return PROJECT_INPUT_INVALID;
      const outcome = await requestCopy(
        'rpc_project_duplicate',
        { p_source_board_id: sourceBoardId, p_new_board_id: newBoardId, p_title: title },
        {
          boardId: sourceBoardId,
          canvasId: null,
          copyKey: newBoardId,
          toOtherBoard: false,
          sharingMode: input.sourceSharingMode,
        },
      );
      if ('error' in outcome) return outcome;
      // The list of all slides of the account would lack those of the copy.
      await forgetSlideLists(newBoardId);
      // The receipt is checked against the id that was requested, so an answer about another board
      // becomes a refusal.
      return withFileState(sourceBoardId, projectCopyAnswer(outcome.receipt, newBoardId, title));
    },

    async copyBoardCanvas(input: LooseRecord): Promise<BoardCopyResult> {
      const copy = readCanvasCopy(input, randomBytes);
      if (!copy) return CANVAS_INPUT_INVALID;
      const { sourceBoardId, canvasId, targetBoardId, newCanvasId } = copy;
      // The new canvas id is both the argument for the server and the key of the prepared office
      // files, which lets the two be matched.
      const outcome = await requestCopy(
        'rpc_board_canvas_copy',
        {
          p_source_board_id: sourceBoardId,
          p_source_canvas_id: canvasId,
          p_target_board_id: targetBoardId,
          p_new_canvas_id: newCanvasId,
          p_name: copy.name,
          p_copy_suffix: copy.copySuffix,
        },
        {
          boardId: sourceBoardId,
          canvasId,
          copyKey: newCanvasId,
          toOtherBoard: targetBoardId !== sourceBoardId,
          sharingMode: input.sourceSharingMode,
        },
      );
      return answerCanvasCopy(outcome, copy);
    },

    async duplicateTeamProject(input: LooseRecord): Promise<ProjectCopyResult> {
      const sourceBoardId = idOf(input.sourceBoardId);
      const title = titleOf(input.title, MAX_TEAM_TITLE_LENGTH);
      // A caller that may repeat the request must pass its own id. Without one, each call gets a
      // new id and asks for another copy.
      const requestId = input.requestId ?? randomUUID();
      if (!sourceBoardId || !title || !isUuid(requestId)) return PROJECT_INPUT_INVALID;
      const outcome = await requestTeamCopy('copyProject', { requestId, sourceBoardId, name: title });
      if ('error' in outcome) return outcome;
      // The id of the new board follows from the request id: request "u" must produce
      // "teamboard_u". A receipt that names another board is refused.
      return withFileState(sourceBoardId, projectCopyAnswer(outcome.receipt, `teamboard_${requestId}`, title));
    },

    async copyTeamBoardCanvas(input: LooseRecord): Promise<BoardCopyResult> {
      const copy = readCanvasCopy(input, randomBytes);
      if (!copy) return CANVAS_INPUT_INVALID;
      // A missing suffix is left out of the request instead of being sent as null.
      const { copySuffix, ...request } = copy;
      const outcome = await requestTeamCopy('copyBoard', { ...request, ...(copySuffix && { copySuffix }) });
      return answerCanvasCopy(outcome, copy);
    },
  });
}

/**
 * The instance for normal use, built from the default parts.
 */
export const projectCopyService = createProjectCopyService();

/**
 * Adds the lost images to the receipt's skipped items and keeps the other kinds. With 2 lost, {
 * office: 1, image: 0 } becomes { office: 1, image: 2 }. A refusal is passed through.
 */
function withLostPictures(outcome: Outcome, lost: number): Outcome {
  if ('error' in outcome || lost === 0) return outcome;
  return { receipt: { ...outcome.receipt, skipped: { ...recordOf(outcome.receipt.skipped), image: lost } } };
}

/**
 * Only success with the exact value true counts. A refusal without an error text gets the general
 * error from refusedCopy, and its limit is kept if it is valid.
 */
function readOutcome(data: unknown): Outcome {
  if (typeof data !== 'object' || data === null) return refusedCopy('project_copy_response_invalid');
  const receipt = recordOf(data);
  return receipt.success === true ? { receipt } : refusedCopy(idOf(receipt.error) ?? '', receipt.limit);
}

/**
 * Logs errors of a preparation step and continues, because only the server decides whether the source can be copied.
 */
async function continueOnError(text: string, step: () => Promise<unknown>): Promise<void> {
  try {
    await step();
  } catch (error) {
    // Prefers the short error code to the message, if there is one.
    console.warn(`[project:copy] ${text}`, codeOf(error) ?? messageOf(error));
  }
}
