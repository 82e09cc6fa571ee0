/** Routes of the file library: multipart uploads, signed URLs for reading, and the lists with their changes. */
import { z } from 'zod';
import { libraryFileFormat } from '../../../src/shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import { isCardPicture, PART_BYTES, PREVIEW_MAX_BYTES, partOf } from '../../../src/shared/fileLibrary/transferParts.ts';
import { MAX_LIBRARY_FILE_BYTES } from '../../../src/shared/limits.ts';
import { sha256Hex, uuid } from '../../../src/shared/records/shapes.ts';
import type { Cloud, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { categoryRoutes } from './categories.ts';
import { documentRoutes } from './documents.ts';
import {
  fileKey,
  partKey,
  previewKey,
  requireCategory,
  requireFile,
  requireReadable,
  requireWritable,
} from './files.ts';
import { listRoutes } from './lists.ts';
import {
  beginTransfer,
  cancelTransfer,
  completeTransfer,
  renewTransfer,
  requireTransfer,
  resumeJoining,
  storedParts,
  sweepTransfers,
  type Transfer,
} from './transfers.ts';

const INVALID = 'file_library_request_invalid';
/**
 * Five minutes for upload parts and downloads. A client that waits longer has to ask for a new
 * URL.
 */
const SIGNED_SECONDS = 300;
const SWEEP_MS = 60 * 60_000;
/** The database may have been unreachable when a file was registered. Its upload would never finish. */
const RESUME_MS = 15_000;

const boardId = z.string().min(1).max(200);
/**
 * Base64 writes 3 bytes as 4 characters and pads the last group, so the limit is on the text: a
 * maximum of 10 bytes would give ceil(10 / 3) * 4 = 16 characters.
 */
const preview = z.base64().max(Math.ceil(PREVIEW_MAX_BYTES / 3) * 4);
const oneTransfer = z.strictObject({ id: uuid });
/**
 * The client chooses the id, so it can repeat a request whose response was lost. The upper limit
 * of the size is checked in the route, which answers with 413 and its own code.
 */
const newTransfer = z.strictObject({
  id: uuid,
  boardId,
  fileName: z.string(),
  sizeBytes: z.int().min(1),
  checksumSha256: sha256Hex,
  categoryId: uuid.nullable(),
});
/**
 * An MD5 digest has 16 bytes, which makes 24 Base64 characters with padding.
 */
const wantedParts = z.strictObject({
  id: uuid,
  parts: z
    .array(z.strictObject({ partNumber: z.int().min(1), contentMd5: z.base64().length(24) }))
    .min(1)
    .max(4),
  preview: preview.optional(),
});
const oneFile = z.strictObject({ boardId, id: uuid });
const manyFiles = z.strictObject({ boardId, ids: z.array(uuid).max(200) });
const newPreview = z.strictObject({ boardId, id: uuid, preview });

/**
 * An upload runs through begin, parts (repeated for up to four parts at a time) and complete,
 * after which the client reads status until joining has ended. The parts themselves go to the
 * signed URLs, not through these routes. Routes that take an upload id load it with
 * requireTransfer, which also matches the user, so another user's upload answers 404.
 */
const routes: RouteFamily['routes'] = {
  async 'POST /api/board-file-library/transfer/begin'({ user, body }, cloud) {
    const request = requireBody(newTransfer, body, INVALID);
    requireFormat(request.fileName);
    if (request.sizeBytes > MAX_LIBRARY_FILE_BYTES) throw new Refusal(413, 'file_library_file_too_large');
    await requireWritable(cloud.database, user, request.boardId, 'file_library_access_denied');
    await requireCategory(cloud.database, request.boardId, request.categoryId);
    // The state may already be 'registered' if the board has the same file. There is nothing to
    // send then, and the parts route would refuse with 409.
    const transfer = await beginTransfer(cloud, {
      id: request.id,
      user_id: user.id,
      board_id: request.boardId,
      category_id: request.categoryId,
      file_name: request.fileName,
      size_bytes: request.sizeBytes,
      checksum_sha256: request.checksumSha256,
    });
    return { body: receiptOf(transfer) };
  },

  async 'POST /api/board-file-library/transfer/status'({ user, body }, cloud) {
    const { id } = requireBody(oneTransfer, body, INVALID);
    return { body: receiptOf(await requireTransfer(cloud, user, id)) };
  },

  async 'POST /api/board-file-library/transfer/resume'({ user, body }, cloud) {
    const { id } = requireBody(oneTransfer, body, INVALID);
    const transfer = await requireTransfer(cloud, user, id);
    // Restart the expiry before looking for parts, so that the sweep doesn't delete an upload that
    // the user is continuing.
    await renewTransfer(cloud, transfer);
    // Outside 'uploading' the parts are being joined or have been removed, so the list is empty. A
    // stored part of the wrong size is left out, and the client sends it again.
    const parts = transfer.state === 'uploading' ? await storedParts(cloud, transfer) : [];
    return { body: { ...receiptOf(transfer), parts } };
  },

  async 'POST /api/board-file-library/transfer/parts'({ user, body }, cloud) {
    const request = requireBody(wantedParts, body, INVALID);
    const transfer = await requireTransfer(cloud, user, request.id);
    if (transfer.state !== 'uploading') throw new Refusal(409, 'file_library_part_invalid');
    // Access may have been lost since the upload began. The board comes from the stored upload,
    // not from the request.
    await requireWritable(cloud.database, user, transfer.board_id);
    const parts = request.parts.map(({ partNumber, contentMd5 }) => {
      // The size follows from the registered file size, not from the client. One unusable number
      // refuses the whole request.
      const part = partOf(transfer.size_bytes, partNumber);
      if (!part) throw new Refusal(400, 'file_library_part_invalid');
      const { url, headers } = cloud.objects.presignPart(cloud.buckets.assets, partKey(transfer.id, partNumber), {
        size: part.sizeBytes,
        md5: contentMd5,
        expiresSeconds: SIGNED_SECONDS,
      });
      return { partNumber, sizeBytes: part.sizeBytes, url, headers };
    });
    // The preview is stored under the upload's id, which becomes the file's id. It must arrive
    // before joining ends, because registerFile looks for it there to set has_preview.
    if (request.preview) await storePreview(cloud, transfer.id, request.preview);
    return { body: { parts } };
  },

  async 'POST /api/board-file-library/transfer/complete'({ user, body }, cloud) {
    const { id } = requireBody(oneTransfer, body, INVALID);
    // The answer is usually 'completing'. If joining fails later, status shows 'uploading' again
    // with an error code.
    return { body: receiptOf(await completeTransfer(cloud, await requireTransfer(cloud, user, id))) };
  },

  async 'POST /api/board-file-library/transfer/cancel'({ user, body }, cloud) {
    const { id } = requireBody(oneTransfer, body, INVALID);
    return { body: receiptOf(await cancelTransfer(cloud, await requireTransfer(cloud, user, id))) };
  },

  async 'POST /api/board-file-library/transfer/active'({ user }, cloud) {
    // Beginning and resuming both set the expiry to seven days ahead, so this order puts the most
    // recently started or resumed uploads first.
    const uploads = await cloud.database.sql(
      `select id, board_id as "boardId", file_name as "fileName", size_bytes::float8 as "sizeBytes", state,
         error_code as "errorCode"
       from api.file_library_transfers where user_id = $1 and state in ('uploading', 'completing')
       order by expires_at desc limit 100`,
      [user.id],
    );
    return { body: { uploads } };
  },

  async 'POST /api/board-file-library/transfer/download'({ user, body }, cloud) {
    const request = requireBody(oneFile, body, INVALID);
    const file = await requireFile(cloud.database, user, request.boardId, request.id);
    // A copied file has its own id but shares object_id with its source, so the bytes must be
    // looked up by object_id.
    const url = cloud.objects.presignGet(cloud.buckets.assets, fileKey(file.object_id), {
      expiresSeconds: SIGNED_SECONDS,
    });
    return { body: { url, sizeBytes: file.size_bytes, checksumSha256: file.checksum_sha256 } };
  },

  async 'POST /api/board-file-library/transfer/previews'({ user, body }, cloud) {
    const request = requireBody(manyFiles, body, INVALID);
    await requireReadable(cloud.database, user, request.boardId);
    // Ids that are unknown, removed, on another board or without a preview are left out without an
    // error. A newly registered file has no preview_id, so its preview is found by object_id.
    const found = await cloud.database.sql<{ id: string; preview_id: string }>(
      `select id, coalesce(preview_id, object_id) as preview_id from api.file_library_files
       where board_id = $1 and id = any($2) and has_preview and removed_at is null`,
      [request.boardId, request.ids],
    );
    const urlOf = (id: string) => cloud.objects.presignGet(cloud.buckets.assets, previewKey(id));
    return { body: { previews: found.map(({ id, preview_id }) => ({ id, url: urlOf(preview_id) })) } };
  },

  async 'POST /api/board-file-library/transfer/previewFill'({ user, body }, cloud) {
    const request = requireBody(newPreview, body, INVALID);
    const file = await requireFile(cloud.database, user, request.boardId, request.id);
    await requireWritable(cloud.database, user, file.board_id);
    // An existing preview is kept, which makes a repeated request harmless.
    if (file.has_preview) return { body: { success: true } };
    // Write the picture before setting the flag. In the other order, a failed write would leave a
    // file that promises a preview it doesn't have. Setting preview_id also keeps the sweep from
    // deleting the picture of a copy, whose id differs from its object_id.
    await storePreview(cloud, file.id, request.preview);
    await cloud.database.sql('update api.file_library_files set has_preview = true, preview_id = id where id = $1', [
      file.id,
    ]);
    return { body: { success: true } };
  },

  ...listRoutes,
  ...categoryRoutes,
  ...documentRoutes,
};

export const family: RouteFamily = {
  name: 'file library',
  routes,
  start(cloud) {
    // Nothing awaits these rounds, so errors are caught here. By default, Node ends the process on
    // an unhandled rejection.
    const resume = () =>
      resumeJoining(cloud).catch((error) => console.error('[cloud] Unfinished uploads remain:', error));
    // Uploads interrupted by the last stop continue at once, while the first sweep waits an hour.
    void resume();
    const sweep = () =>
      sweepTransfers(cloud).catch((error) => console.error('[cloud] Unused library files remain:', error));
    // A resume round may start while another is still joining. The `joining` set makes it skip an
    // upload that is already in progress.
    const rounds = [setInterval(sweep, SWEEP_MS), setInterval(resume, RESUME_MS)];
    return () => rounds.forEach(clearInterval);
  },
};

/**
 * The client needs partBytes to cut the file. Spreading a null error code adds nothing, so
 * errorCode is absent without an error.
 */
function receiptOf({ id, board_id, file_name, size_bytes, state, error_code }: Transfer) {
  const receipt = { id, boardId: board_id, fileName: file_name, sizeBytes: size_bytes, partBytes: PART_BYTES, state };
  return { ...receipt, ...(error_code && { errorCode: error_code }) };
}

/**
 * The message of the thrown error becomes the refusal code, so libraryFileFormat has to throw
 * codes that clients can handle.
 */
function requireFormat(fileName: string): void {
  try {
    libraryFileFormat(fileName);
  } catch (error) {
    throw new Refusal(400, (error as Error).message);
  }
}

/**
 * The id is that of an upload or of a file. The bytes are checked before writing, so a refused
 * picture leaves the stored one unchanged.
 */
async function storePreview({ objects, buckets }: Cloud, id: string, base64: string): Promise<void> {
  const bytes = Buffer.from(base64, 'base64');
  if (!isCardPicture(bytes)) throw new Refusal(400, 'file_library_preview_invalid');
  await objects.write(buckets.assets, previewKey(id), bytes, 'image/webp');
}
