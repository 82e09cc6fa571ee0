/** Where the entry of a picture is stored, and the report of its use to the disk limits. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { getMaterialVisualizerCacheRoot, materialVisualizerLocalCacheBudget } from './cacheBudget.ts';
import { type CacheType, TYPE_CONFIGS } from './cacheScan.ts';
import { safeSegment, sha256Text } from './storedFields.ts';

const MAX_ASSET_KEY_LENGTH = 512;

/** For a folder of its own, in tests. The disk limits are not applied to it. */
export interface CacheFolderOptions {
  cacheRootDir?: string;
}

export interface CacheArea {
  /** Of the error codes. */
  code: string;
  /** Of the messages. */
  name: string;
}

export interface CacheEntry {
  assetKey: string;
  root: string;
  entryDir: string;
  /** Protects the entry from being removed. Call it before the work on the entry, and with `touch` after a use. */
  observe(touch: boolean): void;
}

/** `folders` lie between the folder of the cache type and the entry. */
export function openEntry(
  cacheType: CacheType,
  payload: LooseRecord,
  { area, folders = [], cacheRootDir }: CacheFolderOptions & { area: CacheArea; folders?: readonly string[] },
): CacheEntry {
  const assetKey = normalizeAssetKey(payload.assetKey, area);
  const root = cacheRootDir ?? files.join(typeRootOf(cacheType), ...folders);
  const entryDir = files.join(root, entryNameOf(assetKey));
  return {
    assetKey,
    root,
    entryDir,
    observe(touch) {
      if (cacheRootDir === undefined) materialVisualizerLocalCacheBudget.observeEntry({ cacheType, entryDir, touch });
    },
  };
}

export function typeRootOf(cacheType: CacheType): string {
  return files.join(getMaterialVisualizerCacheRoot(), TYPE_CONFIGS[cacheType].rootName);
}

/** The key names a picture. The page chooses it, and it is compared exactly. */
function normalizeAssetKey(value: unknown, { code, name }: CacheArea): string {
  const key = String(value || '').trim();
  const refuse = (reason: string, text: string) =>
    codedError(`material_visualizer_${code}_${reason}`, {
      message: `Vozizora Vavedevodi ${name} assetKey ${text}`,
    });
  if (!key) throw refuse('missing_asset_key', 'is required.');
  if (key.length > MAX_ASSET_KEY_LENGTH) throw refuse('asset_key_too_long', 'is too long.');
  return key;
}

/** A readable beginning, and a hash that tells apart keys with the same one. */
function entryNameOf(assetKey: string): string {
  return `${safeSegment(assetKey, 96) || 'asset'}-${sha256Text(assetKey).slice(0, 16)}`;
}
