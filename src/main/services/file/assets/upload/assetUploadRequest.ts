/** Validates the arguments of the upload service, and converts both kinds of request to one form. */
import { z } from 'zod';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../../../shared/limits.ts';
import { readExact } from '../../../../../shared/records/exactRecord.ts';
import { anyValue, sha256Hex, uuid, wholeNumber } from '../../../../../shared/records/shapes.ts';
import { sha256Of } from '../../../../utils/contentHash.ts';
import type {
  AssetUploadInput,
  AssetUploadProgressHandler,
  AssetUploadRecoveryIdentity,
  AssetUploadSettleInput,
} from './assetUploadContract.ts';
import type { AssetUploadRecoveryRecord } from './assetUploadRecoveryJournal.ts';
import { accountScope, fileExt, mimeType } from './assetUploadShapes.ts';

/**
 * The common form that `bind` produces for new uploads and for settling earlier ones. The size
 * comes from the bytes in the first case and from the caller in the second.
 */
export interface UploadRequest {
  scope: UploadScope;
  assetId: string;
  sizeBytes: number;
  mimeType: string;
  fileExt: string;
  /** Without them, the local file is read. */
  buffer?: Uint8Array;
  recoveryIdentity?: AssetUploadRecoveryIdentity;
  onProgress?: AssetUploadProgressHandler;
}

/** The account scope of a signed-in user. */
export type UploadScope = Readonly<z.output<typeof accountScope>>;

/**
 * Applied to a declared size and, through `buffer`, to the length of given bytes. Empty content is
 * therefore refused in both.
 */
const sizeBytes = wholeNumber(1, MAX_ASSET_BYTES);
const buffer = z.instanceof(Uint8Array).refine(({ length }) => sizeBytes.safeParse(length).success);
/**
 * The three ids are given together or not at all, since a repeated step must reuse the id it was
 * first sent with.
 */
const recoveryIdentity = z.strictObject({ writeId: uuid, beginRequestId: uuid, finalizeRequestId: uuid });
/**
 * The account scope is accepted unchecked here, because `bind` reads it later. A bad scope is thus
 * reported as a changed account and not as invalid input.
 */
const common = {
  expectedUserId: uuid,
  expectedAccountScope: anyValue,
  assetId: sha256Hex,
  mimeType,
  fileExt,
  onProgress: z.custom<AssetUploadProgressHandler>((handler) => typeof handler === 'function').optional(),
};
/**
 * A new upload must bring its bytes but may leave out the ids. Settling is the reverse: ids and
 * size are required, the bytes are optional.
 */
const uploadInput = z.strictObject({ ...common, buffer, recoveryIdentity: recoveryIdentity.optional() });
const settleInput = z.strictObject({ ...common, buffer: buffer.optional(), recoveryIdentity, sizeBytes });

/**
 * The size is measured, never accepted: the strict schema refuses an input that has its own
 * `sizeBytes`.
 */
export async function readUploadInput(input: AssetUploadInput) {
  const parsed = uploadInput.safeParse(input);
  if (!parsed.success) throw codedError('asset_upload_server_input_invalid');
  return bind({ ...parsed.data, sizeBytes: parsed.data.buffer.length });
}

export async function readSettleInput(input: AssetUploadSettleInput) {
  const parsed = settleInput.safeParse(input);
  // After a failed parse `data` is undefined, and the empty object keeps the destructuring from
  // throwing before the coded error can.
  const { buffer, sizeBytes } = parsed.data ?? {};
  // Given bytes must have the declared size. Nine bytes declared as ten are refused, although each
  // value is valid alone.
  if (!parsed.success || (buffer && buffer.length !== sizeBytes)) throw codedError('asset_upload_server_input_invalid');
  return bind(parsed.data);
}

/** Returns whether the record belongs to exactly this upload, whose ids the caller has stored. */
export function isRecordOf(record: AssetUploadRecoveryRecord, request: UploadRequest): boolean {
  // Without stored ids, the first comparison sets a UUID against undefined and fails, so `ids` is
  // never read further. The user id and write id aren't compared here, so the caller has to select
  // the record by them.
  const { recoveryIdentity: ids } = request;
  const sameRequests =
    record.beginRequestId === ids?.beginRequestId && record.finalizeRequestId === ids.finalizeRequestId;
  return (
    sameRequests &&
    (['assetId', 'sizeBytes', 'mimeType', 'fileExt'] as const).every((key) => record[key] === request[key])
  );
}

/** Checks that the bytes match the asset id, and that the scope belongs to the expected user. */
async function bind<Given extends { assetId: string; buffer?: Uint8Array; expectedUserId: string }>({
  expectedUserId,
  expectedAccountScope,
  ...upload
}: Given & { expectedAccountScope?: unknown }) {
  // Without a buffer there is nothing to hash yet, so the bytes must be checked when they are
  // loaded.
  if (upload.buffer && (await sha256Of(upload.buffer)) !== upload.assetId) {
    throw codedError('asset_upload_server_checksum_mismatch');
  }
  // The scope replaces both expected values in the result, so later steps can't work with a user
  // id that disagrees with it.
  const scope = readUploadScope(expectedAccountScope);
  if (scope.userId !== expectedUserId) throw codedError('asset_upload_server_account_changed');
  return { ...upload, scope };
}

/**
 * An unreadable scope gets the same code as a scope of another user, so callers have one case to
 * handle.
 */
export function readUploadScope(scope: unknown): UploadScope {
  return readExact(accountScope, scope, () => codedError('asset_upload_server_account_changed'));
}
