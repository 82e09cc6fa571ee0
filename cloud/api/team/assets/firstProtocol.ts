/**
 * Version 1 of the upload protocol for team boards. It also accepts documents, and files for AI requests and drawings.
 */
import { z } from 'zod';
import { MAX_ASSET_BYTES, MAX_BOARD_DOCUMENT_BYTES } from '../../../../src/shared/limits.ts';
import { plainText, sha256Hex, uuid } from '../../../../src/shared/records/shapes.ts';
import { boardNodeRefId } from '../../../../src/shared/teamAssets/uploadV2Terminals.ts';
import type { RouteFamily } from '../../../contract.ts';
import { Refusal, requireBody } from '../../refusal.ts';
import { readRights } from './objects.ts';
import { beginUpload, findUpload, type TeamUpload, transferOf, UPLOAD_SECONDS, verifyUpload } from './uploads.ts';

/**
 * The accepted pairs of extension and type. An extension that isn't listed, such as `jpeg`,
 * matches no type and is refused.
 */
const MIME_BY_EXT: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  webp: 'image/webp',
  mp4: 'video/mp4',
  pdf: 'application/pdf',
  ppt: 'application/vnd.ms-powerpoint',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
};
const DOCUMENTS = ['pdf', 'ppt', 'pptx'];

const boardText = plainText.max(200);
const draftText = plainText.max(256);
/**
 * The refinements compare fields with each other: the type must belong to the extension, documents
 * have their own size limit, and the reference id of a node must be the one derived from the board
 * and the node. A client therefore can't combine the id of one node with another node or board.
 */
const beginBody = z
  .strictObject({
    boardId: boardText,
    operationId: uuid,
    checksumSha256: sha256Hex,
    sizeBytes: z.int().min(1),
    mimeType: z.string(),
    fileExt: z.string(),
    reference: z.discriminatedUnion('refType', [
      z.strictObject({ refType: z.literal('board_node'), refId: boardText, nodeId: boardText }),
      z.strictObject({ refType: z.literal('pre_submit_prepared_reference'), feature: draftText, marker: draftText }),
    ]),
  })
  .refine(({ mimeType, fileExt }) => MIME_BY_EXT[fileExt] === mimeType)
  .refine(
    ({ sizeBytes, fileExt }) => sizeBytes <= (DOCUMENTS.includes(fileExt) ? MAX_BOARD_DOCUMENT_BYTES : MAX_ASSET_BYTES),
  )
  .refine(
    ({ reference, boardId }) =>
      reference.refType !== 'board_node' || reference.refId === boardNodeRefId(boardId, reference.nodeId),
  );
/**
 * Identifies an upload that has begun. The upload is looked up for the signed-in user with these
 * values.
 */
const sessionBody = z.strictObject({ boardId: boardText, uploadId: uuid, operationId: uuid, finalizeRequestId: uuid });

const BASE = '/api/team/assets/upload-session';
const INVALID = 'team_asset_upload_request_invalid';

/**
 * A client calls `begin`, sends the bytes to the returned URL if it gets one, and then calls
 * `verify`. `status` reports an upload that is already verified. The state of the stored upload
 * connects the steps, and `requireLive` stops each of them once the upload is abandoned.
 */
export const firstProtocolRoutes: RouteFamily['routes'] = {
  async [`POST ${BASE}/begin`]({ user, body }, cloud) {
    const { boardId, operationId, checksumSha256, sizeBytes, mimeType, fileExt, reference } = requireBody(
      beginBody,
      body,
      INVALID,
    );
    const rights = await readRights(cloud, boardId, user);
    // No rights at all and rights without editing give the same refusal.
    if (!rights?.may_edit) throw new Refusal(403, 'team_asset_access_denied');
    // Files for a node keep the checked reference id. For other files, the id is built from the
    // account, the feature and the marker, so two accounts with the same marker don't share a
    // reference.
    const isNode = reference.refType === 'board_node';
    const upload = await beginUpload(cloud, user, {
      operation_id: operationId,

      board_id: boardId,
      authority_kind: rights.authority_kind,
      ref_type: reference.refType,
      target_id: isNode ? reference.nodeId : null,
      ref_id: isNode ? reference.refId : `${user.id}:${reference.feature}:${reference.marker}`,
      asset_id: checksumSha256,
      size_bytes: sizeBytes,
      mime_type: mimeType,
      file_ext: fileExt,
    });
    requireLive(upload);
    const answer = { success: true, uploadId: upload.id, assetId: checksumSha256, expiresInSeconds: UPLOAD_SECONDS };
    // Only a `prepared` upload may still need its bytes. In later states nothing has to be sent,
    // and `transferOf` can also decide that for a prepared one.
    const transfer = upload.state === 'prepared' ? await transferOf(cloud, upload) : { kind: 'skip_put' as const };
    if (transfer.kind === 'skip_put') return { body: { ...answer, uploadRequired: false, url: null, headers: null } };
    const { url, headers } = transfer.put;
    return { body: { ...answer, uploadRequired: true, url, headers } };
  },

  async [`POST ${BASE}/verify`]({ user, body }, cloud) {
    const session = requireBody(sessionBody, body, INVALID);
    const upload = requireLive(await findUpload(cloud, user, session));
    const verified = await verifyUpload(cloud, upload);
    // The client can send the bytes and call `verify` again, since the upload itself isn't given
    // up here.
    if (!verified) throw new Refusal(409, 'team_asset_upload_bytes_missing');
    // Looks at the state found before verification. Anything but `prepared` means that an earlier
    // call had already done the work.
    const idempotent = upload.state !== 'prepared';
    // Checked a second time, because the upload can come back from verification as abandoned.
    return { body: { ...outcomeOf(requireLive(verified)), idempotent } };
  },

  async [`POST ${BASE}/status`]({ user, body }, cloud) {
    const session = requireBody(sessionBody, body, INVALID);
    const upload = requireLive(await findUpload(cloud, user, session));
    // Must precede `outcomeOf`, which would report a prepared upload as verified.
    if (upload.state === 'prepared') throw new Refusal(409, 'team_asset_upload_not_verified');
    return { body: { ...outcomeOf(upload), finalizeRequestId: session.finalizeRequestId } };
  },
};

/**
 * Separates the reasons for clients: 403 if access was revoked, and 410 with different codes for
 * an upload that isn't found and one abandoned for another reason.
 */
function requireLive(upload: TeamUpload | null): TeamUpload {
  if (!upload) throw new Refusal(410, 'team_asset_upload_unavailable');
  if (upload.state !== 'abandoned') return upload;
  if (upload.reason_code === 'access_revoked') throw new Refusal(403, 'team_asset_access_denied');
  throw new Refusal(410, 'team_asset_upload_expired');
}

/**
 * Tells only `finalized` apart from the other states. Until then, the ids of the object and the
 * reference are given as null, so the answer has the same fields in both cases.
 */
function outcomeOf({ id, asset_id, state, asset_object_id, reference_id }: TeamUpload) {
  const answer = { success: true, uploadId: id, assetId: asset_id };
  if (state !== 'finalized')
    return { ...answer, state: 'verified_pending_snapshot', assetObjectId: null, referenceId: null };
  return { ...answer, state, assetObjectId: asset_object_id, referenceId: reference_id };
}
