/**
 * Handles "video:submit", which makes a video from a start frame and an optional end frame, or from reference images.
 */
import { normalizeTeamVideoOptions } from '../../../../shared/ai/teamVideoOptions.ts';
import type { RefusedSubmit, VideoAnswer, VideoRequest } from '../../../../shared/channels/ai.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { filledTextsOf, type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import { isUuid, sha256Hex } from '../../../../shared/records/shapes.ts';
import { prepareServerAsset } from '../images/serverReadableAssets.ts';
import { videoJobs } from '../jobs/watching/videoJobs.ts';
import { factsOf, failedSubmit, type JobPayload, submitJob } from './jobSubmit.ts';
import { type RequestAccount, withAccountOf } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';
import { hasValidScope, isTeamRequest, TEAM_SCOPE_REFUSAL, teamFieldsOf } from './teamRequest.ts';
import { adoptTeamVideo } from './teamVideos.ts';

export interface VideoPayload extends JobPayload {
  sourceAssetId: string;
  endAssetId?: string;
  referenceAssetIds: string[];
  referenceVideoAssetId?: string;
  sourceNodeId?: string;
  modelId?: string;
  options: LooseRecord;
  directorBoard?: LooseRecord | undefined;
  promptSummary?: string | undefined;
}

/**
 * The fields that prepareFrames determines and that replace those of the first payload.
 */
type Frames = Pick<VideoPayload, 'sourceAssetId' | 'endAssetId' | 'referenceAssetIds' | 'referenceVideoAssetId'>;

const NAME = 'video:submit';
const TRANSPORT = { name: NAME, kind: videoJobs, route: 'video' } as const;
const FAILURE = { error: 'video_submit_failed', message: 'Video generation failed.' };

export function createVideoSubmit(host: SubmitHost) {
  const { session, server, assets } = host;

  return (request: VideoRequest): Promise<VideoAnswer> =>
    withAccountOf(request, session, async (account): Promise<VideoAnswer> => {
      const isTeam = isTeamRequest(request);
      // The scope is checked for personal requests too, since a request may name a team board
      // without giving its team.
      if (!hasValidScope(request, account.userId)) return TEAM_SCOPE_REFUSAL;
      if (!server.isConfigured()) {
        return refused('paid_ai_server_required', 'Video generation requires the configured Kestrow paid AI server.');
      }
      // Checks the form of the ids before the server is asked about the job and before an image is
      // prepared.
      if (isTeam && !isForTeam(request)) return refused('team_video_input_invalid');
      let payload: VideoPayload;
      // Everything in this block happens before the submit, so an error here can be answered as a
      // refusal: no job has been sent yet.
      try {
        // Teams get normalized options, in which missing settings are filled in. Personal options
        // are passed on as they are.
        const options = isTeam ? normalizeTeamVideoOptions(request.modelId, request.options) : request.options;
        // This payload still has the ids from the request, and it is the one that is compared with
        // a job on the server.
        const asked = { ...payloadOf(request, account), options: { ...options } };
        // Asked before the frames are prepared, because a job that the server already has needs
        // neither the images nor a second submit.
        const adopted = isTeam ? await adoptTeamVideo(asked, account, host) : null;
        if (adopted) return adopted;
        // The prepared frames come last, so they replace the ids from the request.
        payload = { ...asked, ...(await prepareFrames(request, account)) };
      } catch (error) {
        // Comes before the refusal, so if this check throws, its error leaves the handler and the
        // old account gets no answer about its video.
        account.assertCurrent();
        console.warn(`[${NAME}] nothing was submitted:`, factsOf(error));
        const message = messageOf(error) || FAILURE.message;
        // An error without a code uses its message as the code, so error and message are then the
        // same text.
        return refused(codeOf(error) ?? message, message);
      }
      // Outside the try block, because a failure from here on must not be reported as a job that
      // was certainly not accepted. failedSubmit builds that answer from the result.
      const submitted = await submitJob(TRANSPORT, payload, account, host);
      if (submitted.kind !== 'failed') return submitted.answer;
      return failedSubmit(submitted, { ...FAILURE, error: messageOf(submitted.error) || FAILURE.error });
    });

  /** On a team board, the images must already belong to the team. */
  async function prepareFrames(request: VideoRequest, account: RequestAccount): Promise<Frames> {
    const { teamScope, sourceAssetId, endAssetId, referenceAssetIds = [], referenceVideoAssetId } = request;
    const prepare = async (assetId: string, mime?: string) => {
      const team = teamScope && { boardId: teamScope.boardId, missingAsset: 'team_video_input_invalid' };
      // If the preparation gives no id, the id from the request is kept and the server decides
      // about it. The submit of 3D models refuses a missing front view instead.
      return (await prepareServerAsset(assets, account, { assetId, mime, team, log: `[${NAME}] frame` })) ?? assetId;
    };
    const source = await prepare(sourceAssetId);
    const end = textOf(endAssetId) && (await prepare(textOf(endAssetId)));
    const references: string[] = [];
    // One after another, which keeps the order in which the user gave the references.
    for (const id of referenceAssetIds) references.push(await prepare(id));
    // The frames and reference images are prepared without a type; only this asset is known to be
    // a video.
    const video = textOf(referenceVideoAssetId) && (await prepare(textOf(referenceVideoAssetId), 'video/mp4'));
    return {
      sourceAssetId: source,
      ...(end && { endAssetId: end }),
      referenceAssetIds: references,
      ...(video && { referenceVideoAssetId: video }),
    };
  }
}

/**
 * Builds the payload without preparing assets. The empty references and options are only there to
 * complete the type: the caller sets the options at once and the references after the frames are
 * prepared.
 */
function payloadOf(request: VideoRequest, account: RequestAccount): VideoPayload {
  return {
    ...teamFieldsOf(request),
    ...filledTextsOf(request, 'jobId', 'tempTaskId', 'endAssetId', 'sourceNodeId', 'boardId', 'modelId'),
    sourceAssetId: request.sourceAssetId,
    referenceAssetIds: [],
    options: {},
    directorBoard: request.directorBoard,
    promptSummary: textOf(request.promptSummary) || undefined,
    ownerUserId: account.userId,
    expectedAccountScope: account.scope,
  };
}

/** Teams can't use references. Without them, the video would be another one than the user wanted. */
function isForTeam({ jobId, sourceAssetId, endAssetId, ...references }: VideoRequest): boolean {
  if (references.referenceAssetIds?.length || references.referenceVideoAssetId) return false;
  // Null and undefined mean no end frame. An empty string is kept in the list and fails the check,
  // so a lost picture does not silently turn into a video without an end frame.
  const frames = [sourceAssetId, ...(endAssetId === null || endAssetId === undefined ? [] : [endAssetId])];
  // Lower case is used only for this check; the payload keeps the job id as it was given.
  return isUuid(textOf(jobId).toLowerCase()) && frames.every((id) => sha256Hex.safeParse(id).success);
}

/**
 * The same text is given as error and as code. The message is left out if there is none, as for
 * input that is invalid for a team.
 */
function refused(error: string, message?: string): RefusedSubmit {
  return { success: false, error, code: error, ...(message && { message }), serverBacked: true, notAccepted: true };
}
