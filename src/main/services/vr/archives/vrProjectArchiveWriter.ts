/** Writes a tour with all its files to one archive. Each file is hashed and verified while it is copied. */
import { createHash } from 'node:crypto';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { type ZipStreamEntry, zipStream } from '../../storage/zipStream.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { type FileIdentity, fileIdentityOf, sameFileIdentity } from '../assets/fileIdentity.ts';
import { readExportFile, writeExportFile } from '../exports/exportFile.ts';
import type { ExportTask } from '../exports/exportTask.ts';
import {
  collectExpectedAssetIntegrity,
  type ExpectedIntegrity,
  MAX_ARCHIVE_BYTES,
  MAX_ARCHIVE_ENTRIES,
  MAX_CONFIG_BYTES,
  MAX_ENTRY_BYTES,
  VRPROJ_CONFIG_ENTRY,
} from './vrProjectArchiveValidation.ts';

export interface ExportedAsset {
  assetId: string;
  /** The name in the archive. */
  entry: string;
  sourcePath: string;
}

/**
 * The state noted before copying starts. The size limits, the progress total and the final check
 * for changes all rely on it.
 */
interface CapturedSource extends ExportedAsset {
  identity: FileIdentity;
  modified: Date;
}

/** The reserved size for the archive's headers. */
const MAX_EXPORT_ARCHIVE_OVERHEAD_BYTES = 32 * 1024 ** 2;
/**
 * 64 GiB minus 32 MiB leaves 65,504 MiB for the config and the assets together.
 */
export const MAX_EXPORT_PAYLOAD_BYTES = MAX_ARCHIVE_BYTES - MAX_EXPORT_ARCHIVE_OVERHEAD_BYTES;
/** Free space that must remain on the disk for the system and other programs. */
export const DISK_SAFETY_BYTES = 256 * 1024 ** 2;

/** `filePath` must not exist yet. If this fails, the calling job deletes the incomplete file. */
export async function writeVrProjectArchive({
  filePath,
  project,
  assets,
  task,
}: {
  filePath: string;
  project: VrProject;
  assets: readonly ExportedAsset[];
  task: ExportTask;
}): Promise<{ filePath: string; size: number; assetCount: number }> {
  const config = Buffer.from(JSON.stringify(project, null, 2));
  if (config.length > MAX_CONFIG_BYTES) throw codedError('vrproj_config_too_large');
  // The config takes one entry itself, so at most 2047 assets fit under the limit of 2048.
  if (assets.length >= MAX_ARCHIVE_ENTRIES) throw codedError('vrproj_archive_entry_limit_exceeded');
  const expected = collectExpectedAssetIntegrity(project);
  const sources: CapturedSource[] = [];
  // Every source is checked before the archive is created, so an unusable file or a lack of space
  // ends the export without any output.
  for (const asset of assets) sources.push(await captureExportAssetSource(asset));

  const assetBytes = sources.reduce((sum, { identity }) => sum + identity.size, 0);
  const total = config.length + assetBytes;
  if (total > MAX_EXPORT_PAYLOAD_BYTES) throw codedError('vrproj_archive_total_size_unsafe');
  // For a payload of 1 GiB this asks for 1024 + 32 + 256 = 1312 MiB of free space.
  const needed = total + MAX_EXPORT_ARCHIVE_OVERHEAD_BYTES + DISK_SAFETY_BYTES;
  await requireDiskSpace(files.dirname(filePath), needed, 'vrproj_export_disk_space_insufficient');

  // Progress counts asset bytes only, since the config never advances the task.
  task.begin(assetBytes);
  const entries: ZipStreamEntry[] = [
    { name: VRPROJ_CONFIG_ENTRY, deflate: { level: 6 }, read: () => onePiece(config) },
    ...sources.map((source) => ({
      name: source.entry,
      modified: source.modified,
      read: () => readVerified(source, expected.get(source.assetId) ?? {}, task),
    })),
  ];
  const { size } = await writeExportFile(filePath, zipStream(entries), { maxBytes: MAX_ARCHIVE_BYTES });
  // Catches what reading alone can't: a file rewritten with the same size, for which the tour
  // states no checksum, still differs in its times or inode.
  for (const { sourcePath, identity } of sources) {
    if (!sameFileIdentity(await files.lstat(sourcePath), identity)) throw codedError('vrproj_export_asset_changed');
  }
  return { filePath, size, assetCount: assets.length };
}

/**
 * `insufficient` is the error code to throw when space is short, so that each caller can report
 * its own.
 */
export async function requireDiskSpace(folder: string, bytes: number, insufficient: string): Promise<void> {
  const disk = await files.statFs(folder);
  if (!disk) throw codedError('vrproj_disk_space_check_unavailable');
  // `bavail` counts blocks, so it is multiplied by the block size: 1,000,000 blocks of 4096 bytes
  // are 4,096,000,000 bytes.
  if (disk.bavail * disk.bsize < bytes) throw codedError(insufficient);
}

async function captureExportAssetSource(asset: ExportedAsset): Promise<CapturedSource> {
  const status = await files.lstat(asset.sourcePath);
  // `lstat` doesn't follow links, so a symbolic link fails `isFile`. Empty files and files over 1
  // GiB are refused here because `createEntryCheck` would reject them when the backup is read.
  const isSafe = status.isFile() && status.size > 0 && status.size <= MAX_ENTRY_BYTES;
  if (!isSafe) throw codedError('vrproj_export_asset_unsafe');
  return { ...asset, identity: fileIdentityOf(status), modified: status.mtime };
}

/** Throws if a file is damaged, because a backup with it could not be restored. */
async function* readVerified({ sourcePath, identity }: CapturedSource, expected: ExpectedIntegrity, task: ExportTask) {
  const hash = createHash('sha256');
  let size = 0;
  for await (const bytes of readExportFile(sourcePath)) {
    task.advance(bytes.length);
    hash.update(bytes);
    size += bytes.length;
    yield bytes;
  }
  // Values that the tour doesn't state are skipped: without `bytes`, the size is compared with
  // itself. The digest is in lower case, as is the expected checksum. This runs only after the
  // last piece was handed on, so a mismatch shows up when the data is already on its way into the
  // archive.
  const isWhole =
    size === identity.size &&
    size === (expected.bytes ?? size) &&
    (expected.sha256 === undefined || hash.digest('hex') === expected.sha256);
  if (!isWhole) throw codedError('vrproj_export_asset_integrity_mismatch');
}

/**
 * Gives the config in memory the same form as a file that is read in pieces.
 */
async function* onePiece(bytes: Uint8Array) {
  yield bytes;
}
