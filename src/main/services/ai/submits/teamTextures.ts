/** Checks for textures on team boards, in addition to those for every team request. */
import { isDeepStrictEqual } from 'node:util';
import type { TextureAnswer, TextureRequest } from '../../../../shared/channels/ai.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { textureJobs } from '../jobs/watching/textureJobs.ts';
import { isMissingJob } from './jobSubmit.ts';
import type { RequestAccount } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';
import { isTeamRequest, teamFieldsOf } from './teamRequest.ts';

/**
 * Checks that the request names a draft. Images that are cropped from the source are saved for this draft in the team's
 * storage.
 */
export function hasValidDraft(request: TextureRequest, feature: string): boolean {
  if (!isTeamRequest(request)) return true;
  const { draftId, boardId, ...marker } = recordOf(request.draftReferenceMarker);
  return Boolean(textOf(draftId)) && boardId === request.boardId && marker.feature === feature;
}

interface Adoption {
  /** Used in log lines. */
  name: string;
  feature: string;
  account: RequestAccount;
  host: Pick<SubmitHost, 'server' | 'watchServerJob'>;
}

/** Watches the job that the server already has for this request. Returns null if there is none. */
export async function adoptTeamTexture(
  request: TextureRequest,
  { name, feature, account, host }: Adoption,
): Promise<TextureAnswer | null> {
  if (!isTeamRequest(request)) return null;
  let found: LooseRecord;
  try {
    const expectedAccountScope = account.scope;
    found = recordOf(await host.server.getTeamTextToImageJobStatus(request.jobId, { expectedAccountScope }));
    account.assertCurrent();
  } catch (error) {
    account.assertCurrent();
    if (isMissingJob(error)) return null;
    return { success: false, error: codeOf(error) ?? 'team_ai_job_read_failed', serverBacked: true };
  }
  if (!isSameRequest(request, found, feature)) {
    return { success: false, error: 'team_ai_operation_conflict', serverBacked: true };
  }
  const payload = { ...request, ...found, ...teamFieldsOf(request), jobType: feature };
  try {
    const owner = { ownerUserId: account.userId, expectedAccountScope: account.scope };
    host.watchServerJob(textureJobs, { ...payload, ...owner }, found);
  } catch (error) {
    // Ignore the error: the job list also finds the job.
    console.warn(`[${name}] server watcher start failed:`, {
      jobId: request.jobId,
      message: messageOf(error),
    });
  }
  const { materialAnalysis = null } = recordOf(found.texture);
  const answer = { success: true, jobId: request.jobId, status: textOf(found.status), serverBacked: true } as const;
  return { ...answer, materialAnalysis, recoveredExistingJob: true };
}

function isSameRequest(request: TextureRequest, found: LooseRecord, feature: string): boolean {
  const texture = recordOf(found.texture);
  // The server's copy also contains how the source was prepared.
  const { regionPrep: _, ...selectedCropMetadata } = recordOf(texture.selectedCropMetadata);
  const { ownerScope, organizationId, projectId } = teamFieldsOf(request);
  const pairs: [asked: unknown, found: unknown][] = [
    [ownerScope, found.ownerScope],
    [organizationId, found.organizationId],
    [projectId, found.projectId],
    [request.boardId, found.boardId],
    [request.jobId, found.jobId],
    [feature, found.feature],
    [request.sourceAssetId, found.sourceAssetId],
    [request.sourceNodeId, found.sourceNodeId],
    [request.tempTaskId, found.tempTaskId],
    [request.imageNaturalSize ?? request.sourceDimensions, texture.source],
    [request.selectedCropMetadata, selectedCropMetadata],
    [request.analysisCropMetadata, texture.analysisCropMetadata],
    [request.analysisContextMetadata, texture.analysisContextMetadata],
  ];
  return pairs.every(([asked, given]) => isDeepStrictEqual(plain(asked), plain(given)));
}

/** Removes undefined fields and prototypes, so that the value can be compared with the server's. */
function plain(value: unknown): unknown {
  return JSON.parse(JSON.stringify(value ?? null));
}
