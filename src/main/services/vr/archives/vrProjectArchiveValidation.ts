/**
 * The allowed content of a backup (`.vrproj`): the tour as "config.json", and every file of it as "assets/<asset
 * id>/original.<ext>". Backups may come from other people, so all of it is validated.
 */

import { isRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { damagedBackup } from '../../../../shared/vr/exports/damagedBackup.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import { isObject } from '../../../../shared/vr/values.ts';
import { collectImportedProjectAssetIds } from '../projects/vrProjectReferences.ts';

const GiB = 1024 ** 3;
const MiB = 1024 ** 2;

export const VRPROJ_CONFIG_ENTRY = 'config.json';
export const MAX_ARCHIVE_BYTES = 64 * GiB;
export const MAX_ARCHIVE_ENTRIES = 2048;
export const MAX_CONFIG_BYTES = 16 * MiB;
export const MAX_ENTRY_BYTES = GiB;
export const MAX_TOTAL_UNCOMPRESSED_BYTES = 64 * GiB;
/** Images and videos never compress this well, so a higher ratio means a ZIP bomb. */
const MAX_ASSET_COMPRESSION_RATIO = 200;
const MAX_NAME_BYTES = 1024;

const STORED = 0;
const DEFLATED = 8;
const UNIX_FILE_TYPE = 0o170000;
const UNIX_SYMBOLIC_LINK = 0o120000;

/** The description of an entry in the archive's directory. */
export interface DeclaredEntry {
  fileName: string;
  externalFileAttributes: number;
  generalPurposeBitFlag: number;
  compressionMethod: number;
  compressedSize: number;
  uncompressedSize: number;
}

export interface ArchivedAsset {
  assetId: string;
  /** The name in the archive. */
  entry: string;
  /** In lower case, without the dot. */
  extension: string;
}

/** Returns a function that validates the entries of one archive in order, and returns whether an entry is a file. */
export function createEntryCheck(): (entry: DeclaredEntry) => boolean {
  let count = 0;
  let total = 0;
  return (entry) => {
    count += 1;
    if (count > MAX_ARCHIVE_ENTRIES) throw damagedBackup('vrproj_archive_entry_limit_exceeded');
    const { fileName, compressedSize: packed, uncompressedSize: size } = entry;
    const isFolder = checkEntryName(fileName);
    if (((entry.externalFileAttributes >>> 16) & UNIX_FILE_TYPE) === UNIX_SYMBOLIC_LINK) {
      throw damagedBackup('vrproj_archive_symlink_rejected');
    }
    if (entry.generalPurposeBitFlag & 1) throw damagedBackup('vrproj_archive_encrypted_rejected');
    if (entry.compressionMethod !== STORED && entry.compressionMethod !== DEFLATED) {
      throw damagedBackup('vrproj_archive_compression_unsupported');
    }
    if (isFolder) return false;

    const isConfig = fileName === VRPROJ_CONFIG_ENTRY;
    if (size < 1 || size > (isConfig ? MAX_CONFIG_BYTES : MAX_ENTRY_BYTES)) {
      throw damagedBackup('vrproj_archive_entry_size_unsafe');
    }
    if (!isConfig && (packed < 1 || size / packed > MAX_ASSET_COMPRESSION_RATIO)) {
      throw damagedBackup('vrproj_archive_compression_ratio_unsafe');
    }
    total += size;
    if (total > MAX_TOTAL_UNCOMPRESSED_BYTES) throw damagedBackup('vrproj_archive_total_size_unsafe');
    return true;
  };
}

/** Returns whether the name is that of a folder. */
function checkEntryName(name: string): boolean {
  const isFolder = name.endsWith('/');
  const parts = (isFolder ? name.slice(0, -1) : name).split('/');
  const isUnsafe =
    /[\0\\]|^[a-z]:/i.test(name) ||
    Buffer.byteLength(name) > MAX_NAME_BYTES ||
    parts.some((part) => part === '' || part === '.' || part === '..');
  if (isUnsafe) throw damagedBackup('vrproj_zip_entry_path_invalid');
  if (isFolder && !/^assets\/(?:[\w-]+\/)?$/.test(name))
    throw damagedBackup('vrproj_unexpected_entry', { entry: name });
  return isFolder;
}

/**
 * Returns the tour of an archive and the location of its files. `entries` are the names of all files in the archive.
 */
export function validateVrProjectArchivePayload({ config, entries }: { config: unknown; entries: readonly string[] }): {
  project: VrProject;
  assets: ArchivedAsset[];
} {
  if (!isRecord(config)) throw damagedBackup('vrproj_config_invalid');
  if (!recordOf(config).id) throw damagedBackup('vrproj_config_project_id_missing');
  const filesOfAssets = new Map<string, ArchivedAsset[]>();
  for (const entry of entries.filter((name) => name !== VRPROJ_CONFIG_ENTRY)) {
    if (!entry.startsWith('assets/')) throw damagedBackup('vrproj_unexpected_entry', { entry });
    const [, assetId = '', extension = ''] = /^assets\/([^/]+)\/original\.([a-z0-9]+)$/i.exec(entry) ?? [];
    const key = assetId.toLowerCase();
    filesOfAssets.set(key, [...(filesOfAssets.get(key) ?? []), { assetId, entry, extension: extension.toLowerCase() }]);
  }

  const project = normalizeVrProject(config);
  if (!project?.id) throw damagedBackup('vrproj_config_invalid');
  const assets = collectImportedProjectAssetIds(project).map((assetId) => {
    const [file, ...others] = filesOfAssets.get(assetId.toLowerCase()) ?? [];
    if (!file) throw damagedBackup('vrproj_asset_missing', { entry: assetId });
    if (others.length > 0) throw damagedBackup('vrproj_asset_duplicate', { entry: assetId });
    return { ...file, assetId };
  });
  const claimed = new Set(assets.map(({ entry }) => entry));
  const unclaimed = [...filesOfAssets.values()].flat().find(({ entry }) => !claimed.has(entry));
  if (unclaimed) throw damagedBackup('vrproj_unexpected_asset_entry', { entry: unclaimed.entry });
  return { project, assets };
}

export interface ExpectedIntegrity {
  sha256?: string;
  bytes?: number;
}

/** Returns the sizes and checksums in the tour itself, by asset id. */
export function collectExpectedAssetIntegrity(
  value: unknown,
  found = new Map<string, ExpectedIntegrity>(),
): ReadonlyMap<string, ExpectedIntegrity> {
  if (!isObject(value)) return found;
  const assetId = typeof value.assetId === 'string' ? value.assetId.trim() : '';
  if (assetId) {
    const known = found.get(assetId) ?? {};
    const stated: ExpectedIntegrity = {
      ...(/^[0-9a-f]{64}$/i.test(String(value.sha256)) && { sha256: String(value.sha256).toLowerCase() }),
      ...(Number.isSafeInteger(value.bytes) && Number(value.bytes) > 0 && { bytes: Number(value.bytes) }),
    };
    const merged = { ...stated, ...known };
    if ({ ...merged, ...stated }.sha256 !== merged.sha256 || { ...merged, ...stated }.bytes !== merged.bytes) {
      throw damagedBackup('vrproj_asset_integrity_conflict', { entry: assetId });
    }
    found.set(assetId, merged);
  }
  for (const member of Object.values(value)) collectExpectedAssetIntegrity(member, found);
  return found;
}
