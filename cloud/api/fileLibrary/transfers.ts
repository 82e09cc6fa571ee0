/** Multipart uploads: the parts go directly to the object store, and are joined to one file when all have arrived. */
import { extToMime } from '../../../src/shared/assets/assetMimeUtils.ts';
import { REMOVED_FILE_DAYS } from '../../../src/shared/fileLibrary/libraryFiles.ts';
import { partCount, partOf } from '../../../src/shared/fileLibrary/transferParts.ts';
import type { Cloud, CloudUser } from '../../contract.ts';
import { Refusal } from '../refusal.ts';
import { fileKey, partKey, previewKey, requireWritable } from './files.ts';

export interface Transfer {
  id: string;
  user_id: string;
  board_id: string;
  category_id: string | null;
  file_name: string;
  size_bytes: number;
  checksum_sha256: string;
  state: 'uploading' | 'completing' | 'registered' | 'cancelled';
  error_code: string | null;
}

const COLUMNS =
  'id, user_id, board_id, category_id, file_name, size_bytes::float8 as size_bytes, checksum_sha256, state, error_code';
/** Unfinished uploads are deleted after this time. Requesting the list of stored parts restarts it. */
const KEPT_DAYS = 7;

/** Uploads whose parts are being joined in this process. */
const joining = new Set<string>();

/**
 * Starts an upload. A repeated request gets the same response, because the first one may have been lost. The id of an
 * existing file is refused even if its upload was deleted, for example with the account that had sent it. Otherwise,
 * the new upload would overwrite that file or its preview. If the project already has the same file, the upload is complete at
 * once: people upload a whole folder again after they have added a drawing.
 */
export async function beginTransfer({ database }: Cloud, request: Omit<Transfer, 'state' | 'error_code'>) {
  await database.sql(
    `insert into api.file_library_transfers
       (id, user_id, board_id, category_id, file_name, size_bytes, checksum_sha256, expires_at, state)
     select $1, $2, $3, $4, $5, $6, $7, now() + make_interval(days => $8), case when exists (
       select from api.file_library_files where board_id = $3 and ($4::uuid is null or category_id = $4) and name = $5
         and checksum_sha256 = $7 and removed_at is null
     ) then 'registered' else 'uploading' end
     where not exists (select from api.file_library_files where $1 in (id, object_id, preview_id)) on conflict do nothing`,
    [
      ...[request.id, request.user_id, request.board_id, request.category_id, request.file_name],
      ...[request.size_bytes, request.checksum_sha256, KEPT_DAYS],
    ],
  );
  const [transfer] = await database.sql<Transfer>(
    `select ${COLUMNS} from api.file_library_transfers where id = $1 and user_id = $2 and board_id = $3
       and file_name = $4 and checksum_sha256 = $5`,
    [request.id, request.user_id, request.board_id, request.file_name, request.checksum_sha256],
  );
  if (!transfer) throw new Refusal(409, 'file_library_upload_conflict');
  return transfer;
}

export async function requireTransfer({ database }: Pick<Cloud, 'database'>, user: CloudUser, id: string) {
  const [transfer] = await database.sql<Transfer>(
    `select ${COLUMNS} from api.file_library_transfers where id = $1 and user_id = $2`,
    [id, user.id],
  );
  if (!transfer) throw new Refusal(404, 'file_library_upload_not_found');
  return transfer;
}

export async function renewTransfer({ database }: Pick<Cloud, 'database'>, { id }: Transfer): Promise<void> {
  await database.sql(
    'update api.file_library_transfers set expires_at = now() + make_interval(days => $2) where id = $1',
    [id, KEPT_DAYS],
  );
}

export async function storedParts({ objects, buckets }: Cloud, { id, size_bytes }: Transfer) {
  const numbers = Array.from({ length: partCount(size_bytes) }, (_, index) => index + 1);
  const found = await Promise.all(numbers.map((number) => objects.head(buckets.assets, partKey(id, number))));
  return numbers.flatMap((partNumber, index) => {
    const object = found[index];
    const isWhole = object && object.size === partOf(size_bytes, partNumber)?.sizeBytes;
    return isWhole ? [{ partNumber, sizeBytes: object.size, etag: object.sha256 }] : [];
  });
}

/** Returns immediately. The parts are joined in the background. */
export async function completeTransfer(cloud: Cloud, transfer: Transfer): Promise<Transfer> {
  if (transfer.state !== 'uploading') return transfer;
  const stored = await storedParts(cloud, transfer);
  if (stored.length < partCount(transfer.size_bytes)) {
    return setState(cloud, transfer, 'uploading', 'file_library_parts_incomplete');
  }
  const completing = await setState(cloud, transfer, 'completing');
  if (completing.state === 'completing') void joinParts(cloud, completing);
  return completing;
}

/** Continues joining uploads that were interrupted when the cloud stopped or the database was unreachable. */
export async function resumeJoining(cloud: Cloud): Promise<void> {
  const unfinished = await cloud.database.sql<Transfer>(
    `select ${COLUMNS} from api.file_library_transfers where state = 'completing'`,
  );
  for (const transfer of unfinished) await joinParts(cloud, transfer);
}

async function joinParts(cloud: Cloud, transfer: Transfer): Promise<void> {
  if (joining.has(transfer.id)) return;
  joining.add(transfer.id);
  try {
    const refusal = await registerFile(cloud, transfer);
    if (refusal) await setState(cloud, transfer, 'uploading', refusal);
    // Damaged parts can't be used again. The user can continue an upload that was rejected for other reasons, for example
    // after restoring the project from the trash.
    if (!refusal || refusal === 'file_library_checksum_mismatch') await removeParts(cloud, transfer);
  } catch (error) {
    console.error(`[cloud] The parts of ${transfer.id} could not be joined:`, error);
    // This also fails if the cloud is stopping or the database is unreachable. `resumeJoining` then finishes the upload.
    await setState(cloud, transfer, 'uploading', 'file_library_storage_unavailable').catch(() => {});
  } finally {
    joining.delete(transfer.id);
  }
}

/** Adds the file to the library. Returns null, or an error code if that is not possible. */
async function registerFile(cloud: Cloud, transfer: Transfer): Promise<string | null> {
  const { objects, buckets, database } = cloud;
  const { id, file_name, size_bytes, checksum_sha256, board_id, category_id, user_id } = transfer;
  async function* bytes() {
    for (let number = 1; number <= partCount(size_bytes); number += 1) {
      yield* objects.stream(buckets.assets, partKey(id, number));
    }
  }
  const type = extToMime(file_name.split('.').at(-1) ?? '') || 'application/octet-stream';
  const stored = await objects.write(buckets.assets, fileKey(id), bytes(), type);
  if (stored.sha256 !== checksum_sha256 || stored.size !== size_bytes) {
    await objects.remove(buckets.assets, fileKey(id));
    return 'file_library_checksum_mismatch';
  }
  // The user may have lost access to the board during the upload.
  try {
    await requireWritable(database, { id: user_id, email: '' }, board_id);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    await objects.remove(buckets.assets, fileKey(id));
    return error.code;
  }
  const preview = await objects.head(buckets.assets, previewKey(id));
  await database.transaction(async ({ sql }) => {
    await sql(
      `insert into api.file_library_files
         (id, object_id, board_id, category_id, name, size_bytes, checksum_sha256, has_preview, created_by)
       values ($1, $1, $2, (select id from api.file_library_categories where id = $3), $4, $5, $6, $7, $8)
       on conflict do nothing`,
      [id, board_id, category_id, file_name, size_bytes, checksum_sha256, preview !== null, user_id],
    );
    await sql(`update api.file_library_transfers set state = 'registered', error_code = null where id = $1`, [id]);
  });
  return null;
}

export async function cancelTransfer(cloud: Cloud, transfer: Transfer): Promise<Transfer> {
  // Once the parts are being joined, the upload can no longer be cancelled.
  if (transfer.state !== 'uploading') return transfer;
  const cancelled = await setState(cloud, transfer, 'cancelled');
  if (cancelled.state === 'cancelled') {
    await removeParts(cloud, transfer);
    await cloud.objects.remove(cloud.buckets.assets, previewKey(transfer.id));
  }
  return cancelled;
}

async function removeParts({ objects, buckets }: Cloud, { id, size_bytes }: Transfer): Promise<void> {
  for (let number = 1; number <= partCount(size_bytes); number += 1) {
    await objects.remove(buckets.assets, partKey(id, number));
  }
}

/**
 * Changes the state only if it is still the one the caller has read, because a cancellation and a completion can be
 * simultaneous.
 */
async function setState(
  cloud: Cloud,
  { id, state: seen }: Transfer,
  state: Transfer['state'],
  errorCode: string | null = null,
): Promise<Transfer> {
  await cloud.database.sql(
    'update api.file_library_transfers set state = $3, error_code = $4 where id = $1 and state = $2',
    [id, seen, state, errorCode],
  );
  const [transfer] = await cloud.database.sql<Transfer>(
    `select ${COLUMNS} from api.file_library_transfers where id = $1`,
    [id],
  );
  if (!transfer) throw new Refusal(404, 'file_library_upload_not_found');
  return transfer;
}

/** Deletes abandoned uploads, and stored bytes that no file refers to. */
export async function sweepTransfers({ database, objects, buckets }: Cloud): Promise<void> {
  // Keep completed uploads: a computer that was off since may still ask for the result.
  await database.sql(`delete from api.file_library_transfers where expires_at < now() and state <> 'registered'`);
  await database.sql('delete from api.file_library_files where removed_at < now() - make_interval(days => $1)', [
    REMOVED_FILE_DAYS,
  ]);
  const unused = await database.sql<{ key: string }>(
    `with ended as (
       select key, split_part(key, '/', 3) as id from api.objects where bucket = $1 and key like 'file-library/%'
         and not exists (
           select from api.file_library_transfers where id::text = split_part(key, '/', 3)
             and state in ('uploading', 'completing')
         )
     )
     select key from ended where key like 'file-library/parts/%'
     union all
     select key from ended where key not like 'file-library/parts/%'
       and not exists (select from api.file_library_files where object_id::text = ended.id)
       and not exists (select from api.file_library_files where preview_id::text = ended.id)`,
    [buckets.assets],
  );
  for (const { key } of unused) await objects.remove(buckets.assets, key);
}
