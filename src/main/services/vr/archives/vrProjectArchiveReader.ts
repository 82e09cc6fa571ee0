/**
 * Reads a backup in two passes. The first validates the directory and the tour without writing anything. The second
 * extracts the files into the folder of a job, and moves them to the account only after all of them are verified.
 */
import { createHash } from 'node:crypto';
import type { Readable } from 'node:stream';
import { crc32 } from 'node:zlib';
import yauzl from 'yauzl';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { damagedBackup } from '../../../../shared/vr/exports/damagedBackup.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { assertVrAccountFenceCurrent, requireVrAccountContext } from '../account/vrAccountScope.ts';
import { assertAssetId, vrAssetRoot } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { type FileIdentity, fileIdentityOf, openSameFile, sameFileIdentity } from '../assets/fileIdentity.ts';
import { createAssetId } from '../assets/vrImportAssetCopy.ts';
import { writeExportFile } from '../exports/exportFile.ts';
import type { ExportTask } from '../exports/exportTask.ts';
import {
  type ArchiveImportJob,
  type ArchiveImportTarget,
  importStagedAssetPath,
  promoteVrProjectArchiveImport,
} from './vrProjectArchiveJobService.ts';
import {
  type ArchivedAsset,
  collectExpectedAssetIntegrity,
  createEntryCheck,
  type ExpectedIntegrity,
  MAX_ARCHIVE_BYTES,
  MAX_ARCHIVE_ENTRIES,
  MAX_CONFIG_BYTES,
  MAX_ENTRY_BYTES,
  VRPROJ_CONFIG_ENTRY,
  validateVrProjectArchivePayload,
} from './vrProjectArchiveValidation.ts';
import { DISK_SAFETY_BYTES, requireDiskSpace } from './vrProjectArchiveWriter.ts';

/**
 * The first pass produces this and the second pass consumes it. `identity` ties both to the same
 * file on disk, and the order of `assets` matters because restore targets are matched to it by
 * index.
 */
export interface VrProjectArchiveScan {
  readonly filePath: string;
  readonly identity: FileIdentity;
  readonly project: VrProject;
  readonly assets: readonly ArchivedAsset[];
  /** The uncompressed size of all assets. */
  readonly totalBytes: number;
}

type Archive = Pick<VrProjectArchiveScan, 'filePath' | 'identity'>;
/**
 * An entry's content is opened when `read` is called, so a visitor that skips an entry doesn't
 * decompress it.
 */
type Visit = (entry: yauzl.Entry, read: () => Promise<Readable>) => Promise<void>;

/** Error codes of this program and of the file system, which are passed on. Codes of libraries don't help users. */
const TELLING_CODE = /^(?:[a-z]|E[A-Z0-9]+$)/;

/**
 * Takes asset sizes from the zip directory and reads the content of the config alone. `totalBytes`
 * is therefore a declared size, which `verified` compares with the real one during extraction.
 */
export async function scanVrProjectArchive(filePath: string): Promise<VrProjectArchiveScan> {
  // `lstat` doesn't follow symbolic links, so a link fails the `isFile` test even if it points to
  // a valid backup.
  const status = await files.lstat(filePath);
  if (!status.isFile() || status.size < 1 || status.size > MAX_ARCHIVE_BYTES) {
    throw damagedBackup('vrproj_archive_file_unsafe');
  }
  const archive = { filePath, identity: fileIdentityOf(status) };
  const sizes = new Map<string, number>();
  let config: Buffer | null = null;
  await visitArchiveEntries(archive, async (entry, read) => {
    const { fileName, uncompressedSize } = entry;
    // The map also serves as the list of names seen. A second entry with the same name would
    // overwrite the first one's size, and it would be unclear which content belongs to the tour.
    if (sizes.has(fileName)) throw damagedBackup('vrproj_duplicate_entry', { entry: fileName });
    sizes.set(fileName, uncompressedSize);
    if (fileName === VRPROJ_CONFIG_ENTRY) config = await readConfig(entry, await read());
  });
  if (!config) throw damagedBackup('vrproj_config_missing');
  // Validation waits for the end of the pass because the config may come after the assets, and the
  // complete list of names is needed.
  const { project, assets } = validateVrProjectArchivePayload({
    config: parseConfig(config),
    entries: [...sizes.keys()],
  });
  const totalBytes = assets.reduce((sum, { entry }) => sum + (sizes.get(entry) ?? 0), 0);
  return { ...archive, project, assets, totalBytes };
}

/** Gives the files new ids, so that a restore never changes an existing tour. */
export function createImportTargets({ assets }: VrProjectArchiveScan): ArchiveImportTarget[] {
  // Keep one target per asset in the same order: the extraction pairs `archive.assets[i]` with
  // `job.targets[i]`.
  return assets.map(({ assetId, extension }) => ({
    sourceAssetId: assertAssetId(assetId),
    targetAssetId: createAssetId(),
    extension,
  }));
}

export async function requireImportDiskCapacity({ totalBytes }: VrProjectArchiveScan): Promise<void> {
  // Creates the folder first, so that the disk check gets an existing path even in an account
  // without assets.
  await files.ensureDir(vrAssetRoot());
  await requireDiskSpace(vrAssetRoot(), totalBytes + DISK_SAFETY_BYTES, 'vrproj_import_disk_space_insufficient');
}

/**
 * Stages each asset in the job's folder and moves them all at the end. An error before the move
 * leaves the account's assets unchanged, and the job runner then undoes the rest.
 */
export async function extractVrProjectArchiveAssets(
  archive: VrProjectArchiveScan,
  job: ArchiveImportJob,
  task: ExportTask,
): Promise<void> {
  task.begin(archive.totalBytes);
  const expected = collectExpectedAssetIntegrity(archive.project);
  const wanted = new Map(archive.assets.map(({ entry }, index) => [entry, job.targets[index]]));
  await visitArchiveEntries(archive, async (entry, read) => {
    const target = wanted.get(entry.fileName);
    // The config and other entries that are not assets of the tour end here, unread.
    if (!target) return;
    const path = importStagedAssetPath(job, target);
    await files.ensureDir(files.dirname(path));
    // Nothing is read yet: `verified` is a generator that runs while `writeExportFile` pulls from
    // it, and its errors surface there. Without recorded integrity data, the empty object leaves
    // the zip's own size and CRC as the checks.
    const content = verified(entry, await read(), expected.get(target.sourceAssetId) ?? {}, task);
    await writeExportFile(path, content, { maxBytes: MAX_ENTRY_BYTES });
    // Removed after the write succeeded, so what remains in the map after the pass is what the
    // archive failed to deliver.
    wanted.delete(entry.fileName);
  });
  if (wanted.size > 0) throw damagedBackup('vrproj_asset_missing_during_extract');
  await promoteVrProjectArchiveImport(job);
}

/** Visits the files in order. Each pass validates all entries again, because the archive may have changed. */
async function visitArchiveEntries({ filePath, identity }: Archive, visit: Visit): Promise<void> {
  const changed = () => codedError('vrproj_archive_changed');
  const handle = await openSameFile(filePath, identity, changed);
  try {
    // Lazy reading lets one visit finish before the next entry is fetched. With `autoClose` off,
    // the descriptor stays owned by `handle` and is closed once, in the `finally` block.
    const zip = await yauzl.fromFdPromise(handle.fd, { lazyEntries: true, autoClose: false, strictFileNames: true });
    if (zip.entryCount > MAX_ARCHIVE_ENTRIES) throw damagedBackup('vrproj_archive_entry_limit_exceeded');
    const isFile = createEntryCheck();
    for await (const entry of zip.eachEntry()) {
      if (isFile(entry)) await visit(entry, () => openEntry(zip, entry));
    }
  } catch (cause) {
    // For example, `vrproj_duplicate_entry` and `ENOSPC` pass unchanged, while `Z_DATA_ERROR`,
    // `ERR_INVALID_ARG_TYPE` (the underscores don't match) or an error without a code becomes
    // `vrproj_invalid_zip`.
    throw TELLING_CODE.test(codeOf(cause) ?? '') ? cause : damagedBackup('vrproj_invalid_zip', { cause });
  } finally {
    await handle.close();
  }
  // Looks at the path again after a successful pass, to notice a file that was changed or replaced
  // while it was being read.
  if (!sameFileIdentity(await files.lstat(filePath), identity)) throw changed();
}

async function openEntry(zip: yauzl.ZipFile, entry: yauzl.Entry): Promise<Readable> {
  return zip.openReadStreamPromise(entry).catch((cause) => {
    throw damagedBackup('vrproj_archive_entry_read_failed', { cause });
  });
}

async function readConfig({ crc32: expectedCrc }: yauzl.Entry, content: Readable): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const bytes of content) {
    size += bytes.length;
    // Counts the bytes that really arrive, not the declared size, and stops before the piece that
    // exceeds the limit is kept in memory.
    if (size > MAX_CONFIG_BYTES) throw damagedBackup('vrproj_archive_entry_size_unsafe');
    pieces.push(bytes);
  }
  const config = Buffer.concat(pieces);
  if (crc32(config) !== expectedCrc) throw damagedBackup('vrproj_archive_crc_mismatch');
  return config;
}

function parseConfig(config: Buffer): unknown {
  try {
    return JSON.parse(config.toString('utf8'));
  } catch (cause) {
    throw damagedBackup('vrproj_config_invalid', { cause });
  }
}

/**
 * Passes the pieces through while measuring them. The verdict comes after the last piece, when the
 * staged file has already received all its bytes, which is why files are moved to the account
 * later.
 */
async function* verified(entry: yauzl.Entry, content: Readable, expected: ExpectedIntegrity, task: ExportTask) {
  const { fence } = requireVrAccountContext();
  const hash = createHash('sha256');
  let size = 0;
  let crc = 0;
  for await (const bytes of content) {
    // Checked for every piece, so that a long extraction stops soon after the account changes.
    assertVrAccountFenceCurrent(fence);
    task.advance(bytes.length);
    hash.update(bytes);
    // Passing the previous value continues the checksum: the result equals the CRC of all pieces
    // joined together.
    crc = crc32(bytes, crc);
    size += bytes.length;
    yield bytes;
  }
  // If the tour records no size, `size` is compared with itself and passes. With 1000 bytes
  // declared and received but 1200 recorded, the asset is rejected.
  if (size !== entry.uncompressedSize || size !== (expected.bytes ?? size)) {
    throw damagedBackup('vrproj_asset_size_mismatch');
  }
  if (crc !== entry.crc32) throw damagedBackup('vrproj_archive_crc_mismatch');
  if (expected.sha256 !== undefined && hash.digest('hex') !== expected.sha256) {
    throw damagedBackup('vrproj_asset_hash_mismatch');
  }
}
