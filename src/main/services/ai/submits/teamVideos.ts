/**
 * If a team's request is repeated, this returns the job that the server already has, provided that the request is the
 * same.
 */
import { buildTeamVideoRecipe } from '../../../../shared/ai/teamVideoRecipe.ts';
import type { VideoAnswer } from '../../../../shared/channels/ai.ts';
import { type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { videoJobs } from '../jobs/watching/videoJobs.ts';
import { isMissingJob } from './jobSubmit.ts';
import type { RequestAccount } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';
import type { VideoPayload } from './videoSubmit.ts';

/** Returns null if the server has no job with this id. Throws if the server can't be reached. */
export async function adoptTeamVideo(
  payload: VideoPayload,
  account: RequestAccount,
  { server, watchServerJob }: Pick<SubmitHost, 'server' | 'watchServerJob'>,
): Promise<VideoAnswer | null> {
  let found: LooseRecord;
  try {
    const { jobId = '', expectedAccountScope } = payload;
    found = recordOf(await server.getTeamTextToImageJobStatus(jobId, { expectedAccountScope }));
    // The account may have changed during the request. Without this check, a job read for the
    // previous account would be watched and returned for the next one.
    account.assertCurrent();
  } catch (error) {
    // Comes before the error is interpreted, so that an account change is neither taken for a
    // missing job nor hidden behind the server's error. It also throws again if the check inside
    // the try block failed.
    account.assertCurrent();
    if (isMissingJob(error)) return null;
    throw error;
  }
  // The id alone isn't enough: a job with the same id but other content is reported as a conflict
  // and isn't watched.
  if (!isSameRequest(payload, found)) {
    return { success: false, error: 'team_ai_operation_conflict', serverBacked: true };
  }
  const { sourceAssetId, endAssetId = null, sourceNodeId = null } = payload;
  // Throws if the result could not be placed on the board later.
  buildTeamVideoRecipe({ video: found.video, sourceAssetId, endAssetId, sourceNodeId }, found);
  // Runs after both checks, so a job that can't be adopted never gets a watcher. The server's
  // fields are spread last and replace those of the request.
  watchServerJob(videoJobs, { ...payload, ...found }, found);
  const { jobId, status } = found;
  return {
    success: true,
    jobId: textOf(jobId),
    status: textOf(status),
    serverBacked: true,
    recoveredExistingJob: true,
  };
}

/**
 * Identity, team fields and model are compared strictly, so a missing value on the server's side
 * doesn't match a given one.
 */
function isSameRequest(payload: VideoPayload, found: LooseRecord): boolean {
  const video = recordOf(found.video);
  const recorded = recordOf(video.options);
  // Comparing the counts as well catches options that only the server has. If the request has one
  // option and the server recorded that one and another, every requested option matches, but 2 is
  // not 1.
  const options = Object.entries(payload.options);
  // Treats undefined, null and an empty string as the same absent value: a request without an end
  // image matches a recorded null, as both become null.
  const isSame = (asked: unknown, given: unknown) => (asked || null) === (given || null);
  return (
    found.success === true &&
    found.type === 'team_video' &&
    found.ownerScope === 'organization' &&
    found.organizationId === payload.organizationId &&
    found.projectId === payload.projectId &&
    found.boardId === payload.boardId &&
    found.jobId === payload.jobId &&
    found.sourceAssetId === payload.sourceAssetId &&
    video.modelId === payload.modelId &&
    isSame(payload.endAssetId, found.endAssetId) &&
    isSame(payload.sourceNodeId, found.sourceNodeId) &&
    isSame(payload.tempTaskId, found.tempTaskId) &&
    isSame(payload.promptSummary, video.promptSummary) &&
    Object.keys(recorded).length === options.length &&
    options.every(([key, value]) => recorded[key] === value)
  );
}
