/**
 * Caches the surfaces that the scene analysis found in an image, with their masks. All accounts on this computer share
 * them.
 */
import { fileURLToPath } from 'node:url';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type {
  AnalysisHit,
  AnalysisSaved,
  CacheCleared,
  CacheMiss,
  LoadedAnalysisElement,
} from '../../../../shared/vision/caches.ts';
import { durableFiles } from '../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import {
  ANALYSIS_CACHE_STATE,
  ANALYSIS_CACHE_VERSION,
  ANALYSIS_FILE_NAME,
  type AnalysisDocument,
  elementIdOf,
  type IncompleteReason,
  MAX_MASK_BYTES,
  maskFileNameOf,
  readAnalysisDocument,
  type StoredElement,
  sanitizeAnalysisElement,
  sanitizeMaskFileName,
} from './analysisFormat.ts';
import { type CacheEntry, type CacheFolderOptions, openEntry, typeRootOf } from './cacheEntry.ts';
import { GENERATIONS_DIR_NAME } from './generationFormat.ts';
import {
  type CacheGeneration,
  type StoreOptions,
  materialVisualizerLocalCacheStore as store,
} from './generationStore.ts';
import { readLegacyFile } from './legacyFiles.ts';
import { isBelow } from './paths.ts';
import { isPromotionNewer, maskBytesOf, parseJson } from './storedFields.ts';

const AREA = { code: 'analysis_cache', name: 'analysis cache' };
/**
 * The limits work together: 32 masks of the full 8 MiB already reach the 256 MiB of a generation,
 * so 512 files are possible only with smaller masks.
 */
const LIMITS = { maxFileBytes: MAX_MASK_BYTES, maxFiles: 512, maxGenerationBytes: 256 * 1024 * 1024 };
/**
 * Saves and clears of one entry wait for each other here, keyed by its folder. Loads do not wait.
 */
const changes = createKeyedQueue();

/** Returns null if there is no such file. */
type ReadMask = (name: string) => Promise<Uint8Array | null>;

function entryOf(payload: LooseRecord, options: CacheFolderOptions): CacheEntry {
  return openEntry('auto-analysis', payload, { ...options, area: AREA });
}

export async function loadAnalysis(
  payload: LooseRecord,
  options: CacheFolderOptions = {},
): Promise<AnalysisHit | CacheMiss> {
  return load(entryOf(payload, options));
}

async function load(entry: CacheEntry): Promise<AnalysisHit | CacheMiss> {
  // Reported as false before the search and as true only after a hit, so false remains the last
  // report if the search misses or throws.
  entry.observe(false);
  const found = await findAnalysis(entry);
  if (typeof found === 'string') return { ok: true, assetKey: entry.assetKey, cacheHit: false, reason: found };
  entry.observe(true);
  return found;
}

/** Returns the analysis, or the reason why there is none. */
async function findAnalysis(entry: CacheEntry): Promise<AnalysisHit | string> {
  const { assetKey, root, entryDir } = entry;
  // The order matters: first the latest generation that passes isUsable, then the older single
  // file, and only then a generation that did not pass, to learn the reason.
  const usable = await store.loadLatestGeneration({ entryDir }, storeOptions(entry));
  if (usable) return readGeneration(usable, assetKey);
  const readLegacy: ReadMask = (name) => readLegacyFile({ root, entryDir, name }, { maxBytes: MAX_MASK_BYTES });
  const legacy = await readLegacy(ANALYSIS_FILE_NAME);
  // Once the legacy file exists, it decides the result. If it can't be used, its own reason is
  // returned and the generations are not looked at again.
  if (legacy) return materialize(parseJson(legacy), assetKey, entryDir, readLegacy);
  // Find out why the last result can't be used, for example because masks were missing when it was saved.
  const unusable = await store.loadLatestGeneration({ entryDir }, { ...LIMITS, allowedRootDir: root });
  // Without validateGeneration, a rejected generation is returned too. If it was saved without a
  // mask, its document is marked incomplete and this gives "missing_mask_bytes".
  if (unusable) return readGeneration(unusable, assetKey);
  return (await files.exists(files.join(entryDir, GENERATIONS_DIR_NAME))) ? 'damaged_generation' : 'missing';
}

function readGeneration({ generationDir, files: contents }: CacheGeneration, assetKey: string) {
  // Masks come from the contents that were loaded with the generation, not from a second read of
  // the disk.
  const readMask: ReadMask = async (name) => contents?.get(name) ?? null;
  return materialize(parseJson(contents?.get(ANALYSIS_FILE_NAME)), assetKey, generationDir, readMask);
}

/** Returns the loaded analysis, or the reason why it can't be used. */
async function materialize(
  document: unknown,
  assetKey: string,
  cacheDir: string,
  readMask: ReadMask,
): Promise<AnalysisHit | string> {
  const stored = readAnalysisDocument(document, assetKey);
  if (typeof stored === 'string') return stored;
  const elements: LoadedAnalysisElement[] = [];
  for (const [index, value] of stored.entries()) {
    // The stored mask name is cut to its last segment and must match the pattern, so
    // "../x/mask-a.png" is looked up as "mask-a.png" in the cache's own folder.
    const element = sanitizeAnalysisElement(value, index, sanitizeMaskFileName(recordOf(value).maskFile));
    // One unusable element rejects the whole analysis. A shortened list would otherwise look like
    // a complete result.
    if (!element) return 'invalid_elements';
    const loaded = await loadElement(element, cacheDir, readMask);
    if (typeof loaded === 'string') return loaded;
    elements.push(loaded);
  }
  // The state is derived from the elements that were loaded, because a stored document may lack
  // one. An analysis without surfaces is still a hit.
  return {
    ok: true,
    assetKey,
    cacheDir,
    cacheHit: true,
    cacheState: elements.length ? ANALYSIS_CACHE_STATE.COMPLETE_WITH_MASKS : ANALYSIS_CACHE_STATE.COMPLETE_EMPTY,
    elements,
    savedAt: textOf(recordOf(document).savedAt) || null,
  };
}

async function loadElement(
  { maskFile, ...element }: StoredElement,
  folder: string,
  readMask: ReadMask,
): Promise<LoadedAnalysisElement | string> {
  // The pin is given in three forms: a pin at x 500 and y 250 appears as pin_position, as a
  // separate copy in coord, and as x and y on the element itself.
  const placed = { ...element, coord: { ...element.pin_position }, ...element.pin_position };
  // An element that was stored as having no mask is valid. One that has neither this mark nor a
  // mask file makes the analysis unusable.
  if (element.maskUnavailable) return { ...placed, isMaskAvailable: false, maskUrl: null };
  if (!maskFile) return 'missing_mask_reference';
  const bytes = await readMask(maskFile);
  if (!bytes?.length) return 'missing_mask_file';
  const maskUrl = files.toFileUrl(files.join(folder, maskFile));
  // The bytes are copied, so a caller that changes them does not change the contents they were
  // read from.
  return {
    ...placed,
    isMaskAvailable: true,
    maskBytes: new Uint8Array(bytes),
    maskFile,
    maskUrl,
    maskFinalUrl: maskUrl,
    maskMimeType: 'image/png',
  };
}

export async function saveAnalysis(payload: LooseRecord, options: CacheFolderOptions = {}): Promise<AnalysisSaved> {
  const entry = entryOf(payload, options);
  // The whole save is queued, not just the write, so that no other save or clear can come between
  // the comparison with the stored result and its replacement.
  return changes.run(entry.entryDir, () => save(payload, entry));
}

async function save(payload: LooseRecord, entry: CacheEntry): Promise<AnalysisSaved> {
  const { assetKey, entryDir } = entry;
  if (!Array.isArray(payload.elements)) throw failure('invalid_elements', 'analysis cache elements must be an array.');
  // The presence of the key alone makes this a promotion, even if its value is undefined. A stored
  // result then stays unless isPromotionNewer accepts the new one, and the caller gets the stored
  // elements back with "skipped". If nothing usable is stored, the save goes on as usual.
  if ('promotionSourceSavedAt' in payload) {
    const stored = await load(entry);
    if (stored.cacheHit && !isPromotionNewer(payload.promotionSourceSavedAt, stored.savedAt)) {
      return {
        ok: true,
        assetKey,
        cacheDir: stored.cacheDir,
        cacheState: stored.cacheState,
        count: stored.elements.length,
        durable: true,
        elements: stored.elements,
        reason: 'primary_is_newer_or_freshness_unknown',
        savedAt: stored.savedAt,
        skipped: true,
      };
    }
  }
  // The load above may have reported a hit, so this is reset until the new result has been
  // written.
  entry.observe(false);
  const { elements, masks, incompleteReason } = collectElements(payload.elements, payload.masks);
  const savedAt = new Date().toISOString();
  // The number of given elements counts, not of those kept. If 3 are given and all are invalid,
  // the state is incomplete; counting the kept ones would store "no surfaces found" and later
  // loads would accept it.
  const cacheState = payload.elements.length
    ? incompleteReason
      ? ANALYSIS_CACHE_STATE.INCOMPLETE
      : ANALYSIS_CACHE_STATE.COMPLETE_WITH_MASKS
    : ANALYSIS_CACHE_STATE.COMPLETE_EMPTY;
  const document: AnalysisDocument = {
    version: ANALYSIS_CACHE_VERSION,
    assetKey,
    cacheState,
    ...(incompleteReason ? { incompleteReason } : {}),
    savedAt,
    elements,
  };
  // An incomplete result is handed to the store as well, so that a later load can tell why there
  // is no hit. The metadata repeats the key and state because isUsable has to judge a generation
  // whose files are not loaded.
  await store.saveGeneration(
    {
      entryDir,
      files: [{ path: ANALYSIS_FILE_NAME, json: document }, ...masks],
      metadata: { assetKey, cacheState, cacheType: 'auto-analysis' },
    },
    storeOptions(entry),
  );
  entry.observe(true);
  // The folder here is that of the entry, while a load returns the folder of the generation it
  // read. An incomplete result is reported with durable false and its reason, not as an error.
  return {
    ok: true,
    assetKey,
    cacheDir: entryDir,
    cacheState,
    count: elements.length,
    durable: !incompleteReason,
    reason: incompleteReason ?? null,
    savedAt,
  };
}

/**
 * Matches masks to elements and notes the first problem found. It goes on after a problem, so the
 * usable elements and masks are still collected.
 */
function collectElements(given: readonly unknown[], givenMasks: unknown) {
  const masksById = new Map<string, Uint8Array>();
  for (const mask of listOf(givenMasks).map(recordOf)) {
    const [id, bytes] = [textOf(mask.id), readMaskBytes(mask)];
    // If an id occurs twice, the last mask with bytes wins.
    if (id && bytes) masksById.set(id, bytes);
  }
  const elements: StoredElement[] = [];
  const masks: { path: string; data: Uint8Array }[] = [];
  let incompleteReason: IncompleteReason | undefined;
  for (const [index, value] of given.entries()) {
    const input = recordOf(value);
    const id = elementIdOf(input, index);
    // A mask from the separate list goes before bytes in the element itself. An element without an
    // id is matched by its position, so the first one takes the mask named "surface_1".
    const bytes = masksById.get(id) ?? readMaskBytes(input);
    // The position is part of the hash in the name, so two elements with the same id still get
    // different files.
    const maskFile = bytes ? maskFileNameOf(id, index) : null;
    const element = sanitizeAnalysisElement(input, index, maskFile);
    if (!element) incompleteReason ??= 'invalid_elements';
    else {
      elements.push(element);
      // A mask is written only along with an accepted element, so no file is stored that the
      // document does not mention.
      if (bytes && maskFile) masks.push({ path: maskFile, data: bytes });
      else if (!element.maskUnavailable) incompleteReason ??= 'missing_mask_bytes';
    }
  }
  return { elements, masks, incompleteReason };
}

/**
 * Empty bytes count as no mask, but a mask over 8 MiB throws. That ends the whole save before
 * anything is handed to the store; exactly 8 MiB is allowed.
 */
function readMaskBytes({ bytes, maskBytes }: LooseRecord): Uint8Array | null {
  const found = maskBytesOf(bytes ?? maskBytes);
  if (!found?.length) return null;
  if (found.length > MAX_MASK_BYTES) throw failure('mask_too_large', 'analysis mask is too large.');
  return found;
}

export async function clearAnalysis(payload: LooseRecord, options: CacheFolderOptions = {}): Promise<CacheCleared> {
  const { assetKey, entryDir, root } = entryOf(payload, options);
  const { cleared } = await changes.run(entryDir, () => store.clearEntry({ entryDir }, { allowedRootDir: root }));
  return { ok: true, assetKey, cleared };
}

/** Reads a mask by the file URL that a load has returned. Paths outside this cache are refused. */
export async function readMaskFileBytes(payload: LooseRecord, options: CacheFolderOptions = {}) {
  // URL.parse returns null for a malformed address instead of throwing, so the coded error below
  // can be used.
  const address = URL.parse(textOf(payload.url ?? payload.fileUrl ?? payload.maskUrl));
  if (!address) throw failure('file_url_invalid', 'cache mask file URL is invalid.');
  if (address.protocol !== 'file:') throw failure('file_url_required', 'cache mask must be a file URL.');
  // Percent escapes are decoded here, so the checks that follow see the actual path.
  const path = fileURLToPath(address);
  // This looks only at the last segment of the path. The folder is checked separately below.
  if (!sanitizeMaskFileName(path)) throw failure('mask_file_invalid', 'cache mask file name is invalid.');
  const root = options.cacheRootDir ?? typeRootOf('auto-analysis');
  const escaped = () => failure('path_escape', 'analysis cache path escaped the cache directory.');
  if (!isBelow(root, path)) throw escaped();
  // lstat does not follow a link, so a link in place of the mask is not a file here and is
  // refused.
  const status = await files.lstat(path);
  if (!status.isFile()) throw failure('mask_not_file', 'cache mask path is not a file.');
  if (status.size > MAX_MASK_BYTES) throw failure('mask_too_large', 'analysis mask is too large.');
  // A folder on the way can itself be a link, which the comparison of the plain paths can't show.
  // The resolved paths are therefore compared too.
  const [realRoot, realPath] = await Promise.all([files.realpath(root), files.realpath(path)]);
  if (!isBelow(realRoot, realPath)) throw escaped();
  const unsafe = 'material_visualizer_analysis_cache_mask_not_file';
  // The limit is passed again because the file can grow after its size was checked. A missing
  // result becomes an empty array and so ends in the error below.
  const bytes = new Uint8Array((await durableFiles.read(path, { unsafe, maxBytes: MAX_MASK_BYTES })) ?? []);
  if (!bytes.length) throw failure('empty_mask_bytes', 'analysis mask is empty.');
  const byteLength = bytes.length;
  const finalUrl = files.toFileUrl(path);
  return { ok: true as const, byteLength, bytes, finalUrl, mimeType: 'image/png', sizeBytes: byteLength };
}

function storeOptions({ assetKey, root }: CacheEntry): StoreOptions {
  const validateGeneration = (generation: CacheGeneration) => isUsable(generation, assetKey);
  return { ...LIMITS, allowedRootDir: root, validateGeneration };
}

/**
 * Applies the same element rules as materialize, so a generation whose contents pass here does not
 * fail there over a missing mask.
 */
function isUsable({ manifest, files: contents }: CacheGeneration, assetKey: string): boolean {
  const metadata = recordOf(manifest.metadata);
  const isOurs = metadata.cacheType === 'auto-analysis' && metadata.assetKey === assetKey;
  if (!isOurs || metadata.cacheState === ANALYSIS_CACHE_STATE.INCOMPLETE) return false;
  // If the files were not loaded, the metadata alone decides.
  if (!contents) return true;
  const elements = readAnalysisDocument(parseJson(contents.get(ANALYSIS_FILE_NAME)), assetKey);
  if (typeof elements === 'string') return false;
  return elements.every((value, index) => {
    const element = sanitizeAnalysisElement(value, index, sanitizeMaskFileName(recordOf(value).maskFile));
    return element && (element.maskUnavailable || Boolean(contents.get(element.maskFile ?? '')?.length));
  });
}

/**
 * Puts the cache's prefix before the code, so "mask_too_large" becomes
 * "material_visualizer_analysis_cache_mask_too_large".
 */
function failure(code: string, text: string): Error {
  return codedError(`material_visualizer_analysis_cache_${code}`, { message: `Vozizora Vavedevodi ${text}` });
}
