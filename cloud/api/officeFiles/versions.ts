/** Access rules for saving versions of office files, and where their bytes are stored. */
import { createHash, randomBytes } from 'node:crypto';
import type { OfficeFileRecord as FileRecord } from '../../../src/shared/channels/officeFiles.ts';
import type { Cloud, CloudUser, Database, SignedPut } from '../../contract.ts';
import { Refusal } from '../refusal.ts';

export type { FileRecord };

export interface NewVersion {
  fileId: string;
  kind: string;
  sha256: string;
  sizeBytes: number;
  previewSha256?: string | undefined;
  previewBytes?: number | undefined;
}

interface Lease {
  fileId: string;
  holderSessionId: string;
  leaseToken: string;
}

type Queries = Pick<Database, 'sql'>;

const TYPES: Readonly<Record<string, string>> = {
  hwp: 'application/x-hwp',
  hwpx: 'application/hwp+zip',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
};
const UPLOAD_SECONDS = 300;

export function keyOf(fileId: string, sha256: string): string {
  return `office-files/${fileId}/${sha256}`;
}

export async function requireBoard({ database }: Pick<Cloud, 'database'>, user: CloudUser, boardId: string) {
  const [board] = await database.sql(
    'select from public.boards where id = $1 and deleted_at is null and internal.may_edit_board(id, $2)',
    [boardId, user.id],
  );
  if (!board) throw new Refusal(403, 'office_file_edit_forbidden');
}

/** Locks the file and returns its current version. Throws a refusal if the user doesn't hold the lease. */
export async function requireLease(
  { database }: { database: Queries },
  user: CloudUser,
  { fileId, holderSessionId, leaseToken }: Lease,
): Promise<number> {
  const [found] = await database.sql<{ refusal: string | null; version: number; leased: boolean }>(
    `select refusal, (file).version, exists (
       select from internal.live_edit_lease($1) where user_id = $2 and holder_session_id = $3 and lease_token = $4
     ) as leased from internal.office_file_for_editing($1, $2)`,
    [fileId, user.id, holderSessionId, leaseToken],
  );
  if (!found || found.refusal) throw new Refusal(403, found?.refusal ?? 'office_file_not_found');
  if (!found.leased) throw new Refusal(409, 'office_file_edit_lease_lost');
  return found.version;
}

export function signUploads(cloud: Cloud, version: NewVersion) {
  const { fileId, kind, sha256, sizeBytes, previewSha256, previewBytes } = version;
  const sign = (hash: string, size: number, contentType: string) =>
    withoutLength(
      cloud.objects.presignPut(cloud.buckets.assets, keyOf(fileId, hash), {
        contentType,
        size,
        sha256: hash,
        expiresSeconds: UPLOAD_SECONDS,
      }),
    );
  return {
    file: sign(sha256, sizeBytes, TYPES[kind] ?? 'application/octet-stream'),
    ...(previewSha256 && previewBytes && { preview: sign(previewSha256, previewBytes, 'image/png') }),
  };
}

/** The length is signed, too, but clients set this header themselves. */
function withoutLength({ url, headers: { 'content-length': _length, ...headers } }: SignedPut) {
  return { url, headers };
}

export async function requireStored(cloud: Cloud, { fileId, sha256, sizeBytes, previewSha256 }: NewVersion) {
  const stored = await cloud.objects.head(cloud.buckets.assets, keyOf(fileId, sha256));
  const preview = !previewSha256 || (await cloud.objects.head(cloud.buckets.assets, keyOf(fileId, previewSha256)));
  if (stored?.sha256 !== sha256 || stored.size !== sizeBytes || !preview) {
    throw new Refusal(409, 'office_file_upload_missing');
  }
}

export async function saveVersion({ sql }: Queries, user: CloudUser, saved: NewVersion, version: number) {
  await sql(
    `insert into api.office_file_versions (file_id, version, sha256, size_bytes, preview_sha256, saved_by)
     values ($1, $2, $3, $4, $5, $6) on conflict do nothing`,
    [saved.fileId, version, saved.sha256, saved.sizeBytes, saved.previewSha256 ?? null, user.id],
  );
}

export async function readRecord({ sql }: Queries, fileId: string): Promise<FileRecord | undefined> {
  const [found] = await sql<{ file: FileRecord }>(
    'select internal.office_file_record(f) as file from api.office_files f where id = $1',
    [fileId],
  );
  return found?.file;
}

/** Stores a file that an AI program created. It has no card yet; the program adds one when the board opens. */
export async function storeOfficeFileWithoutCard(
  cloud: Cloud,
  user: CloudUser,
  { boardId, title, kind, bytes }: { boardId: string; title: string; kind: string; bytes: Uint8Array },
): Promise<{ success: true; id: string }> {
  await requireBoard(cloud, user, boardId);
  const fileId = `office_${randomBytes(12).toString('hex')}`;
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  await cloud.objects.write(cloud.buckets.assets, keyOf(fileId, sha256), bytes, TYPES[kind] ?? '');
  await cloud.database.transaction(async (database) => {
    const file = [fileId, boardId, kind, title];
    await database.sql('insert into api.office_files (id, board_id, kind, title) values ($1, $2, $3, $4)', file);
    await saveVersion(database, user, { fileId, kind, sha256, sizeBytes: bytes.length }, 1);
    await database.sql('insert into api.waiting_office_files (file_id, made_for) values ($1, $2)', [fileId, user.id]);
  });
  return { success: true, id: fileId };
}

/**
 * Deletes uploaded bytes whose file or version was never created, and versions that were replaced more than a day ago.
 * Nobody can open these anymore, and a presentation that is saved often would fill the disk.
 */
export async function sweepUploads({ database, now }: Pick<Cloud, 'database' | 'now'>): Promise<void> {
  const yesterday = new Date(now() - 24 * 60 * 60_000);
  await database.sql(
    `delete from api.office_file_versions old using api.office_file_versions next
     where next.file_id = old.file_id and next.version = old.version + 1 and next.saved_at < $1`,
    [yesterday],
  );
  // The two separate conditions let Postgres use hash joins. With a combined one, it compares every object with every
  // version, and all other requests have to wait.
  await database.sql(
    `delete from api.objects where starts_with(key, 'office-files/') and stored_at < $1
       and not exists (select from api.office_file_versions where internal.office_file_folder(file_id) || sha256 = key)
       and not exists (select from api.office_file_versions where internal.office_file_folder(file_id) || preview_sha256 = key)`,
    [yesterday],
  );
}
