/** Returns the folder of an image's cache entry, with a function that reports its use to the disk limits. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { getMaterialVisualizerCacheRoot, materialVisualizerLocalCacheBudget } from './cacheBudget.ts';
import { type CacheType, TYPE_CONFIGS } from './cacheScan.ts';
import { safeSegment, sha256Text } from './storedFields.ts';

const MAX_ASSET_KEY_LENGTH = 512;

/** Uses a separate folder in tests, to which the disk limits are not applied. */
export interface CacheFolderOptions {
  cacheRootDir?: string;
}

export interface CacheArea {
  /** The prefix of the error codes. */
  code: string;
  /** The name that error messages contain. */
  name: string;
}

export interface CacheEntry {
  assetKey: string;
  root: string;
  entryDir: string;
  /** Protects the entry from removal. Call this before an operation on the entry, and with `touch` after using it. */
  observe(touch: boolean): void;
}

/** `folders` are between the folder of the cache type and the entry. */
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

/** Validates the key of an image. The page chooses it, and it is compared exactly. */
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

/** Combines the readable start of the key with a hash that distinguishes keys with the same start. */
function entryNameOf(assetKey: string): string {
  return `${safeSegment(assetKey, 96) || 'asset'}-${sha256Text(assetKey).slice(0, 16)}`;
}
