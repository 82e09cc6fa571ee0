/*
 * Builds the errors for backups that can't be read, from a fixed list of codes. The list exists at
 * run time and also yields the type of the codes, so both stay the same.
 */
import { type CodedError, codedError } from '../../errors/codedError.ts';

/** The errors for files that are damaged or no backup of a tour. */
export const DAMAGED_BACKUP_CODES = [
  'vrproj_archive_compression_ratio_unsafe',
  'vrproj_archive_compression_unsupported',
  'vrproj_archive_crc_mismatch',
  'vrproj_archive_encrypted_rejected',
  'vrproj_archive_entry_limit_exceeded',
  'vrproj_archive_entry_read_failed',
  'vrproj_archive_entry_size_unsafe',
  'vrproj_archive_file_unsafe',
  'vrproj_archive_symlink_rejected',
  'vrproj_archive_total_size_unsafe',
  'vrproj_asset_duplicate',
  'vrproj_asset_hash_mismatch',
  'vrproj_asset_integrity_conflict',
  'vrproj_asset_missing',
  'vrproj_asset_missing_during_extract',
  'vrproj_asset_size_mismatch',
  'vrproj_config_invalid',
  'vrproj_config_missing',
  'vrproj_config_project_id_missing',
  'vrproj_duplicate_entry',
  'vrproj_invalid_zip',
  'vrproj_unexpected_asset_entry',
  'vrproj_unexpected_entry',
  'vrproj_zip_entry_path_invalid',
] as const;

/**
 * Needs the `as const` above. Without it this would be plain string, and a misspelled code would
 * compile.
 */
type DamagedBackupCode = (typeof DAMAGED_BACKUP_CODES)[number];

/** The name of the damaged entry follows the code: "vrproj_duplicate_entry:assets/…". */
export function damagedBackup(
  code: DamagedBackupCode,
  { entry, cause }: { entry?: string; cause?: unknown } = {},
): CodedError {
  // Code that compares codes must allow for the suffix after the colon. Without an entry, the code
  // stands alone.
  return codedError(entry === undefined ? code : `${code}:${entry}`, { cause });
}
