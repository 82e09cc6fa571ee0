/** Documents on boards. Each is stored once for the board's owner, no matter which editor uploads it. */
import { z } from 'zod';
import { extToMime } from '../../../src/shared/assets/assetMimeUtils.ts';
import { DOCUMENT_OPERATION_KEY_PATTERN } from '../../../src/shared/assets/assetReadPhysicalKey.ts';
import { documentKindOf, hasDocumentSignature } from '../../../src/shared/board/assets/boardDocuments.ts';
import { MAX_BOARD_DOCUMENT_BYTES } from '../../../src/shared/limits.ts';
import type { Cloud, CloudUser, Database, RouteFamily } from '../../contract.ts';
import { findOnBoard } from '../assets/boards.ts';
import { assetId, boardId, findStoredAsset, upsertAsset } from '../assets/objects.ts';
import { flushAccountEdits } from '../collaboration/index.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { requireWriteLease } from '../writeLease/leases.ts';

/**
 * The user_id is the person who uploads, the owner_user_id the board's owner, under whom the file
 * is stored. Cancelling changes only the state of the row, so the routes test the state together
 * with asset_object_id instead of relying on the id alone.
 */
interface UploadRow {
  id: string;
  user_id: string;
  operation_key: string;
  owner_user_id: string;
  board_id: string;
  asset_id: string;
  file_ext: string;
  size_bytes: number;
  state: 'prepared' | 'finalized' | 'cancelled';
  asset_object_id: string | null;
  /**
   * True if finalizing this upload entered the asset. Cancelling deletes an asset only in that
   * case.
   */
  created_asset: boolean;
}

/** Clients reject URLs with any other lifetime. */
const UPLOAD_SECONDS = 300;
/** An unfinished upload blocks other uploads of the same file only for this time. */
const IN_PROGRESS_MINUTES = 10;

const operationKey = z.string().regex(DOCUMENT_OPERATION_KEY_PATTERN);
/**
 * Begin and finalize take the same body, so the client repeats the description of the document in
 * both steps. The signature is the start of the file, which lets the server check the content
 * before it is sent.
 */
const uploadBody = z.strictObject({
  assetId,
  boardId,
  fileName: z.string().min(1).max(1024),
  mimeType: z.string(),
  operationKey,
  releaseCapability: z.string(),
  signatureBase64: z.base64().min(8),
  sizeBytes: z.int().min(1).max(MAX_BOARD_DOCUMENT_BYTES),
  storageScope: z.literal('board_owner'),
});
const proofBody = z.strictObject({ assetId, boardId });
const cancelBody = z.strictObject({ operationKey, releaseCapability: z.string() });

const routes: RouteFamily['routes'] = {
  // Ends in one of three ways: the key was already finalized, the owner's stored file is reused,
  // or the client gets a signed URL. A target of null means that nothing has to be sent.
  async 'POST /api/board-documents/upload/begin'({ user, body }, cloud) {
    const request = await readUploadRequest(cloud, user, body);
    const upload = await beginUpload(cloud, user, request);
    const { id: sessionId, owner_user_id: storageOwnerUserId, asset_object_id: assetObjectId } = upload;
    const session = { assetId: request.assetId, sessionId, storageOwnerUserId };
    if (upload.state === 'finalized' && assetObjectId) {
      const durable = { ...session, assetObjectId, state: 'finalized', idempotent: true };
      return { body: { success: true, durable, target: null } };
    }
    // Searches the files of the board's owner, not those of the caller, because that is where
    // documents are stored.
    const existing = await findStoredAsset(cloud, storageOwnerUserId, request.assetId);
    // Someone who only knows the id of the owner's file must upload it. Otherwise they could add it to a board and read
    // it there.
    const hasFile =
      user.id === storageOwnerUserId || (await findOnBoard(cloud, user, request.boardId, request.assetId));
    if (existing && hasFile) {
      // Marked as not created here, so that cancelling this upload can't delete a file that
      // existed before it.
      await settle(cloud.database, upload, { assetObjectId: existing.id, created: false });
      const durable = { ...session, assetObjectId: existing.id, state: 'finalized', reused: true };
      return { body: { success: true, durable, target: null } };
    }
    // Comes after the attempt to reuse the file, since an upload that needs no transfer can't
    // collide with another one.
    await requireNoOtherUpload(cloud.database, upload);
    // The key is built from the saved row. Finalize does the same and therefore looks at the
    // object that this URL wrote.
    const { url, headers } = cloud.objects.presignPut(cloud.buckets.assets, objectKey(upload), {
      contentType: request.mimeType,
      size: request.sizeBytes,
      sha256: request.assetId,
      cacheControl: 'private, no-store',
      expiresSeconds: UPLOAD_SECONDS,
    });
    const target = { url, headers, expiresInSeconds: UPLOAD_SECONDS };
    return { body: { success: true, durable: { ...session, state: 'prepared' }, target } };
  },

  async 'POST /api/board-documents/upload/finalize'({ user, body }, cloud) {
    const request = await readUploadRequest(cloud, user, body);
    const upload = await findUpload(cloud.database, user, request.operationKey);
    // A key that the caller never used and a key that belongs to other content get the same
    // answer.
    if (upload?.asset_id !== request.assetId) throw new Refusal(404, 'board_document_upload_not_found');
    const { assetId } = request;
    // Repeating a successful call returns the stored id and leaves the tables and the object store
    // untouched.
    if (upload.state === 'finalized' && upload.asset_object_id) {
      return { body: { success: true, durable: { assetId, assetObjectId: upload.asset_object_id, idempotent: true } } };
    }
    if (upload.state === 'cancelled') throw new Refusal(409, 'board_document_upload_cancelled');
    // The user may have lost access since the upload was started.
    if (!(await findEditableBoard(cloud.database, user, upload.board_id))) {
      throw new Refusal(404, 'board_document_upload_board_not_found');
    }
    const stored = await cloud.objects.head(cloud.buckets.assets, objectKey(upload));
    // A missing object has no checksum and fails here too. The upload stays prepared, so the
    // client can send the file and finalize again.
    if (stored?.sha256 !== assetId) throw new Refusal(409, 'board_document_upload_object_missing');
    const existing = await findStoredAsset(cloud, upload.owner_user_id, assetId);
    // The asset and the finalized state are saved together. If only the asset were saved, a retry
    // would find it, record it as not created here, and a later cancellation would keep the file.
    const asset = await cloud.database.transaction(async (database) => {
      const kept = existing ?? (await upsertAsset(database, upload.owner_user_id, assetId, upload.file_ext, stored));
      await settle(database, upload, { assetObjectId: kept.id, created: !existing });
      return kept;
    });
    const durable = { assetId, assetObjectId: asset.id, createdRemoteAsset: !existing, idempotent: false };
    return { body: { success: true, durable } };
  },

  async 'POST /api/board-documents/upload/cancel'({ user, body }, cloud) {
    const request = requireBody(cancelBody, body, 'board_document_upload_request_invalid');
    await requireWriteLease(cloud, user, request.releaseCapability, 'asset_upload');
    const upload = await findUpload(cloud.database, user, request.operationKey);
    if (!upload) throw new Refusal(404, 'board_document_upload_not_found');
    // A second cancellation skips the cleanup, so a repeated call can't remove anything that was
    // stored in the meantime.
    const idempotent = upload.state === 'cancelled';
    if (!idempotent) await cancelUpload(cloud, user, upload);
    return { body: { success: true, durable: { state: 'cancelled', idempotent } } };
  },

  /** Returns the checksum of a document on a board, so that clients can check a copy from another source. */
  async 'POST /api/board-file-library/proof'({ user, body }, cloud) {
    const request = requireBody(proofBody, body, 'board_file_library_request_invalid');
    const asset = await findOnBoard(cloud, user, request.boardId, request.assetId);
    // The checksum comes from the object store, so the row alone isn't enough. A document that
    // isn't on the board and one without a file both give 404.
    const stored = asset && (await cloud.objects.head(cloud.buckets.assets, asset.object_key));
    if (!stored) throw new Refusal(404, 'board_file_library_asset_not_found');
    return { body: { assetId: request.assetId, checksumSha256: stored.sha256 } };
  },
};

export const family: RouteFamily = { name: 'boardDocuments', routes };

/**
 * The common checks of begin and finalize, in the order body, lease, content. The kind of document
 * it adds later serves as the file extension.
 */
async function readUploadRequest(cloud: Cloud, user: CloudUser, body: unknown) {
  const request = requireBody(uploadBody, body, 'board_document_upload_request_invalid');
  await requireWriteLease(cloud, user, request.releaseCapability, 'asset_upload');
  const kind = documentKindOf(request.fileName);
  // Latin-1 turns each byte into exactly one character. UTF-8 would replace invalid bytes, and a
  // binary signature could no longer be recognized.
  const head = Buffer.from(request.signatureBase64, 'base64').toString('latin1');
  // The name, the declared type and the first bytes have to agree. Plan.pdf with the type
  // application/pdf is still refused if its content starts with "MZ".
  if (!kind || request.mimeType !== extToMime(kind) || !hasDocumentSignature(kind, head)) {
    throw new Refusal(415, 'board_document_upload_type_invalid');
  }
  return { ...request, kind };
}

/**
 * Returns the owner of the board if the user may edit it. Deleted boards and boards without an
 * owner count as missing, because a document needs an owner to be stored under.
 */
async function findEditableBoard({ sql }: Pick<Database, 'sql'>, user: CloudUser, boardId: string) {
  const [board] = await sql<{ user_id: string }>(
    `select user_id from public.boards
     where id = $1 and deleted_at is null and user_id is not null and internal.may_edit_board(id, $2)`,
    [boardId, user.id],
  );
  return board;
}

/**
 * Starts an upload. The same operation key continues an existing upload, even a cancelled one. If the user has changed
 * the file since an unfinished upload, the new content replaces the old.
 */
async function beginUpload(
  cloud: Cloud,
  user: CloudUser,
  request: Awaited<ReturnType<typeof readUploadRequest>>,
): Promise<UploadRow> {
  const { database } = cloud;
  const { boardId, operationKey, assetId, kind, sizeBytes } = request;
  const board = await findEditableBoard(database, user, boardId);
  if (!board) throw new Refusal(404, 'board_document_upload_board_not_found');
  const earlier = await findUpload(database, user, operationKey);
  // A finalized upload is left out on purpose: its row stays, and the comparison at the end
  // refuses the new content. Unfinished uploads can make way, since no asset depends on them.
  if (earlier && earlier.state !== 'finalized' && earlier.asset_id !== assetId) {
    if (earlier.state === 'prepared') await cancelUpload(cloud, user, earlier);
    // The row has to go, because the insert below keeps the old asset id when it meets an existing
    // key.
    await database.sql('delete from api.board_document_uploads where id = $1', [earlier.id]);
  }
  // Everybody who has seen a document's node knows its key. Editors must not finalize or cancel the upload of that file.
  const key = objectKey({
    owner_user_id: board.user_id,
    asset_id: assetId,
    operation_key: operationKey,
    file_ext: kind,
  });
  // The owner may continue with any file of their own. An editor may do so only if their own
  // upload already holds this content under this key.
  const isForeign = user.id !== board.user_id && earlier?.asset_id !== assetId;
  // Checks the store before the insert, so that a refused editor has no row with which to reach
  // the file.
  if (isForeign && (await cloud.objects.head(cloud.buckets.assets, key))) {
    throw new Refusal(409, 'board_document_upload_operation_conflict');
  }
  // On a repeated key, the row keeps its board, content and size. Only the start time is renewed,
  // and a cancelled upload becomes prepared again. A finalized one stays finalized, which lets the
  // caller answer at once.
  const [upload] = await database.sql<UploadRow>(
    `insert into api.board_document_uploads (user_id, operation_key, owner_user_id, board_id, asset_id, file_ext, size_bytes)
       values ($1, $2, $3, $4, $5, $6, $7)
       on conflict (user_id, operation_key) do update set begun_at = now(),
         state = case board_document_uploads.state when 'cancelled' then 'prepared' else board_document_uploads.state end
       returning *`,
    [user.id, operationKey, board.user_id, boardId, assetId, kind, sizeBytes],
  );
  // The returned row may come from an earlier call. If that call named another board, for example,
  // the key can't be used for this one.
  if (upload?.asset_id !== assetId || upload.board_id !== boardId || upload.file_ext !== kind) {
    throw new Refusal(409, 'board_document_upload_operation_conflict');
  }
  return upload;
}

/** Throws a refusal if another editor is uploading the same file, because it would be sent twice. */
async function requireNoOtherUpload(database: Pick<Database, 'sql'>, upload: UploadRow): Promise<void> {
  // An upload begun at 12:00 and still prepared blocks another one at 12:09, but no longer at
  // 12:11. The upload's own row is excluded, so that repeating begin doesn't block itself. The
  // search covers all boards of the owner, because the file is stored per owner.
  const [other] = await database.sql(
    `select 1 from api.board_document_uploads
       where owner_user_id = $1 and asset_id = $2 and id <> $3 and state = 'prepared'
         and begun_at > now() - make_interval(mins => $4) limit 1`,
    [upload.owner_user_id, upload.asset_id, upload.id, IN_PROGRESS_MINUTES],
  );
  if (!other) return;
  // Cancel this upload, so that it doesn't block others.
  await database.sql(`update api.board_document_uploads set state = 'cancelled' where id = $1`, [upload.id]);
  throw new Refusal(409, 'board_document_upload_sha_in_progress');
}

/**
 * Puts the document on the board and closes the upload, both for a reused file and for a new one.
 * Finalize passes the database of its transaction, so that these changes are saved together with
 * the asset.
 */
async function settle(
  database: Pick<Database, 'sql'>,
  { id, board_id, owner_user_id, asset_id }: UploadRow,
  { assetObjectId, created }: { assetObjectId: string; created: boolean },
): Promise<void> {
  await database.sql('select internal.put_pictures_on_board($1, $2, $3)', [board_id, owner_user_id, [asset_id]]);
  await database.sql(
    `update api.board_document_uploads set state = 'finalized', asset_object_id = $2, created_asset = $3 where id = $1`,
    [id, assetObjectId, created],
  );
}

/**
 * Cancels the upload and deletes its file, unless the owner already had that file or uses it elsewhere by now. Former
 * editors of the board can't delete a complete file.
 */
async function cancelUpload(cloud: Cloud, user: CloudUser, upload: UploadRow): Promise<void> {
  // A prepared upload has no asset yet, so the person who began it may discard it even without
  // access to the board. A finalized one requires that they may still edit the board.
  const mayDelete = upload.state === 'prepared' || (await findEditableBoard(cloud.database, user, upload.board_id));
  // Done before the transaction, so that the references settled in it include the owner's latest
  // edits.
  if (upload.state === 'finalized') await flushAccountEdits(cloud, upload.owner_user_id);
  const removed = await cloud.database.transaction(async (database) => {
    // The state has to change before the asset is deleted. Otherwise the query below would count
    // this very upload as a finalized one that still uses the asset, and nothing would ever be
    // deleted.
    await database.sql(`update api.board_document_uploads set state = 'cancelled' where id = $1`, [upload.id]);
    // The upload of a former editor still ends up cancelled, but its file and asset stay.
    if (!mayDelete) return [];
    if (upload.state === 'prepared') {
      // An earlier upload with the same key may have stored this file, and other boards may show it.
      return database.sql<{ object_key: string }>(
        `select $1 as object_key where not exists (select from api.asset_objects where object_key = $1)`,
        [objectKey(upload)],
      );
    }
    // The card may have been copied to another board of the owner, whose references are not up to date yet.
    await database.sql(
      `select internal.settle_board_references(id) from public.boards
         where (user_id = $1 or id = $2) and references_synced_revision is distinct from revision`,
      [upload.owner_user_id, upload.board_id],
    );
    // Deletes the asset only if this upload created it, no board refers to its content, and no
    // other finalized upload reuses it. If one condition fails, no row is returned and the file
    // stays as well.
    return database.sql<{ object_key: string }>(
      `delete from api.asset_objects as object where id = $1 and $2
         and not exists (select from api.asset_references where asset_id = object.asset_id)
         and not exists (
           select from api.board_document_uploads where asset_object_id = object.id and state = 'finalized'
         )
         returning object_key`,
      [upload.asset_object_id, upload.created_asset],
    );
  });
  // Files are removed after the transaction. If it failed after an earlier removal, the table
  // would still list an asset whose bytes are gone.
  for (const { object_key } of removed) await cloud.objects.remove(cloud.buckets.assets, object_key);
}

/**
 * Operation keys belong to a user. Somebody else's upload with the same key isn't found, so it
 * can't be finalized or cancelled this way.
 */
async function findUpload(database: Pick<Database, 'sql'>, user: CloudUser, key: string) {
  const [upload] = await database.sql<UploadRow>(
    'select * from api.board_document_uploads where user_id = $1 and operation_key = $2',
    [user.id, key],
  );
  return upload;
}

/**
 * Just the parts that form a key, so that beginUpload can compute it before there is a row.
 */
type KeyParts = Pick<UploadRow, 'owner_user_id' | 'asset_id' | 'operation_key' | 'file_ext'>;

/**
 * The operation key is part of the path, so two uploads of the same content don't overwrite each
 * other. Copies of documents use the same layout, and changing it would separate stored uploads
 * from their files.
 */
function objectKey({ owner_user_id, asset_id, operation_key, file_ext }: KeyParts): string {
  return `users/${owner_user_id}/documents/${asset_id}/${operation_key}.${file_ext}`;
}
