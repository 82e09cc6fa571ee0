/**
 * Caches the measured geometry of images. All accounts on this computer share it, and only the disk limits remove it.
 */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { GeometrySaved, StoredGeometry } from '../../../../shared/vision/caches.ts';
import { type CacheEntry, type CacheFolderOptions, openEntry } from './cacheEntry.ts';
import {
  type CacheGeneration,
  type StoreOptions,
  materialVisualizerLocalCacheStore as store,
} from './generationStore.ts';
import {
  buildGeometryDocument,
  GEOMETRY_CACHE_VERSION,
  GEOMETRY_FILE_NAME,
  MAPS_FILE_NAME,
  MAX_MAP_BYTES,
  materializeGeometry,
  normalizeMaps,
  normalizeSourceImageHash,
  readGeometryDocument,
  readSourceImageHash,
  validateMapsMeta,
} from './geometryFormat.ts';
import { readLegacyFile } from './legacyFiles.ts';
import { isPromotionNewer } from './storedFields.ts';

/**
 * With any other `writeMode`, saveGeometry writes a new generation without looking at the stored
 * one.
 */
export const WRITE_MODE_IF_ABSENT = 'if-absent';

const AREA = { code: 'moge2_geometry_cache', name: 'MoGe-2 geometry cache' };
/**
 * The store runs a load and a save as two separate tasks. This second queue joins them for
 * saveGeometry, because otherwise two saves with 'if-absent' could both find nothing and both
 * write.
 */
const changes = createKeyedQueue();

function entryOf(payload: LooseRecord, options: CacheFolderOptions): CacheEntry {
  return openEntry('moge2-geometry', payload, { ...options, area: AREA });
}

/** Returns null if there is no valid geometry for these pixels. */
export async function loadGeometry(
  payload: LooseRecord,
  options: CacheFolderOptions = {},
): Promise<StoredGeometry | null> {
  return load(entryOf(payload, options), normalizeSourceImageHash(payload.expectedSourceImageHash));
}

async function load(entry: CacheEntry, expectedHash: string | null): Promise<StoredGeometry | null> {
  const { assetKey, entryDir } = entry;
  // False is reported first and true only just before the geometry is returned. A miss, a picture
  // that doesn't match and an error therefore all end with false as the last report.
  entry.observe(false);
  const generation = await store.loadLatestGeneration({ entryDir }, storeOptions(entry));
  // The legacy files are read only if the store has no usable generation. They are not copied into
  // the store here, so they are read again on each load until a save succeeds.
  const geometry = generation
    ? materializeGeometry(
        assetKey,
        readGeometryDocument(generation.files?.get(GEOMETRY_FILE_NAME)),
        generation.files?.get(MAPS_FILE_NAME),
      )
    : await loadLegacyGeometry(entry);
  const storedHash = geometry?.sourceImageHash;
  // The hashes must differ and both be known for a refusal. Geometry stored without a hash is
  // returned for any expected hash, and a caller that expects none gets whatever is stored.
  if (!geometry || (storedHash && expectedHash && storedHash !== expectedHash)) return null;
  entry.observe(true);
  return geometry;
}

async function loadLegacyGeometry({ assetKey, root, entryDir }: CacheEntry): Promise<StoredGeometry | null> {
  const bounds = { maxBytes: MAX_MAP_BYTES };
  const document = readGeometryDocument(await readLegacyFile({ root, entryDir, name: GEOMETRY_FILE_NAME }, bounds));
  // The document must be read first, because it tells the exact size the maps file must have.
  // Without valid map details, the maps are not read at all.
  const maps = validateMapsMeta(document);
  if (!maps) return null;
  const bytes = await readLegacyFile(
    { root, entryDir, name: MAPS_FILE_NAME },
    { ...bounds, exactBytes: maps.byteLength },
  );
  return materializeGeometry(assetKey, document, bytes);
}

export async function saveGeometry(payload: LooseRecord, options: CacheFolderOptions = {}): Promise<GeometrySaved> {
  const entry = entryOf(payload, options);
  const { assetKey, entryDir } = entry;
  const sourceImageHash = normalizeSourceImageHash(payload.sourceImageHash);
  const maps = normalizeMaps(payload.maps, payload.geometry);
  return changes.run(entryDir, async () => {
    entry.observe(false);
    if (payload.writeMode === WRITE_MODE_IF_ABSENT) {
      // No hash is expected here, so geometry of another picture is found as well. The next lines
      // need it to decide whether it may be replaced.
      const stored = await load(entry, null);
      const isOtherPicture = sourceImageHash !== null && sourceImageHash !== stored?.sourceImageHash;
      // Stored geometry gives way only if the new picture has a known and different hash and
      // isPromotionNewer also accepts the two times. With the same hash, or without a new one, the
      // stored geometry stays and the save is skipped.
      const isReplaced = isOtherPicture && isPromotionNewer(payload.promotionSourceSavedAt, stored?.savedAt);
      if (stored && !isReplaced) {
        return { ok: true, assetKey, cacheDir: entryDir, skipped: true, reason: 'existing-cache' };
      }
    }
    const { document, mapsBuffer } = buildGeometryDocument({
      assetKey,
      geometry: payload.geometry,
      maps,
      sourceImageHash,
    });
    // Both files go into one generation and are published together, so a load can't combine a new
    // document with older maps.
    const { generationDir } = await store.saveGeneration(
      {
        entryDir,
        files: [
          { path: GEOMETRY_FILE_NAME, json: document },
          { path: MAPS_FILE_NAME, data: mapsBuffer },
        ],
        metadata: {
          assetKey,
          cacheType: 'moge2-geometry',
          sourceImageHash,
          usable: true,
          version: GEOMETRY_CACHE_VERSION,
        },
      },
      storeOptions(entry),
    );
    entry.observe(true);
    return {
      ok: true,
      assetKey,
      cacheDir: entryDir,
      generationDir,
      height: maps.height,
      mapsByteLength: mapsBuffer.length,
      savedAt: document.savedAt,
      skipped: false,
      width: maps.width,
    };
  });
}

/**
 * Loading and saving use the same options, so what counts as usable is the same for both. When old
 * generations are removed, only the small document is read for validation, and the maps file is
 * just verified.
 */
function storeOptions({ assetKey, root }: CacheEntry): StoreOptions {
  return {
    allowedRootDir: root,
    maxFileBytes: MAX_MAP_BYTES,
    maxFiles: 2,
    maxGenerationBytes: 2 * MAX_MAP_BYTES,
    pruneValidationPayloadPaths: [GEOMETRY_FILE_NAME],
    validateGeneration: (generation) => isUsable(generation, assetKey),
  };
}

/**
 * The metadata, the document and the manifest must all agree about the same asset. The cheap
 * metadata checks come first, and the document is parsed only if they pass.
 */
function isUsable({ manifest, files: contents }: CacheGeneration, assetKey: string): boolean {
  const metadata = recordOf(manifest.metadata);
  // An undefined result refuses the generation. Any other result must equal the hash in the
  // document below, so the two places can't name different pictures.
  const hash = readSourceImageHash(metadata.sourceImageHash);
  const isOurs = metadata.cacheType === 'moge2-geometry' && metadata.assetKey === assetKey && metadata.usable === true;
  if (!isOurs || metadata.version !== GEOMETRY_CACHE_VERSION || hash === undefined) return false;
  if (!contents) return true;
  const document = readGeometryDocument(contents.get(GEOMETRY_FILE_NAME));
  const maps = validateMapsMeta(document);
  const isSame = document?.version === GEOMETRY_CACHE_VERSION && document.assetKey === assetKey;
  if (!maps || !isSame || readSourceImageHash(document.sourceImageHash) !== hash) return false;
  // The size comes from the manifest and not from the contents, because the maps are not loaded
  // while old generations are removed. If the manifest lists no maps file, the comparison fails
  // and the generation is unusable.
  return manifest.files.find(({ path }) => path === MAPS_FILE_NAME)?.byteLength === maps.byteLength;
}
