/** Routes that transfer office files or create versions of them. Lists, names and leases are database procedures. */
import { z } from 'zod';
import {
  MAX_DOCUMENT_TITLE_LENGTH,
  MAX_OFFICE_FILE_BYTES,
  MAX_OFFICE_PREVIEW_BYTES,
} from '../../../src/shared/limits.ts';
import { OFFICE_FILE_ID, OFFICE_FILE_KINDS } from '../../../src/shared/office/officeFiles.ts';
import { sha256Hex } from '../../../src/shared/records/shapes.ts';
import type { RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import {
  type FileRecord,
  keyOf,
  readRecord,
  requireBoard,
  requireLease,
  requireStored,
  saveVersion,
  signUploads,
  sweepUploads,
} from './versions.ts';

const fileId = z.string().regex(OFFICE_FILE_ID);
const boardId = z.string().min(1).max(128);
const title = z.string().trim().min(1).max(MAX_DOCUMENT_TITLE_LENGTH);
const version = {
  fileId,
  kind: z.enum(OFFICE_FILE_KINDS),
  sha256: sha256Hex,
  sizeBytes: z.int().min(1).max(MAX_OFFICE_FILE_BYTES),
  previewSha256: sha256Hex.optional(),
  previewBytes: z.int().min(1).max(MAX_OFFICE_PREVIEW_BYTES).optional(),
};
const newFile = z.strictObject({ ...version, boardId, title });
const newVersion = z.strictObject({
  ...version,
  holderSessionId: z.uuid(),
  leaseToken: z.string().min(1),
  expectedVersion: z.int().min(1),
});
const upload = z.union([newFile, newVersion]);
const copySet = z.strictObject({
  boardId,
  copyKey: z.string().min(1).max(128),
  canvasId: z.string().max(128).optional(),
});
const copy = z.strictObject({ fileId, boardId, title: title.optional() });

const INVALID = 'office_file_input_invalid';
const READ_SECONDS = 60;
const SWEEP_MS = 60 * 60_000;

export const family: RouteFamily = {
  name: 'office files',
  routes: {
    async 'POST /api/office-files/upload-url'({ user, body }, cloud) {
      const request = requireBody(upload, body, INVALID);
      if ('boardId' in request) await requireBoard(cloud, user, request.boardId);
      else await requireLease(cloud, user, request);
      return { body: { success: true, puts: signUploads(cloud, request) } };
    },

    /** Idempotent: a retry after a lost response gets the same response. */
    async 'POST /api/office-files/create'({ user, body }, cloud) {
      const request = requireBody(newFile, body, INVALID);
      await requireBoard(cloud, user, request.boardId);
      await requireStored(cloud, request);
      const file = await cloud.database.transaction(async (database) => {
        await database.sql(
          'insert into api.office_files (id, board_id, kind, title) values ($1, $2, $3, $4) on conflict do nothing',
          [request.fileId, request.boardId, request.kind, request.title],
        );
        await saveVersion(database, user, request, 1);
        const created = await readRecord(database, request.fileId);
        // The error also undoes the insert. Otherwise, the version would be added to somebody else's file.
        if (created?.boardId !== request.boardId || created.sha256 !== request.sha256) {
          throw new Refusal(409, 'office_file_already_exists');
        }
        return created;
      });
      return { body: { success: true, file } };
    },

    async 'POST /api/office-files/commit'({ user, body }, cloud) {
      const request = requireBody(newVersion, body, INVALID);
      await requireStored(cloud, request);
      const file = await cloud.database.transaction(async (database) => {
        const current = await requireLease({ database }, user, request);
        if (current !== request.expectedVersion) {
          throw new Refusal(409, 'office_file_version_conflict', { details: { currentVersion: current } });
        }
        await saveVersion(database, user, request, current + 1);
        await database.sql(
          'update api.office_files set version = version + 1, updated_at = clock_timestamp() where id = $1',
          [request.fileId],
        );
        return readRecord(database, request.fileId);
      });
      return { body: { success: true, file } };
    },

    async 'POST /api/office-files/download'({ user, body }, cloud) {
      const request = requireBody(z.strictObject({ fileId }), body, INVALID);
      const [found] = await cloud.database.sql<{ file: FileRecord; preview: string | null }>(
        `select internal.office_file_record(f) as file, v.preview_sha256 as preview
         from internal.readable_office_file($1, $2) f
         join api.office_file_versions v on v.file_id = f.id and v.version = f.version`,
        [request.fileId, user.id],
      );
      if (!found) throw new Refusal(404, 'office_file_not_found');
      const { file, preview } = found;
      const addressOf = (sha256: string) =>
        cloud.objects.presignGet(cloud.buckets.assets, keyOf(file.id, sha256), { expiresSeconds: READ_SECONDS });
      const download = { url: addressOf(file.sha256), ...(preview && { previewUrl: addressOf(preview) }) };
      return { body: { success: true, file, download } };
    },

    async 'POST /api/office-files/copy'({ user, body, headers }, cloud) {
      const request = requireBody(copy, body, INVALID);
      const [copied] = await cloud.database.asUser(user.id, ({ sql }) =>
        sql<{ file: FileRecord | null }>('select internal.copy_office_file($1, $2, $3, $4) as file', [
          request.fileId,
          request.boardId,
          request.title ?? null,
          headers['idempotency-key'] ?? null,
        ]),
      );
      if (!copied?.file) throw new Refusal(404, 'office_file_not_found');
      return { body: { success: true, file: copied.file } };
    },

    /** Called before a project or board is copied. There is nothing to prepare: the copy shares the stored bytes. */
    async 'POST /api/office-files/copy-set'({ user, body }, cloud) {
      const request = requireBody(copySet, body, INVALID);
      await requireBoard(cloud, user, request.boardId);
      return { body: { success: true } };
    },
  },

  start(cloud) {
    const sweep = () =>
      sweepUploads(cloud).catch((error) => console.error('[cloud] Unused office uploads remain:', error));
    const rounds = setInterval(sweep, SWEEP_MS);
    return () => clearInterval(rounds);
  },
};
