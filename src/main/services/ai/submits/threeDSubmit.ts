/** Handles "threed:submit", which makes a 3D model from a front view and up to three further views. */

import type {
  AiSubmitResult,
  RefusedSubmit,
  ThreeDOptions,
  ThreeDRequest,
  ThreeDView,
} from '../../../../shared/channels/ai.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import {
  filledTextsOf,
  finiteNumberOf,
  type LooseRecord,
  recordOf,
  textOf,
} from '../../../../shared/records/looseValues.ts';
import { prepareServerAsset } from '../images/serverReadableAssets.ts';
import { threeDJobs } from '../jobs/watching/threeDJobs.ts';
import { failedSubmit, type JobPayload, submitJob } from './jobSubmit.ts';
import { type RequestAccount, withAccountOf } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';
import { hasValidScope, TEAM_SCOPE_REFUSAL, teamFieldsOf } from './teamRequest.ts';

interface ThreeDPayload extends JobPayload {
  sourceAssetId: string;
  /**
   * Left out, not sent as an empty object, when no further view could be prepared.
   */
  viewAssetIds?: Partial<Record<ThreeDView, string>>;
  sourceNodeId?: string;
  modelId?: string;
  dimensions: unknown;
  options: LooseRecord;
}

/**
 * The views are prepared in this order, and a key of request.viewAssets that is not listed here is
 * ignored.
 */
const VIEWS: readonly ThreeDView[] = ['left', 'back', 'right'];
const NAME = 'threed:submit';
const TRANSPORT = { name: NAME, kind: threeDJobs, route: '3d' } as const;

export function createThreeDSubmit(host: SubmitHost) {
  const { session, server, assets } = host;

  // The checks that need no asset come first, so a request with an invalid scope or without a
  // configured server is answered before an image is prepared.
  return (request: ThreeDRequest): Promise<AiSubmitResult> =>
    withAccountOf(request, session, async (account): Promise<AiSubmitResult> => {
      if (!hasValidScope(request, account.userId)) return TEAM_SCOPE_REFUSAL;
      if (!server.isConfigured()) return refused('paid_ai_server_not_configured', 'The 3D server is not configured.');
      const sourceAssetId = await prepare(request, account, request.sourceAssetId, request.sourceMime);
      // The front view is required, so the submit ends here before a further view is prepared.
      if (!sourceAssetId) return refused('missing_source_asset', '3D generation needs a source asset.');
      const viewAssetIds: Partial<Record<ThreeDView, string>> = {};
      for (const view of VIEWS) {
        const { assetId, mime } = recordOf(recordOf(request.viewAssets)[view]);
        // A further view is optional: if it has no id, or its preparation gives none, the job is
        // submitted without that view instead of being refused.
        const id = textOf(assetId) && (await prepare(request, account, textOf(assetId), textOf(mime)));
        if (id) viewAssetIds[view] = id;
      }
      // The account fields follow the two spreads, so a value of the same name from the request
      // cannot replace them.
      const payload: ThreeDPayload = {
        ...teamFieldsOf(request),
        ...filledTextsOf(request, 'jobId', 'tempTaskId', 'sourceNodeId', 'boardId', 'modelId'),
        ownerUserId: account.userId,
        expectedAccountScope: account.scope,
        sourceAssetId,
        ...(Object.keys(viewAssetIds).length > 0 && { viewAssetIds }),
        dimensions: request.dimensions ?? request.sourceDimensions ?? null,
        options: optionsOf(request.options),
      };
      const submitted = await submitJob(TRANSPORT, payload, account, host);
      if (submitted.kind !== 'failed') return submitted.answer;
      // The text of the error serves as the error code here, while the message for the user stays
      // the same.
      const error = messageOf(submitted.error) || 'threed_submit_failed';
      return failedSubmit(submitted, { error, message: '3D generation failed.' });
    });

  // Only a request with a team scope passes team data on, together with the error code to use if
  // the team lacks the asset.
  function prepare({ teamScope }: ThreeDRequest, account: RequestAccount, assetId: string, mime?: string) {
    const team = teamScope && { boardId: teamScope.boardId, missingAsset: 'team_threed_source_required' };
    return prepareServerAsset(assets, account, { assetId, mime, team, log: `[${NAME}] source asset` });
  }
}

/**
 * Either of autoSize and autoScale turns both on: { autoScale: true } gives autoSize true and
 * autoScale true. Only the value true counts, so quadMesh: 'yes' is sent as false. A missing
 * texture or model version is left out.
 */
function optionsOf({ texture, quadMesh, autoSize, autoScale, faceLimit, modelVersion }: ThreeDOptions = {}) {
  const isSized = autoSize === true || autoScale === true;
  // An explicit null is sent as a face limit of 0. A value from which finiteNumberOf gets no
  // number becomes null and is left out below, so the two cases must stay apart.
  const faces = faceLimit === null ? 0 : finiteNumberOf(faceLimit);
  return {
    ...(texture !== undefined && { texture }),
    quadMesh: quadMesh === true,
    autoSize: isSized,
    autoScale: isSized,
    ...(faces !== null && { faceLimit: faces }),
    ...filledTextsOf({ modelVersion }, 'modelVersion'),
  };
}

/**
 * Used only before submitJob is called, which is why it can state that the job was not accepted.
 */
function refused(error: string, message: string): RefusedSubmit {
  return { success: false, error, message, serverBacked: true, notAccepted: true };
}
