/*
 * Runs the image caches against real files in a temporary folder, which is new for each test and
 * deleted after it. The first groups check the layers below: the store that keeps generations of
 * an entry, and the budget that removes whole entries. The later groups save and load selections,
 * analyses and geometry through their public functions. Most of those pass the folder as
 * `cacheRootDir`, which also keeps the app's own disk limits out of the test. One test binds the
 * app paths and the session instead, and these are shared by the whole process.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { bindAppPaths } from '../../../utils/appPaths.ts';
import { clearAnalysis, loadAnalysis, readMaskFileBytes, saveAnalysis } from './analysisCache.ts';
import { type BudgetOptions, createCacheBudget } from './cacheBudget.ts';
import { createGenerationStore } from './generationStore.ts';
import { loadGeometry, saveGeometry } from './geometryCache.ts';
import { clearMaskDraft, loadMaskDraft, saveMaskDraft } from './maskDraftCache.ts';

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'picture-caches-'));
});
afterEach(() => rm(root, { recursive: true, force: true }));

const MINUTE = 60_000;

describe('generations', () => {
  const text = (path: string, data: string) => ({ path, data });

  it('returns the newest undamaged generation, and keeps one valid older one', async () => {
    const store = createGenerationStore();
    const entryDir = join(root, 'entry');
    const ids: string[] = [];
    for (const content of ['one', 'two', 'three']) {
      ids.push((await store.saveGeneration({ entryDir, files: [text('a.txt', content)] })).generationId);
    }
    // Ids have to sort as plain text in the order of the saves. Of the three generations, the
    // oldest is gone after the third save.
    expect(ids.toSorted()).toEqual(ids);
    expect((await readdir(join(entryDir, 'generations'))).toSorted()).toEqual(ids.slice(1));

    // Damages the newest generation without changing its length, so a comparison of sizes alone
    // would not notice it. The load then falls back to the second one.
    await writeFile(join(entryDir, 'generations', ids[2] ?? '', 'a.txt'), 'thrEe');
    const found = await store.loadLatestGeneration({ entryDir });
    expect(found?.files?.get('a.txt')?.toString()).toBe('two');
    // A validator that refuses everything leaves no generation to return, even though one is
    // undamaged.
    expect(await store.loadLatestGeneration({ entryDir }, { validateGeneration: () => false })).toBeNull();
  });

  it('rises with every save when the clock is set back', async () => {
    // The clock starts at 2000 and then stays at 1000, however often a save reads it. An id built
    // from the time alone would make the second generation look older than the first.
    const times = [2_000, 1_000, 1_000, 1_000, 1_000];
    const store = createGenerationStore({ now: () => times.shift() ?? 1_000 });
    const save = () => store.saveGeneration({ entryDir: join(root, 'entry'), files: [] });
    const [first, second] = [await save(), await save()];
    expect(second.generationId > first.generationId).toBe(true);
  });

  // The result must not depend on the platform. `con.txt` is a device name and `name.` loses its
  // dot only on Windows, but both are refused wherever the tests run.
  it.each([
    ['/x', 'unsafe_file_path'],
    ['../x', 'unsafe_file_path'],
    ['a/./b', 'unsafe_file_path'],
    ['C:x', 'unsafe_file_path'],
    ['con.txt', 'unsafe_file_path'],
    ['name.', 'unsafe_file_path'],
    ['Manifest.JSON', 'unsafe_file_path'],
    ['', 'invalid_file_path'],
  ])('refuses the file name "%s"', async (path, code) => {
    const save = createGenerationStore().saveGeneration({ entryDir: join(root, 'entry'), files: [text(path, '')] });
    await expect(save).rejects.toMatchObject({ code: `material_visualizer_local_cache_${code}` });
  });

  it('never follows a link out of the cache', async () => {
    const outside = join(root, 'outside');
    await mkdir(join(root, 'cache'));
    await mkdir(outside);
    await symlink(outside, join(root, 'cache', 'entry'));
    const store = createGenerationStore();
    const place = { entryDir: join(root, 'cache', 'entry') };
    await expect(store.saveGeneration({ ...place, files: [] })).rejects.toMatchObject({
      code: 'material_visualizer_local_cache_invalid_entry_dir',
    });
    await expect(store.clearEntry(place)).rejects.toThrow();
    // Loading treats the linked entry as a miss, while saving and clearing fail.
    expect(await store.loadLatestGeneration(place)).toBeNull();
  });
});

describe('disk limits', () => {
  const KIB = 1024;
  // The fixed suffix takes the place of the hash. Without 16 hex digits at the end, the scan would
  // skip the folder as unexpected and no limit would apply to it.
  const entryPath = (type: string, name: string) => join(root, type, `${name}-0123456789abcdef`);

  /** Sizes are in KiB; `age` is the time since the last use in minutes. */
  async function fill(type: string, entries: Record<string, { size: number; age: number }>) {
    for (const [name, { size, age }] of Object.entries(entries)) {
      const folder = entryPath(type, name);
      await mkdir(folder, { recursive: true });
      await writeFile(join(folder, 'data'), Buffer.alloc(size * KIB));
      const time = new Date(Date.now() - age * MINUTE);
      // Both times have to be set after the file was written, because creating it changes the time
      // of the folder. The newest time counts, so a folder left at the current time would make the
      // entry look recently used and protect it.
      await utimes(join(folder, 'data'), time, time);
      await utimes(folder, time, time);
    }
  }

  // `options` replaces `typeLimits` as a whole. A test that sets a limit for selections therefore
  // gets the default limit for analyses, not the 10 KiB given here.
  const budgetOf = (options: BudgetOptions = {}) =>
    createCacheBudget({ getCacheRoot: () => root, typeLimits: { 'auto-analysis': 10 * KIB }, ...options });

  it('removes the least recently used entries, down to 90 % of the limit', async () => {
    await fill('auto-analysis', { a: { size: 4, age: 60 }, b: { size: 4, age: 90 }, c: { size: 4, age: 30 } });
    const result = await budgetOf().enforceBudget();
    // The entries take 12 KiB of 10 KiB, so the target is 9 KiB. Removing `b`, the oldest, leaves
    // 8 KiB, and the loop stops before `a`.
    expect(result).toMatchObject({ ok: true, needsRetry: false, remainingBytes: 8 * KIB });
    expect(await readdir(join(root, 'auto-analysis'))).toEqual(['a-0123456789abcdef', 'c-0123456789abcdef']);
  });

  it('never removes an entry in use', async () => {
    await fill('auto-analysis', { held: { size: 8, age: 90 }, fresh: { size: 8, age: 1 }, old: { size: 1, age: 50 } });
    const budget = budgetOf();
    // Without `touch` the files keep their age of 90 minutes, so only the lease protects this
    // entry.
    budget.observeEntry({ cacheType: 'auto-analysis', entryDir: entryPath('auto-analysis', 'held'), touch: false });
    const result = await budget.enforceBudget();
    // `held` comes first by age but is leased, and `fresh` was used a minute ago. Only `old` can
    // go, which leaves 16 KiB of the allowed 10 KiB and asks for another run.
    expect(result).toMatchObject({ needsRetry: true, deleted: [{ sizeBytes: KIB }] });
    expect(await readdir(join(root, 'auto-analysis'))).toHaveLength(2);
  });

  it('protects all entries while there are too many uses to remember', async () => {
    await fill('auto-analysis', { a: { size: 20, age: 90 } });
    const budget = budgetOf({ maxProtectedEntries: 1 });
    // `x` takes the only lease and `y` finds no room, so all entries are protected for ten
    // minutes. That includes `a`, which was never observed. Neither `x` nor `y` has to exist on
    // disk.
    for (const name of ['x', 'y']) {
      budget.observeEntry({ cacheType: 'auto-analysis', entryDir: entryPath('auto-analysis', name), touch: false });
    }
    expect(await budget.enforceBudget()).toMatchObject({ deleted: [], needsRetry: true });
  });

  it('removes selections only beyond their own limit, or after everything else', async () => {
    await fill('auto-analysis', { a: { size: 4, age: 30 } });
    // Follows the three levels that the scan expects for selections: the version, an account with
    // 24 hex digits, and the entry.
    const drafts = 'mask-drafts/v1/account-0123456789abcdef01234567';
    await fill(drafts, { first: { size: 4, age: 90 }, second: { size: 4, age: 60 } });
    const result = await budgetOf({ typeLimits: { 'mask-draft': 6 * KIB } }).enforceBudget();
    // The selections take 8 KiB of 6 KiB, and the target is about 5.4 KiB. Removing `first` leaves
    // 4 KiB, which together with the analysis makes 8 KiB.
    expect(result).toMatchObject({ deleted: [{ cacheType: 'mask-draft' }], remainingBytes: 8 * KIB });
    expect(await readdir(join(root, drafts))).toEqual(['second-0123456789abcdef']);
    const { deleted } = await budgetOf({ globalLimitBytes: 5 * KIB }).enforceBudget();
    // The total of 8 KiB now exceeds 5 KiB. The analysis is removed although it was used more
    // recently than the remaining selection, and the 4 KiB left are below the target of 4.5 KiB.
    expect(deleted).toMatchObject([{ cacheType: 'auto-analysis' }]);
  });

  it('leaves entries with links alone, and everything if there are too many entries', async () => {
    await fill('auto-analysis', { a: { size: 20, age: 90 } });
    await symlink(tmpdir(), join(entryPath('auto-analysis', 'a'), 'link'));
    // One link is enough to skip the whole entry. Its 20 KiB are then in no total, so the limit
    // does not count as exceeded.
    expect(await budgetOf().enforceBudget()).toMatchObject({
      deleted: [],
      skipped: [{ reason: 'material_visualizer_local_cache_budget_symlink', retryable: false }],
    });
    await fill('auto-analysis', { b: { size: 20, age: 90 } });
    const bounds = { maxEntries: 1, maxFiles: 100, maxDepth: 8 };
    // Removes the link, not its target, so that `a` can be measured again. If it were still
    // skipped, `b` would be the only measured entry and the bound of 1 would hold.
    await rm(join(entryPath('auto-analysis', 'a'), 'link'));
    expect(await budgetOf({ bounds }).enforceBudget()).toMatchObject({
      aborted: true,
      code: 'material_visualizer_local_cache_budget_scan_limit',
    });
  });

  it('works below a linked home folder', async () => {
    await fill('auto-analysis', { a: { size: 20, age: 90 }, b: { size: 2, age: 20 } });
    // The link points to the parent of the test folder, so the cache root is a real folder that is
    // reached through a link. The scan has to compare resolved paths, or it would refuse each type
    // folder as outside the root.
    const link = `${root}-link`;
    await symlink(dirname(root), link);
    const budget = budgetOf({ getCacheRoot: () => join(link, basename(root)) });
    expect(await budget.enforceBudget()).toMatchObject({ remainingBytes: 2 * KIB });
    // The link lies beside the test folder, so `afterEach` does not remove it.
    await rm(link);
  });
});

describe('selections', () => {
  // Several values are out of range or contradict each other on purpose: a ratio of 2, a positive
  // point with label 0, a point that is null, and 9 active pixels in a mask of 4.
  const draft = {
    assetKey: 'asset:sofa',
    alphaWidth: 2,
    alphaHeight: 2,
    alphaBytes: Uint8Array.of(0, 255, 255, 0),
    prompt: { points: [{ kind: 'positive', label: 0, xRatio: 2, yRatio: 0.5 }, null], box: null },
    surfaceType: ' Wall ',
    stats: { activePixels: 9 },
  };

  it('returns what was saved, within its bounds, and to its own account only', async () => {
    const options = { cacheRootDir: root, userId: 'one' };
    expect(await saveMaskDraft(draft, options)).toMatchObject({ ok: true, skipped: false, byteLength: 4 });
    // The ratio is limited to 1, label 0 turns the point negative, and the null point becomes a
    // positive one. The active pixels are limited to 4, the size of the mask, and are not counted
    // from its two non-zero bytes. The draft has no `preprocessMeta`, so its size comes from the
    // mask.
    expect(await loadMaskDraft(draft, options)).toMatchObject({
      cacheHit: true,
      alphaBytes: draft.alphaBytes,
      preprocessMeta: { naturalWidth: 2, naturalHeight: 2, drawRect: { modelSize: 1024, width: 0 } },
      prompt: { points: [{ kind: 'negative', label: 0, xRatio: 1, yRatio: 0.5 }, { kind: 'positive' }], box: null },
      surfaceType: 'wall',
      stats: { activePixels: 4 },
    });
    expect(await clearMaskDraft(draft, options)).toMatchObject({ cleared: true });
    expect(await loadMaskDraft(draft, options)).toMatchObject({ cacheHit: false, reason: 'missing' });
  });

  it('finds the selections of a user whose session has expired', async () => {
    // Without `cacheRootDir` the cache lies below the user data folder, which therefore has to be
    // the test folder.
    bindAppPaths({ userDataFolder: root, packaged: false, platform: 'linux' });
    authSessionProvider.markReauthRequired({ user: { id: 'one' } });
    await saveMaskDraft(draft);
    authSessionProvider.markReauthRequired({ user: { id: 'two' } });
    expect(await loadMaskDraft(draft)).toMatchObject({ cacheHit: false });
    authSessionProvider.clearCurrentSession();
    // No session is left here, so the account is given explicitly. It has to lead to the same
    // folder as the expired session of that user did.
    expect(await loadMaskDraft(draft, { userId: 'one' })).toMatchObject({ cacheHit: true });
  });

  it('keeps a newer draft when an older one is copied into the cache', async () => {
    const options = { cacheRootDir: root };
    await saveMaskDraft({ ...draft, promotionSourceSavedAt: '2024-01-02T03:04:05Z' }, options);
    // A copy has to be strictly newer than the stored draft. The same time is skipped, and so is a
    // copy without a time, while one millisecond more is enough.
    const promote = (time: string | null) => saveMaskDraft({ ...draft, promotionSourceSavedAt: time }, options);
    expect(await promote('2024-01-02T03:04:05Z')).toMatchObject({ skipped: true });
    expect(await promote(null)).toMatchObject({ skipped: true });
    expect(await promote('2024-01-02T03:04:05.001Z')).toMatchObject({ skipped: false });
  });

  // A width of 3 needs 6 bytes, but the mask has 4. A width of 0.4 would not fit the bytes either,
  // so its own code shows that the dimensions are checked first. The last key is one character
  // over the limit of 512.
  it.each([
    [{ alphaWidth: 3 }, 'material_visualizer_mask_draft_invalid_alpha_size'],
    [{ alphaWidth: 0.4 }, 'material_visualizer_mask_draft_invalid_dimensions'],
    [{ alphaBytes: new Uint8Array() }, 'material_visualizer_mask_draft_missing_alpha'],
    [{ assetKey: ' ' }, 'material_visualizer_mask_draft_missing_asset_key'],
    [{ assetKey: 'k'.repeat(513) }, 'material_visualizer_mask_draft_asset_key_too_long'],
  ])('refuses %o', async (change, code) => {
    await expect(saveMaskDraft({ ...draft, ...change }, { cacheRootDir: root })).rejects.toMatchObject({ code });
  });

  it('reads drafts in the layout of older versions, unless they are damaged', async () => {
    const options = { cacheRootDir: root };
    const saved = await saveMaskDraft(draft, options);
    if (saved.skipped) throw new Error('not saved');
    const alpha = join(saved.cacheDir, 'alpha.bin');
    const stored = JSON.parse(await readFile(join(saved.generationDir, 'draft.json'), 'utf8'));
    // `JSON.stringify` leaves out undefined values, so the stored document has no `isPacked` at
    // all. The mask next to it is written as plain bytes to match.
    const document = { ...stored, alpha: { ...stored.alpha, isPacked: undefined } };
    await writeFile(join(saved.cacheDir, 'draft.json'), JSON.stringify(document));
    await writeFile(alpha, draft.alphaBytes);
    // Leaves only the two files directly in the entry folder, so the load can't find a generation.
    await rm(join(saved.cacheDir, 'generations'), { recursive: true });
    expect(await loadMaskDraft(draft, options)).toMatchObject({ cacheHit: true });
    // The damaged mask has the right length, so only a check of its content can refuse it.
    await writeFile(alpha, Uint8Array.of(1, 2, 3, 4));
    expect(await loadMaskDraft(draft, options)).toMatchObject({ reason: 'invalid_alpha_file' });
    await rm(alpha);
    expect(await loadMaskDraft(draft, options)).toMatchObject({ reason: 'missing_alpha_file' });
  });
});

describe('analyses', () => {
  // The third coordinate of the box is above 1000, the largest value that a load returns. The
  // element has no label, but gets one when it is loaded.
  const element = { id: 'wall', box_2d: [100, 0, 1300, 400], pin_position: { x: 5, y: 5 }, sam_prompt: 'wall' };
  const masks = [{ id: 'wall', bytes: Uint8Array.of(1, 2) }];
  // The colon and the slash can't be used as they are in a folder name on each platform, so the
  // key also tests how the entry is named.
  const key = { assetKey: 'asset:ab/cd' };

  it('returns the surfaces with their masks, which can also be read by their address', async () => {
    const options = { cacheRootDir: root };
    // A surface marked as having no mask needs no bytes. The analysis therefore still counts as
    // complete with a mask for `wall` alone.
    const hidden = { ...element, id: 'rug', isMaskAvailable: false };
    await saveAnalysis({ ...key, elements: [element, hidden], masks }, options);
    const found = await loadAnalysis(key, options);
    expect(found).toMatchObject({
      cacheState: 'complete_with_masks',
      elements: [
        { id: 'wall', label: 'wall', box_2d: [100, 0, 1000, 400], maskBytes: masks[0]?.bytes, isMaskAvailable: true },
        { id: 'rug', isMaskAvailable: false, maskUrl: null },
      ],
    });
    const url = found.cacheHit ? found.elements[0]?.maskUrl : null;
    expect(await readMaskFileBytes({ url }, options)).toMatchObject({ bytes: masks[0]?.bytes, byteLength: 2 });
    // The address is valid, but it belongs to an entry outside the given root, so it is refused
    // and not reported as missing.
    await expect(readMaskFileBytes({ url }, { cacheRootDir: join(root, 'other') })).rejects.toMatchObject({
      code: 'material_visualizer_analysis_cache_path_escape',
    });
    expect(await clearAnalysis(key, options)).toMatchObject({ cleared: true });
  });

  it('returns an analysis with a surface outside the image', async () => {
    const options = { cacheRootDir: root };
    const outside = { ...element, box_2d: [1200, -5, 1300, 40] };
    await saveAnalysis({ ...key, elements: [outside], masks }, options);
    expect(await loadAnalysis(key, options)).toMatchObject({
      cacheHit: true,
      elements: [{ box_2d: [999, 0, 1000, 40] }],
    });
  });

  it('never returns an incomplete result, nor hides a complete one behind it', async () => {
    const options = { cacheRootDir: root };
    const saveWithoutMask = () => saveAnalysis({ ...key, elements: [element] }, options);
    // An incomplete save does not throw. It reports that it is not durable, and the next load
    // gives the same reason for its miss.
    expect(await saveWithoutMask()).toMatchObject({ durable: false, reason: 'missing_mask_bytes' });
    expect(await loadAnalysis(key, options)).toMatchObject({ cacheHit: false, reason: 'missing_mask_bytes' });
    await saveAnalysis({ ...key, elements: [element], masks }, options);
    await saveWithoutMask();
    expect(await loadAnalysis(key, options)).toMatchObject({ cacheHit: true });
  });

  it('refuses masks over 8 MiB', async () => {
    const bytes = new Uint8Array(8 * 1024 * 1024 + 1);
    await expect(
      saveAnalysis({ ...key, elements: [element], masks: [{ id: 'wall', bytes }] }, { cacheRootDir: root }),
    ).rejects.toMatchObject({ code: 'material_visualizer_analysis_cache_mask_too_large' });
  });
});

describe('geometry', () => {
  const [first, second] = ['0123456789abcdef', 'fedcba9876543210'];
  // The smallest valid geometry is one pixel, with three numbers each for the point and the normal
  // and one byte for the mask. `value` sets the first coordinate.
  const geometry = (value: number) => ({
    assetKey: 'asset:room',
    geometry: { roomAxis: { thetaDom: 1 } },
    maps: {
      width: 1,
      height: 1,
      points: Float32Array.of(value, 2, 3),
      normal: Float32Array.of(0, -1, 0),
      mask: Uint8Array.of(1),
    },
  });

  it('returns the same values, and only for the same image', async () => {
    const options = { cacheRootDir: root };
    await saveGeometry({ ...geometry(1.5), sourceImageHash: first }, options);
    const found = await loadGeometry({ assetKey: 'asset:room', expectedSourceImageHash: first }, options);
    expect(found).toMatchObject({ roomAxis: { thetaDom: 1 }, sourceImageHash: first });
    // The maps come back as bytes. Viewing the whole buffer as floats gives three numbers only if
    // the map has a buffer of its own, not a part of a larger one.
    expect(found && new Float32Array(found.maps.points.buffer)).toEqual(Float32Array.of(1.5, 2, 3));
    expect(await loadGeometry({ assetKey: 'asset:room', expectedSourceImageHash: second }, options)).toBeNull();
  });

  it('replaces geometry "if absent" only with newer geometry of another image', async () => {
    const options = { cacheRootDir: root };
    const save = (more: object) => saveGeometry({ ...geometry(1), writeMode: 'if-absent', ...more }, options);
    expect(await save({ sourceImageHash: first })).toMatchObject({ skipped: false });
    // A minute ahead is later than the time of the first save. The calls below show that neither a
    // later time nor another image is enough alone; only both together replace the geometry.
    const later = new Date(Date.now() + MINUTE).toISOString();
    expect(await save({ sourceImageHash: first, promotionSourceSavedAt: later })).toMatchObject({ skipped: true });
    expect(await save({ sourceImageHash: second })).toMatchObject({ skipped: true });
    expect(await save({ sourceImageHash: second, promotionSourceSavedAt: later })).toMatchObject({ skipped: false });
  });

  // Ten bytes can't be divided into floats of four bytes, and two numbers are one short of a
  // normal for a single pixel.
  it.each([
    [{ width: 0 }, 'invalid_size'],
    [{ points: new Uint8Array(10) }, 'invalid_map_bytes'],
    [{ normal: new Float32Array(2) }, 'invalid_normal_length'],
    [{ mask: null }, 'invalid_maps'],
  ])('refuses maps with %o', async (change, code) => {
    // Only one map or dimension changes per case and the others stay valid, so the code can only
    // come from that change.
    const { maps, ...rest } = geometry(1);
    await expect(saveGeometry({ ...rest, maps: { ...maps, ...change } }, { cacheRootDir: root })).rejects.toMatchObject(
      { code: `material_visualizer_moge2_geometry_cache_${code}` },
    );
  });
});
