/**
 * Persists every personal upload before each remote step until it has ended. After a crash, a quit or a lost answer, it
 * can therefore be completed with the same ids.
 */
import { z } from 'zod';
import { ACCOUNT_WRITE_LEASE_RELEASE_REASONS } from '../../../../../shared/constants/writeLeases.ts';
import { MAX_ASSET_BYTES } from '../../../../../shared/limits.ts';
import { canonicalTime, isUuid, sha256Hex, uuid, wholeNumber } from '../../../../../shared/records/shapes.ts';
import { PATHS } from '../../../../utils/appPaths.ts';
import {
  createLeaseRecoveryJournal,
  type LeaseJournalKind,
  type LeaseJournalLocation,
  type LeaseRecoveryJournal,
} from '../../../../utils/leaseRecoveryJournal.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { fileExt, uploadCapability } from './assetUploadShapes.ts';

/**
 * The record schema takes this number as a literal, so a stored record with any other version
 * fails validation. Raise it only together with a way to deal with records that are already on
 * disk.
 */
export const JOURNAL_VERSION = 1;

const version = z.literal(JOURNAL_VERSION);
/**
 * These fields are spread into all three states, and their keys also become the identity keys of
 * `KIND`. A field added here is therefore required in every state and counts as part of the
 * upload's identity.
 */
const upload = {
  userId: uuid,
  writeId: uuid,
  beginRequestId: uuid,
  finalizeRequestId: uuid,
  assetId: sha256Hex,
  checksumSha256: sha256Hex,
  sizeBytes: wholeNumber(1, MAX_ASSET_BYTES),
  mimeType: z.string().regex(/^[a-z0-9][a-z0-9!#$&^_.+-]{0,63}\/[a-z0-9][a-z0-9!#$&^_.+-]{0,63}$/),
  fileExt,
  createdAt: canonicalTime,
};
/**
 * Exists only once the lease has been granted. Because the schemas are strict, a prepared record
 * that carries these fields is refused, as is an acquired record that lacks them.
 */
const grant = { releaseCapability: uploadCapability, expiresAt: canonicalTime };
const releaseReason = z.enum(ACCOUNT_WRITE_LEASE_RELEASE_REASONS);

/**
 * An upload moves from prepared to acquired to releasing, and each state adds fields to the one
 * before. The releasing state stores its reason so that a resumed release sends the same reason
 * again. The final check holds because an asset is named by the SHA-256 of its content, so both
 * fields must contain the same 64 hex digits.
 */
const record = z
  .discriminatedUnion('state', [
    z.strictObject({ version, state: z.literal('prepared'), ...upload }),
    z.strictObject({ version, state: z.literal('acquired'), ...upload, ...grant }),
    z.strictObject({ version, state: z.literal('releasing'), ...upload, ...grant, releaseReason }),
  ])
  .refine(({ assetId, checksumSha256 }) => assetId === checksumSha256);

export type AssetUploadRecoveryRecord = z.output<typeof record>;
export type PreparedUpload = Extract<AssetUploadRecoveryRecord, { state: 'prepared' }>;
export type AcquiredUpload = Extract<AssetUploadRecoveryRecord, { state: 'acquired' }>;
export type ReleasingUpload = Extract<AssetUploadRecoveryRecord, { state: 'releasing' }>;

export type AssetUploadRecoveryJournal = LeaseRecoveryJournal<AssetUploadRecoveryRecord>;

/**
 * Describes this journal to the shared lease journal. The identity keys are derived from `upload`,
 * so the two can't drift apart. `state` and `releaseReason` are in neither key list.
 */
const KIND: LeaseJournalKind<AssetUploadRecoveryRecord> = {
  folderName: 'asset-upload-recovery',
  record,
  identityKeys: ['version', ...Object.keys(upload)],
  grantKeys: ['releaseCapability', 'expiresAt'],
  codes: {
    baseInvalid: 'asset_upload_recovery_base_invalid',
    invalid: 'asset_upload_recovery_journal_invalid',
    directoryUnsafe: 'asset_upload_recovery_directory_unsafe',
    userInvalid: 'asset_upload_recovery_user_invalid',
    pathInvalid: 'asset_upload_recovery_path_invalid',
    fileUnsafe: 'asset_upload_recovery_file_unsafe',
    corrupt: 'asset_upload_recovery_journal_corrupt',
    conflict: 'asset_upload_recovery_journal_conflict',
    transitionInvalid: 'asset_upload_recovery_transition_invalid',
  },
};

export function createAssetUploadRecoveryJournal(place: LeaseJournalLocation): AssetUploadRecoveryJournal {
  return createLeaseRecoveryJournal(KIND, place);
}

/** Returns the program's journal. It is created when it is first needed, because its folder may not exist before. */
export function openAssetUploadRecoveryJournal(): AssetUploadRecoveryJournal {
  return createAssetUploadRecoveryJournal({ userDataDir: userDataFolder() });
}

/** Returns whether an unfinished upload of any account needs the asset's local file. */
export async function isUploadJournaled(assetId: string): Promise<boolean> {
  // Must name the folder that the journal itself uses, so both take the base from `userDataFolder`
  // and the name from `KIND`.
  const folder = files.join(userDataFolder(), KIND.folderName);
  // Without the folder nothing has been journaled, and the result is false. Entries whose names
  // aren't UUIDs don't belong to an account and are skipped.
  const accounts = (await files.exists(folder)) ? (await files.readDir(folder)).filter(isUuid) : [];
  const journal = openAssetUploadRecoveryJournal();
  // If the list of one account can't be read, the whole call rejects. The caller then gets an
  // error and not a false "no longer needed".
  const records = await Promise.all(accounts.map((userId) => journal.list(userId)));
  // The state doesn't matter: even a prepared record counts, because a later recovery may still
  // have to read the file.
  return records.flat().some((record) => record.assetId === assetId);
}

/**
 * The parent of the database folder, so a database in `/data/db` gives `/data`.
 */
function userDataFolder(): string {
  return files.dirname(PATHS.DB_DIR());
}
