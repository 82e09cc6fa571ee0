/**
 * Version 2 of the upload protocol for team boards. Every upload ends as "finalized" when a saved board or page shows
 * the image, or as "abandoned" with a reason. Permanent refusals have status 200; with any other status, the client
 * retries.
 */
import { randomUUID } from 'node:crypto';
import { validateHttpRequest } from '../../../../src/shared/teamAssets/uploadV2HttpContract.ts';
import type {
  TeamAssetBeginAnswer,
  TeamAssetErrorAnswer,
  TeamAssetUploadV2Reference,
  TeamAssetUploadV2Terminal,
  TeamAssetUploadV2TransferAction,
} from '../../../../src/shared/teamAssets/uploadV2Messages.ts';
import type { Cloud, RouteFamily, RouteHandler } from '../../../contract.ts';
import { Refusal } from '../../refusal.ts';
import {
  beginUpload,
  findUpload,
  type TeamUpload,
  type Transfer,
  transferOf,
  UPLOAD_SECONDS,
  verifyUpload,
} from './uploads.ts';

/**
 * The three routes below share this path, so the version number is fixed in one place.
 */
const BASE = '/api/team/assets/upload-session/v2';

/**
 * The handlers return only a body. withProtocolErrors adds the outer response and is a hoisted
 * function declaration, so it can be used here above its definition.
 */
export const secondProtocolRoutes: RouteFamily['routes'] = {
  [`POST ${BASE}/begin`]: withProtocolErrors(async ({ user, body }, cloud) => {
    const request = validateHttpRequest.begin(body);
    const { reference, checksumSha256, sizeBytes, mimeType, fileExt } = request;
    // The SHA-256 checksum doubles as the asset id. beginUpload compares the stored row with these
    // values, so a retry that reuses an operation id for another file or board is refused with
    // 409.
    const upload = await beginUpload(cloud, user, {
      operation_id: request.operationId,
      board_id: request.boardId,
      authority_kind: request.expectedAuthorityKind,
      ref_type: reference.refType,
      ref_id: reference.refId,
      target_id: reference.refType === 'page_image' ? reference.pageId : reference.nodeId,
      asset_id: checksumSha256,
      size_bytes: sizeBytes,
      mime_type: mimeType,
      file_ext: fileExt,
    });
    // A repeated begin that finds the upload still prepared reports replayed as false, because
    // only the state is looked at.
    return stateOf(cloud, upload, { ...request, replayed: upload.state !== 'prepared' });
  }),

  [`POST ${BASE}/verify`]: withProtocolErrors(async ({ user, body }, cloud) => {
    const request = validateHttpRequest.verify(body);
    const upload = await findUpload(cloud, user, request);
    if (!upload) throw new Refusal(404, 'team_asset_upload_unavailable');
    const verified = await verifyUpload(cloud, upload);
    // The row stays prepared here, so the client can send the bytes and verify the same upload
    // again.
    if (!verified) throw new Refusal(409, 'team_asset_upload_bytes_missing');
    // The flag comes from the row as it was before verifyUpload ran: the first successful
    // verification reports false, the next one true.
    return stateOf(cloud, verified, { ...request, replayed: upload.state !== 'prepared' });
  }),

  [`POST ${BASE}/status`]: withProtocolErrors(async ({ user, body }, cloud) => {
    const request = validateHttpRequest.status(body);
    const upload = await findUpload(cloud, user, request);
    if (upload) return stateOf(cloud, upload, { ...request, replayed: true });
    const { uploadId, operationId, finalizeRequestId, assetId } = request;
    // Unlike verify, an unknown upload gets a normal final answer here, so a client that polls can
    // stop. There is no row to read, so the ids are echoed from the request.
    const terminal = abandonedFor('operation_tombstoned');
    const ids = { uploadId, operationId, finalizeRequestId, assetId };
    return { success: true, protocolVersion: 2, ...ids, state: 'abandoned', terminal, replayed: true };
  }),
};

/** Wraps a route. Permanent refusals are returned in the response format of the protocol. */
export function withProtocolErrors(
  handle: (...input: Parameters<RouteHandler>) => Promise<{ success: boolean }>,
): RouteHandler {
  return async (request, cloud) => {
    try {
      return { body: await handle(request, cloud) };
    } catch (error) {
      const { code, status = 400 } = error as Partial<Refusal>;
      // Anything without a team code, such as a database failure, is thrown on, so it can't be
      // mistaken for a permanent refusal.
      if (!code?.startsWith('team_')) throw error;
      const body: TeamAssetErrorAnswer = {
        success: false,
        protocolVersion: 2,
        error: { code, requestId: randomUUID(), stage: status === 400 ? 'contract' : 'auth' },
      };
      // Only 409 keeps its status. For example, the 404 for an unavailable upload leaves as 200
      // with success false.
      return { status: status === 409 ? status : 200, body };
    }
  };
}

/**
 * The row doesn't hold finalizeRequestId, so each caller passes on the one from its own request.
 */
async function stateOf(
  cloud: Cloud,
  upload: TeamUpload,
  { finalizeRequestId, replayed }: { finalizeRequestId: string; replayed: boolean },
): Promise<Exclude<TeamAssetBeginAnswer, TeamAssetErrorAnswer>> {
  const { id: uploadId, operation_id: operationId, asset_id: assetId, state } = upload;
  const { organization_id: organizationId, authority_kind: authorityKind } = upload;
  const ids = { success: true, protocolVersion: 2, uploadId, operationId, finalizeRequestId, assetId } as const;
  // An upload without an organization was refused at the start. Testing for it here also narrows
  // organizationId to a string for the grant below.
  if (state === 'finalized' || state === 'abandoned' || !organizationId) {
    const terminal = state === 'finalized' ? finalizedAs(upload) : abandonedFor(upload.reason_code ?? 'access_revoked');
    return { ...ids, state: terminal.outcome, terminal, replayed };
  }
  const grant = { ...ids, authorityKind, organizationId };
  if (state === 'verified') return { ...grant, state: 'verified_pending_snapshot', terminal: null, replayed };
  // Only prepared uploads get this far. The object store is asked on each call, so the action
  // turns into skip_put once the bytes are there.
  return { ...grant, state, action: actionOf(await transferOf(cloud, upload)) };
}

function actionOf(transfer: Transfer): TeamAssetUploadV2TransferAction {
  if (transfer.kind === 'skip_put') return transfer;
  const { url, headers } = transfer.put;
  return { kind: transfer.kind, target: { url, headers, expiresInSeconds: UPLOAD_SECONDS } };
}

function finalizedAs(upload: TeamUpload): TeamAssetUploadV2Terminal {
  const { ref_type: refType, ref_id: refId, asset_id: assetId, target_id } = upload;
  const target = target_id ?? '';
  const shown: TeamAssetUploadV2Reference =
    refType === 'page_image' ? { refType, refId, pageId: target } : { refType: 'board_node', refId, nodeId: target };
  return {
    outcome: 'finalized',
    reasonCode: null,
    storeId: upload.store_id,
    stateRevision: Number(upload.state_revision),
    reference: { assetId, ...shown },
  };
}

/**
 * An abandoned upload points to no saved board or page, hence the three nulls.
 */
function abandonedFor(reasonCode: NonNullable<TeamUpload['reason_code']>): TeamAssetUploadV2Terminal {
  return { outcome: 'abandoned', reasonCode, storeId: null, stateRevision: null, reference: null };
}
