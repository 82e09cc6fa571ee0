/** Caches the selections in images on which the user is working, separately for every account. */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { CacheCleared, CacheMiss, MaskDraftHit, MaskDraftSaved } from '../../../../shared/vision/caches.ts';
import { authSessionProvider, userIdOf } from '../../../supabase/auth/authSessionProvider.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { type CacheEntry, type CacheFolderOptions, openEntry, typeRootOf } from './cacheEntry.ts';
import { GENERATIONS_DIR_NAME } from './generationFormat.ts';
import {
  type CacheGeneration,
  type StoreOptions,
  materialVisualizerLocalCacheStore as store,
} from './generationStore.ts';
import { readLegacyFile } from './legacyFiles.ts';
import {
  ALPHA_FILE_NAME,
  buildMaskDraftDocument,
  DRAFT_FILE_NAME,
  MASK_DRAFT_CACHE_VERSION,
  MAX_ALPHA_BYTES,
  MAX_DRAFT_JSON_BYTES,
  materializeMaskDraft,
  readMaskDraftDocument,
  validateMaskDraftMetadata,
} from './maskDraftFormat.ts';
import { isPromotionNewer, sha256Text } from './storedFields.ts';

export const MASK_DRAFT_CACHE_DOMAIN = 'mask-draft';

const AREA = { code: 'mask_draft', name: 'mask draft' };
/**
 * Saves and clears of the same entry run one after another under its `queueKey`. Loads don't enter
 * the queue.
 */
const changes = createKeyedQueue();

/**
 * `userId` selects an account explicitly. If it is missing or blank, the current account is used.
 */
interface MaskDraftOptions extends CacheFolderOptions {
  userId?: string;
}

interface Entry extends CacheEntry {
  /** Includes the account. */
  queueKey: string;
}

/**
 * Determines the account once, so that an account change during an operation can't move the entry to another folder.
 */
function entryOf(payload: LooseRecord, { userId, ...options }: MaskDraftOptions): Entry {
  const accountId = userId?.trim() || currentAccountId();
  // `area` and `folders` come after the spread, so options from a caller can't replace the
  // account's folder.
  const entry = openEntry('mask-draft', payload, { ...options, area: AREA, folders: foldersOf(accountId) });
  // The same asset in two accounts gets two keys, so work in one account doesn't hold up the
  // other.
  return { ...entry, queueKey: `${accountId}:${entry.assetKey}` };
}

/** Includes a user whose session has expired. Their selections would otherwise be missing after they sign in again. */
function currentAccountId(): string {
  const { getCurrentSession, getReauthState } = authSessionProvider;
  // Tries the live session first, then the session waiting for a new sign-in. Without either,
  // drafts go to one shared "anonymous" account.
  return userIdOf(getCurrentSession()) ?? getReauthState()?.userId ?? 'anonymous';
}

function foldersOf(accountId: string): string[] {
  // The hash gives a folder name of fixed form whatever characters the account ID contains.
  // Changing the version or the cut of 24 characters moves the folder, and drafts already stored
  // would no longer be found.
  return [`v${MASK_DRAFT_CACHE_VERSION}`, `account-${sha256Text(accountId).slice(0, 24)}`];
}

/** Returns the folder with all selections of the account. */
export function maskDraftFolderOf(accountId: string): string {
  return files.join(typeRootOf('mask-draft'), ...foldersOf(accountId));
}

export async function loadMaskDraft(
  payload: LooseRecord,
  options: MaskDraftOptions = {},
): Promise<MaskDraftHit | CacheMiss> {
  return load(entryOf(payload, options));
}

/**
 * Tries the latest generation and turns to the older layout only if there is none. It must stay
 * outside the queue: `saveMaskDraft` calls it from inside a queued task, which would otherwise
 * wait for itself.
 */
async function load(entry: Entry): Promise<MaskDraftHit | CacheMiss> {
  const { assetKey, entryDir } = entry;
  // Reported as false first and as true only after a hit, so an error in between leaves the entry
  // marked as not found.
  entry.observe(false);
  const generation = await store.loadLatestGeneration({ entryDir }, storeOptions(entry));
  const found = generation
    ? await materializeMaskDraft(
        assetKey,
        generation.files?.get(DRAFT_FILE_NAME),
        generation.files?.get(ALPHA_FILE_NAME),
      )
    : await loadLegacyMaskDraft(entry);
  // `found` can be a draft, a text with the reason for a miss, or null. Only the draft is an
  // object other than null.
  if (found && typeof found === 'object') {
    entry.observe(true);
    return found;
  }
  // A specific reason takes precedence. Without one, an existing generations folder means that
  // something was stored but none of it is usable; without that folder the draft is simply
  // missing.
  const isDamaged = await files.exists(files.join(entryDir, GENERATIONS_DIR_NAME));
  return { ok: true, assetKey, cacheHit: false, reason: found ?? (isDamaged ? 'damaged_generation' : 'missing') };
}

/** Returns null if there is no draft in this layout. */
async function loadLegacyMaskDraft({ assetKey, root, entryDir }: Entry) {
  const place = { root, entryDir };
  const draft = await readLegacyFile({ ...place, name: DRAFT_FILE_NAME }, { maxBytes: MAX_DRAFT_JSON_BYTES });
  if (!draft) return null;
  // The document is checked before the selection is read, because it states the exact size to
  // expect: 100x50 means 5,000 bytes.
  const check = validateMaskDraftMetadata(readMaskDraftDocument(draft), assetKey);
  if (!check.valid) return check.reason;
  const alpha = await readLegacyFile(
    { ...place, name: ALPHA_FILE_NAME },
    { maxBytes: MAX_ALPHA_BYTES, exactBytes: check.expectedLength },
  );
  // A selection that couldn't be read is passed as undefined and comes back as
  // `missing_alpha_file`. This includes a file of the wrong size.
  return materializeMaskDraft(assetKey, draft, alpha ?? undefined);
}

export async function saveMaskDraft(payload: LooseRecord, options: MaskDraftOptions = {}): Promise<MaskDraftSaved> {
  const entry = entryOf(payload, options);
  const { assetKey, entryDir } = entry;
  // Comparing with the stored draft and writing the new one form a single task. Another save of
  // this entry therefore can't slip in between and be overwritten by an older promotion.
  return changes.run(entry.queueKey, async () => {
    // The presence of the field marks a promotion, even if its value is undefined. Ordinary saves
    // skip the comparison and write.
    if ('promotionSourceSavedAt' in payload) {
      const stored = await load(entry);
      // Without a usable stored draft there is nothing to protect, so the promotion is saved. A
      // skipped one still returns `ok` with the time of the draft that was kept.
      if (stored.cacheHit && !isPromotionNewer(payload.promotionSourceSavedAt, stored.savedAt)) {
        const reason = 'primary_is_newer_or_freshness_unknown';
        return { ok: true, assetKey, savedAt: stored.savedAt, skipped: true, reason };
      }
    }
    entry.observe(false);
    // Throws for an invalid selection before the store is touched, so the previous draft stays in
    // place.
    const { packedAlpha, draftBuffer, savedAt, width, height } = await buildMaskDraftDocument(payload, assetKey);
    const { generationDir } = await store.saveGeneration(
      {
        entryDir,
        files: [
          { path: DRAFT_FILE_NAME, data: draftBuffer },
          { path: ALPHA_FILE_NAME, data: packedAlpha },
        ],
        metadata: { assetKey, cacheType: 'mask-draft', usable: true, version: MASK_DRAFT_CACHE_VERSION },
      },
      storeOptions(entry),
    );
    entry.observe(true);
    // `byteLength` is the size of the selection before compression. For 640x480 it is 307,200,
    // whatever the size of the file.
    return {
      ok: true,
      assetKey,
      byteLength: width * height,
      cacheDir: entryDir,
      generationDir,
      savedAt,
      skipped: false,
      width,
      height,
    };
  });
}

/**
 * Goes through the same queue as saving, so a clear requested after a save waits for it and
 * removes its result too.
 */
export async function clearMaskDraft(payload: LooseRecord, options: MaskDraftOptions = {}): Promise<CacheCleared> {
  const { assetKey, queueKey, entryDir, root } = entryOf(payload, options);
  const { cleared } = await changes.run(queueKey, () => store.clearEntry({ entryDir }, { allowedRootDir: root }));
  return { ok: true, assetKey, cleared };
}

/**
 * Loading and saving share these limits. The two files are the document and the selection, and the
 * limit for a single file follows the larger one.
 */
function storeOptions({ assetKey, root }: Entry): StoreOptions {
  return {
    allowedRootDir: root,
    maxFileBytes: MAX_ALPHA_BYTES,
    maxFiles: 2,
    maxGenerationBytes: MAX_ALPHA_BYTES + MAX_DRAFT_JSON_BYTES,
    pruneValidationPayloadPaths: [DRAFT_FILE_NAME],
    validateGeneration: (generation) => isUsable(generation, assetKey),
  };
}

/**
 * Judges a generation by its metadata, and by its document as well if the contents are at hand.
 * The selection is looked up in the manifest, not in the contents, so having just the document is
 * enough.
 */
function isUsable({ manifest, files: contents }: CacheGeneration, assetKey: string): boolean {
  const metadata = recordOf(manifest.metadata);
  const isOurs = metadata.cacheType === 'mask-draft' && metadata.assetKey === assetKey && metadata.usable === true;
  if (!isOurs || metadata.version !== MASK_DRAFT_CACHE_VERSION) return false;
  if (!contents) return true;
  const check = validateMaskDraftMetadata(readMaskDraftDocument(contents.get(DRAFT_FILE_NAME)), assetKey);
  // The store has already compared the files with the checksums in the manifest.
  return check.valid && manifest.files.some(({ path }) => path === ALPHA_FILE_NAME);
}
