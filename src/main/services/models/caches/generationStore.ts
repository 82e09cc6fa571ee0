/**
 * Stores each cache entry as complete, immutable versions ("generations"). A save writes a new one and publishes it
 * with a single rename; a load returns the newest undamaged one. So a crash during a save never loses the previous
 * version.
 *
 * Files are written without a flush, because the checksums in the manifest reveal any damage from a power failure.
 */
import { randomBytes } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { sha256Of, sha256OfFile } from '../../../utils/contentHash.ts';
import { localFileStorageService } from '../../storage/localFileStorageService.ts';
import {
  GENERATION_NAME,
  GENERATIONS_DIR_NAME,
  type GenerationFileRecord,
  type GenerationLimits,
  type GenerationManifest,
  MANIFEST_FILE_NAME,
  normalizeLimits,
  normalizeRelativeFilePath,
  readManifest,
  STAGING_NAME,
  STORE_VERSION,
  storeFailure,
} from './generationFormat.ts';
import { type CacheFiles, isBelow, statusOf } from './paths.ts';

export interface CacheGeneration {
  generationDir: string;
  generationId: string;
  manifest: GenerationManifest;
  /** The files that were read, by path. Undefined if none were requested. */
  files?: ReadonlyMap<string, Buffer>;
}

export interface StoreOptions extends Partial<GenerationLimits> {
  /** Entries outside this folder are refused. */
  allowedRootDir?: string;
  /** An additional check by the caller. Without it, every undamaged generation is usable. */
  validateGeneration?: (generation: CacheGeneration) => boolean | Promise<boolean>;
  /**
   * Small files that `validateGeneration` needs when old generations are removed. All other files are only verified.
   */
  pruneValidationPayloadPaths?: readonly string[];
}

/** `json` is stored as text. */
export type GenerationFile = { path: string } & ({ json: unknown } | { data: Uint8Array | string });

/**
 * A save that returns this has been published and verified. `cleanupError` only tells that
 * removing old generations failed afterwards, so it must not be taken for a failed save.
 */
export interface SavedGeneration {
  entryDir: string;
  generationDir: string;
  generationId: string;
  manifest: GenerationManifest;
  cleanup: PruneReport;
  cleanupError?: string;
}

/**
 * The lists hold folder names, not full paths. The removed lists name what was selected for
 * removal, including a folder that had already disappeared when its turn came.
 */
interface PruneReport {
  removed: string[];
  removedInvalid: string[];
  removedTemps: string[];
  retained: string[];
  retainedInvalid: string[];
}

/**
 * The bytes stay in memory from the checksum until the file is written. The manifest takes only
 * the three inherited fields.
 */
interface PreparedFile extends GenerationFileRecord {
  bytes: Uint8Array;
}

/**
 * After a save, the two are normally the new generation and the one before it, which remains as
 * the fallback if the new one is damaged later.
 */
const RETAIN_VALID_GENERATIONS = 2;
const RETAIN_INVALID_GENERATIONS = 2;
const TEMP_DIR_TTL_MS = 24 * 60 * 60_000;
/**
 * With a pause of 25 ms times the attempt number, a locked folder is tried again after 25, 50 and
 * 75 ms. The fourth failure is passed on.
 */
const REMOVAL_ATTEMPTS = 4;
const REMOVAL_PAUSE_MS = 25;

export type GenerationStore = ReturnType<typeof createGenerationStore>;

export function createGenerationStore({
  files = localFileStorageService,
  now = Date.now,
}: {
  files?: CacheFiles;
  now?: () => number;
} = {}) {
  const queue = createKeyedQueue();
  // This is the last time used in an id, shared by all entries of this store. It is read and
  // updated without an await in between, so concurrent saves to different entries can't take the
  // same time.
  let lastTime = 0;

  /** Runs the operations on one entry one after another. */
  function runInQueue<Result>(entryDir: string, task: (entry: string) => Promise<Result>): Promise<Result> {
    if (!entryDir) return Promise.reject(storeFailure('missing_entry_dir'));
    const entry = files.resolve(entryDir);
    // The key is in lower case, so that two spellings of one folder share a queue where the file
    // system ignores case. Where it doesn't, two different folders may at worst wait for each
    // other. The task still gets the path as resolved.
    return queue.run(entry.toLowerCase(), () => task(entry));
  }

  async function save(
    entry: string,
    { files: given, metadata }: { files: readonly GenerationFile[]; metadata?: unknown },
    options: StoreOptions,
  ): Promise<SavedGeneration> {
    // Limits, files and metadata are checked before the disk is touched, so input refused here
    // creates no folder. The manifest's size is checked later, because its text contains the id,
    // which depends on the generations already stored.
    const limits = normalizeLimits(options);
    const prepared = await prepareFiles(given, limits);
    const copied = metadata === undefined || metadata === null ? undefined : copyMetadata(metadata);
    const folder = await requireGenerationsFolder(entry, options);
    const generationId = await nextGenerationId(folder);
    const manifest: GenerationManifest = {
      version: STORE_VERSION,
      generationId,
      createdAt: new Date(now()).toISOString(),
      files: prepared.map(({ path, byteLength, sha256 }) => ({ path, byteLength, sha256 })),
      metadata: copied,
    };
    const text = JSON.stringify(manifest);
    // The limit applies to UTF-8 bytes, not characters: a path with 'ü' takes one byte more than
    // its length. Checking here also prevents publishing a manifest that readGeneration would
    // refuse for its size under the same limits.
    if (Buffer.byteLength(text) > limits.maxManifestBytes) throw storeFailure('manifest_too_large');

    const generationDir = files.join(folder, generationId);
    // The staging folder lies beside its final place, so publishing is a rename within one folder.
    // For example, 'gen-0000000000005-…' is built as '.tmp-0000000000005-…'.
    const staging = files.join(folder, generationId.replace(/^gen-/, '.tmp-'));
    await files.makeDir(staging);
    await removeOnFailure(staging, async () => {
      for (const { path, bytes } of prepared) await files.writeFile(files.join(staging, path), bytes);
      await files.writeFile(files.join(staging, MANIFEST_FILE_NAME), text);
      // The rename must come last. Until then the folder has a staging name that listGenerations
      // ignores, so a load can't meet a generation with some of its files or its manifest missing.
      await files.rename(staging, generationDir);
    });
    // The published files are read back and compared with the manifest; the empty list means that
    // no contents are kept. If this fails, the new generation is removed and the previous one is
    // the newest again. Pruning must therefore wait until this has passed.
    await removeOnFailure(generationDir, () => readGeneration(folder, generationId, limits, []));

    const saved = { entryDir: entry, generationDir, generationId, manifest };
    try {
      return { ...saved, cleanup: await prune(folder, limits, options) };
    } catch (error) {
      // The prune may have stopped halfway, so its results are unknown. The report names only the
      // new generation as retained, and the save still succeeds.
      const cleanup = { removed: [], removedInvalid: [], removedTemps: [], retainedInvalid: [] };
      return { ...saved, cleanup: { ...cleanup, retained: [generationId] }, cleanupError: messageOf(error) };
    }
  }

  async function removeOnFailure(folder: string, task: () => Promise<unknown>): Promise<void> {
    try {
      await task();
    } catch (error) {
      // The caller gets the error of the task in every case. If the removal fails too, its message
      // is attached to that error instead of hiding the cause.
      await removeFolder(folder).catch((failure) => {
        Object.assign(error as Error, { cleanupError: messageOf(failure) });
      });
      throw error;
    }
  }

  async function load(entry: string, options: StoreOptions): Promise<CacheGeneration | null> {
    // Treat read errors as a cache miss, because a cache must never prevent the work that fills it.
    const folder = await findGenerationsFolder(entry, options).catch(() => null);
    if (!folder) return null;
    // The search stops at the first usable generation. If the newest is damaged, the next older
    // one is returned, and null only when none passes.
    for (const name of await listGenerations(folder)) {
      const generation = await readUsable(folder, name, options);
      if (generation) return generation;
    }
    return null;
  }

  /** `loaded` names the files to read, by default all of them. The others are only verified. */
  async function readUsable(
    folder: string,
    name: string,
    options: StoreOptions,
    loaded?: readonly string[],
  ): Promise<CacheGeneration | null> {
    try {
      const generation = await readGeneration(folder, name, normalizeLimits(options), loaded);
      const { validateGeneration } = options;
      // Only the value true accepts a generation. Any other result, as well as a validator that
      // throws, makes it unusable, and the caller goes on to the next one.
      return !validateGeneration || (await validateGeneration(generation)) === true ? generation : null;
    } catch {
      return null;
    }
  }

  async function readGeneration(
    folder: string,
    generationId: string,
    limits: GenerationLimits,
    loaded?: readonly string[],
  ): Promise<CacheGeneration> {
    const generationDir = files.join(folder, generationId);
    await requireRealFolder(generationDir, folder, 'invalid_generation_dir');
    const manifestPath = files.join(generationDir, MANIFEST_FILE_NAME);
    const status = await statusOf(manifestPath, files);
    // The size is checked before reading, so an oversized manifest is never loaded into memory. A
    // missing manifest fails here too.
    if (!status?.isFile() || status.size > limits.maxManifestBytes) throw storeFailure('invalid_manifest_file');
    const manifest = readManifest(parse(await files.readFile(manifestPath)), generationId, limits);

    // Undefined means that every file is read, and an empty list that none is. The names are
    // normalized so that they compare equal to the manifest's paths, for example when given with
    // backslashes.
    const wanted = loaded && new Set(loaded.map(normalizeRelativeFilePath));
    const contents = new Map<string, Buffer>();
    for (const { path, byteLength, sha256 } of manifest.files) {
      const file = files.join(generationDir, path);
      const found = await statusOf(file, files);
      // Comparing sizes first finds a truncated file without reading it. Equal sizes prove nothing
      // about the content, so the checksum below is still needed.
      if (!found?.isFile() || found.size !== byteLength) throw storeFailure('file_mismatch');
      await requireCanonicallyBelow(generationDir, file);
      const isWanted = !wanted || wanted.has(path);
      // A wanted file is read once, and its checksum is taken from the same buffer that is
      // returned. The verified bytes are thus the ones the caller gets. For other files only the
      // checksum is computed.
      const bytes = isWanted ? await files.readFile(file) : null;
      const digest = bytes ? await sha256Of(bytes) : await sha256OfFile(file);
      if (digest !== sha256) throw storeFailure('checksum_mismatch');
      if (bytes) contents.set(path, bytes);
    }
    // `files` is left out only for an empty list, which lets a validator tell "nothing was
    // requested" from "the file is not there". A requested path that the manifest lacks is simply
    // absent from the map.
    return { generationDir, generationId, manifest, ...(wanted?.size === 0 ? {} : { files: contents }) };
  }

  /** Keeps the newest generations: valid ones as a fallback, and damaged ones for diagnosis. */
  async function prune(folder: string, limits: GenerationLimits, options: StoreOptions): Promise<PruneReport> {
    const valid: string[] = [];
    const invalid: string[] = [];
    for (const name of await listGenerations(folder)) {
      const payload = options.pruneValidationPayloadPaths ?? [];
      // Every generation is verified in full again, with all its checksums, so the cost of a save
      // grows with the generations kept. The normalized limits come last in the spread and replace
      // the caller's raw ones.
      const isUsable = await readUsable(folder, name, { ...options, ...limits }, payload);
      (isUsable ? valid : invalid).push(name);
    }
    // The names are in order from newest to oldest, so the slice starts after the ones to keep.
    // With valid generations of times 9, 7, 4 and 2, it keeps 9 and 7 and removes 4 and 2. Damaged
    // ones are counted separately and don't use up a place of a valid one.
    const removed = valid.slice(RETAIN_VALID_GENERATIONS);
    const removedInvalid = invalid.slice(RETAIN_INVALID_GENERATIONS);
    const removedTemps = await listOldStagingFolders(folder);
    for (const name of [...removed, ...removedInvalid, ...removedTemps]) {
      const path = files.join(folder, name);
      // The folder is looked at again just before its removal, because it may be gone by now, and
      // the path check needs an existing path.
      if (!(await statusOf(path, files))?.isDirectory()) continue;
      await requireCanonicallyBelow(folder, path);
      await removeFolder(path);
    }
    return {
      removed,
      removedInvalid,
      removedTemps,
      retained: valid.slice(0, RETAIN_VALID_GENERATIONS),
      retainedInvalid: invalid.slice(0, RETAIN_INVALID_GENERATIONS),
    };
  }

  async function listOldStagingFolders(folder: string): Promise<string[]> {
    const old: string[] = [];
    for (const item of await files.readDir(folder, { withFileTypes: true })) {
      if (!item.isDirectory() || !STAGING_NAME.test(item.name)) continue;
      const status = await statusOf(files.join(folder, item.name), files);
      // The queue covers only this store, so a recent staging folder may belong to a save in
      // another process. Only one unchanged for at least 24 hours is taken as left over from an
      // interrupted save.
      if (status && now() - status.mtimeMs >= TEMP_DIR_TTL_MS) old.push(item.name);
    }
    return old;
  }

  /** Newest first. */
  async function listGenerations(folder: string): Promise<string[]> {
    const items = await files.readDir(folder, { withFileTypes: true });
    const names = items.filter((item) => item.isDirectory() && GENERATION_NAME.test(item.name)).map(({ name }) => name);
    // Sorting as text is enough because of the fixed width of the time. Two names with the same
    // time are ordered by their random suffix.
    return names.sort().reverse();
  }

  /** Returns an id that increases with every save, even if the clock is set back. */
  async function nextGenerationId(folder: string): Promise<string> {
    const [newest = ''] = await listGenerations(folder);
    const newestTime = Number(GENERATION_NAME.exec(newest)?.[1] ?? 0);
    // The newest id on disk counts as well, because `lastTime` starts at 0 with every new store.
    // With a clock at 1000, a last time of 1500 and a newest id of 2000, the result is 2001.
    lastTime = Math.max(now(), lastTime + 1, newestTime + 1);
    // The padding and the 6 random bytes, written as 12 hex digits, give exactly the form that
    // GENERATION_NAME expects. A name of any other form would never be listed.
    return `gen-${String(lastTime).padStart(13, '0')}-${randomBytes(6).toString('hex')}`;
  }

  async function requireGenerationsFolder(entry: string, options: StoreOptions): Promise<string> {
    // The entry is created before it is checked, because its real path can only be resolved once
    // it exists. The generations folder is created only after the entry has passed.
    if (!(await statusOf(entry, files))) await files.ensureDir(entry);
    await requireEntry(entry, options);
    const folder = files.join(entry, GENERATIONS_DIR_NAME);
    if (!(await statusOf(folder, files))) await files.ensureDir(folder);
    await requireRealFolder(folder, entry, 'invalid_generations_dir');
    return folder;
  }

  // Unlike requireGenerationsFolder, this creates nothing, so a load leaves no empty folders
  // behind. A missing folder gives null, but an existing one that fails a check throws.
  async function findGenerationsFolder(entry: string, options: StoreOptions): Promise<string | null> {
    const folder = files.join(entry, GENERATIONS_DIR_NAME);
    if (!(await statusOf(entry, files))) return null;
    await requireEntry(entry, options);
    if (!(await statusOf(folder, files))) return null;
    await requireRealFolder(folder, entry, 'invalid_generations_dir');
    return folder;
  }

  // Without an allowed root, the only condition is that the entry is a directory. With one, the
  // root must exist itself, since both real paths are compared.
  async function requireEntry(entry: string, { allowedRootDir }: StoreOptions): Promise<void> {
    if (!(await statusOf(entry, files))?.isDirectory()) throw storeFailure('invalid_entry_dir');
    if (allowedRootDir === undefined) return;
    if (!(await statusOf(allowedRootDir, files))?.isDirectory()) throw storeFailure('invalid_allowed_root');
    await requireCanonicallyBelow(allowedRootDir, entry);
  }

  async function requireRealFolder(
    folder: string,
    root: string,
    code: 'invalid_generation_dir' | 'invalid_generations_dir',
  ): Promise<void> {
    if (!(await statusOf(folder, files))?.isDirectory()) throw storeFailure(code);
    await requireCanonicallyBelow(root, folder);
  }

  /** Throws if a symbolic link in a parent folder leads out of the cache. */
  async function requireCanonicallyBelow(root: string, path: string): Promise<void> {
    // Both sides are resolved, so a root that is itself reached through a link still matches its
    // own contents. Resolving fails for a missing path, which is why the callers check for
    // existence first.
    const [realRoot, realPath] = await Promise.all([files.realpath(root), files.realpath(path)]);
    if (!isBelow(realRoot, realPath, files)) throw storeFailure('path_escape');
  }

  /** Retries, because virus scanners and indexers lock the files of a new folder for a moment. */
  async function removeFolder(folder: string): Promise<void> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        await files.removeDir(folder, { recursive: true, force: true });
        return;
      } catch (error) {
        // Only these codes suggest a lock that may go away. Any other error is thrown at once,
        // without using up the remaining attempts.
        const isBusy = ['EBUSY', 'ENOTEMPTY', 'EPERM'].includes(codeOf(error) ?? '');
        if (!isBusy || attempt === REMOVAL_ATTEMPTS) throw error;
        await pause(attempt * REMOVAL_PAUSE_MS);
      }
    }
  }

  return Object.freeze({
    // The promise settles only after verification and cleanup, and the entry's queue is held until
    // then. A load requested meanwhile waits and then sees the new generation.
    saveGeneration: (
      { entryDir, ...content }: { entryDir: string; files: readonly GenerationFile[]; metadata?: unknown },
      options: StoreOptions = {},
    ) => runInQueue(entryDir, (entry) => save(entry, content, options)),

    /** Returns the newest usable generation with all its files, or null. */
    loadLatestGeneration: ({ entryDir }: { entryDir: string }, options: StoreOptions = {}) =>
      runInQueue(entryDir, (entry) => load(entry, options)),

    /**
     * Removes the whole entry. `shouldClearEntry` is called in the entry's queue, so that it takes every earlier use
     * into account.
     */
    clearEntry: (
      { entryDir }: { entryDir: string },
      options: Pick<StoreOptions, 'allowedRootDir'> & { shouldClearEntry?: () => boolean | Promise<boolean> } = {},
    ): Promise<{ cleared: boolean; skipped?: true }> =>
      runInQueue(entryDir, async (entry) => {
        const { shouldClearEntry } = options;
        // Without the callback, clearing is allowed. A callback that throws, rejects or returns
        // anything but true prevents it, so a doubtful answer keeps the entry. `Promise.try` turns
        // a synchronous throw into a rejection that the catch can handle.
        const isAllowed = !shouldClearEntry || (await Promise.try(shouldClearEntry).catch(() => false)) === true;
        if (!isAllowed) return { cleared: false, skipped: true };
        // Only a filesystem root is its own parent folder. The removal below is recursive, so this
        // must be tested before it.
        if (files.dirname(entry) === entry) throw storeFailure('unsafe_clear_root');
        if (!(await statusOf(entry, files))) return { cleared: false };
        await requireEntry(entry, options);
        await removeFolder(entry);
        return { cleared: true };
      }),

    /** Marks the entry as used, unless it was marked within the interval. */
    touchEntry: (
      { entryDir }: { entryDir: string },
      {
        minIntervalMs = 0,
        at = now(),
        ...options
      }: { minIntervalMs?: number; at?: number; allowedRootDir?: string } = {},
    ): Promise<{ touched: boolean; reason?: 'missing' | 'fresh' }> =>
      runInQueue(entryDir, async (entry) => {
        const status = await statusOf(entry, files);
        if (!status) return { touched: false, reason: 'missing' };
        await requireEntry(entry, options);
        // With an interval of 200, an entry marked at 900 is still fresh at 1000, because only 100
        // ms have passed. An entry marked later than `at` is fresh too, so a mark isn't moved
        // back. The default for `at` is taken when the method is called, not when the queue
        // reaches it.
        if (at - status.mtimeMs < minIntervalMs) return { touched: false, reason: 'fresh' };
        files.updateTimesSync(entry, new Date(at), new Date(at));
        return { touched: true };
      }),
  });
}

/** The whole program shares one store, because its queues protect the entries. */
export const materialVisualizerLocalCacheStore = createGenerationStore();

async function prepareFiles(given: readonly GenerationFile[], limits: GenerationLimits): Promise<PreparedFile[]> {
  // The number of files is checked first, so that no time goes into checksums for a save that will
  // be refused. For the same reason, the size checks below come before each file's checksum.
  if (given.length > limits.maxFiles) throw storeFailure('too_many_files');
  const names = new Set<string>();
  const prepared: PreparedFile[] = [];
  let total = 0;
  for (const file of given) {
    const path = normalizeRelativeFilePath(file.path);
    // Two paths that differ only in case would overwrite each other on some systems. readManifest
    // refuses them as well, so such a generation could not be loaded anyway.
    if (names.has(path.toLowerCase())) throw storeFailure('duplicate_file', { file: path });
    names.add(path.toLowerCase());
    const bytes = bytesOf(file);
    if (bytes.length > limits.maxFileBytes) throw storeFailure('file_too_large', { file: path });
    total += bytes.length;
    if (total > limits.maxGenerationBytes) throw storeFailure('generation_too_large');
    prepared.push({ path, byteLength: bytes.length, sha256: await sha256Of(bytes), bytes });
  }
  return prepared;
}

function bytesOf(file: GenerationFile): Uint8Array {
  // Binary data is passed on without a copy. The caller must leave it unchanged until the save has
  // finished, or the written file won't match the checksum taken earlier.
  if ('data' in file) return typeof file.data === 'string' ? Buffer.from(file.data) : file.data;
  const text = jsonTextOf(file.json);
  // The text is undefined for cyclic objects, but also for a function or undefined itself, for
  // which `JSON.stringify` returns no text.
  if (text === undefined) throw storeFailure('invalid_json');
  return Buffer.from(text);
}

/**
 * The round trip through JSON detaches the returned manifest from the caller's object and gives it
 * the same values as a later load. A Date, for example, is already a string in the result of the
 * save.
 */
function copyMetadata(metadata: unknown): unknown {
  const text = jsonTextOf(metadata);
  if (text === undefined) throw storeFailure('invalid_metadata');
  return JSON.parse(text);
}

/** Returns undefined for values that JSON can't represent, such as cyclic objects. */
function jsonTextOf(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}

/**
 * Text that can't be parsed gets the same error code as a manifest with wrong contents, so both
 * count as a damaged manifest.
 */
function parse(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString('utf8'));
  } catch {
    throw storeFailure('invalid_manifest', { text: 'manifest JSON is invalid.' });
  }
}
