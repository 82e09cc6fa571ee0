/*
 * Exercises the image cache, the rules for media keys and the public download with a temporary
 * folder and scripted answers, so nothing is fetched from the network. Each test gets its own
 * folder and a stubbed `R2_PUBLIC_URL_BASE`, which are removed afterwards. The cache tests use the
 * fake download from `setUp`: its call count shows what was reused, and the files in the folder
 * show what was kept. The remaining tests compare addresses built from keys and follow chains of
 * redirects.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createOnlineMediaCache } from './mediaCache.ts';
import { isVersionedOnlineLibraryMediaKey, storedUrlToR2Key } from './mediaKeys.ts';
import { buildPublicOnlineLibraryMediaUrl, fetchPublicOnlineLibraryMedia } from './publicMediaFetch.ts';

const ORIGIN = 'https://media.example';
const KEY = 'online-library/thumbs/oak.webp';
const VERSIONED = `online-library/thumbs/v1/00000000-0000-4000-8000-000000000001/${'a'.repeat(64)}.webp`;

let folder: string;
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'media-'));
  // The base ends with a slash, while the addresses expected below have a single slash before the
  // key, so the slash must not be doubled.
  vi.stubEnv('R2_PUBLIC_URL_BASE', `${ORIGIN}/`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  fs.rmSync(folder, { recursive: true });
});

/**
 * The default limits are far above what the tests store, so images are deleted only where a test
 * passes its own. A key containing `gone` stands for a missing object.
 */
function setUp(limits = { files: 100, bytes: 1_000_000 }) {
  const fetchMedia = vi.fn(async (key: string) =>
    key.includes('gone')
      ? { ok: false as const, error: 'http_404' }
      : { ok: true as const, buffer: new Uint8Array([1, 2, 3]), contentType: 'image/webp', size: 3 },
  );
  return { fetchMedia, cache: createOnlineMediaCache({ getFolder: () => folder, fetchMedia, limits }) };
}

test('downloads an image once for all accounts, and again for a new version', async () => {
  const { cache, fetchMedia } = setUp();
  // The bare key and the full address name the same image and are requested at the same time, so
  // they must share one download.
  const [one, other] = await Promise.all([
    cache.cacheMedia({ url: KEY }),
    cache.cacheMedia({ url: `${ORIGIN}/${KEY}` }),
  ]);
  expect([one.source, other.filePath]).toEqual(['remote', one.filePath]);
  expect(await cache.cacheMedia({ url: KEY, returnBuffer: false })).toMatchObject({ source: 'cache', size: 3 });
  await cache.cacheMedia({ url: KEY, updatedAt: '2026' });
  // One download for the first image and one for the new `updatedAt`. The two calls at the start
  // and the one answered from the cache add none.
  expect(fetchMedia).toHaveBeenCalledTimes(2);
  fs.rmSync(one.filePath);
  expect((await cache.cacheMedia({ url: KEY })).source).toBe('remote');
});

test('leaves no files behind after a failed download', async () => {
  const { cache } = setUp();
  await expect(cache.cacheMedia({ url: 'online-library/gone.webp' })).rejects.toThrow('r2_download_failed: http_404');
  expect(fs.readdirSync(folder)).toEqual([]);
});

// The cases are a foreign host, a key outside `online-library/`, a path that leaves it through
// `..`, and an absolute path. All must fail before the download is called.
test.for([`https://elsewhere.example/${KEY}`, 'users/1/assets/a.png', 'online-library/../users/a.png', '/etc/passwd'])(
  'does not download %s',
  async (url) => {
    const { cache, fetchMedia } = setUp();
    await expect(cache.cacheMedia({ url })).rejects.toThrow('unsupported_media_cache_url');
    expect(fetchMedia).not.toHaveBeenCalled();
  },
);

test('deletes the least recently used images when it is full', async () => {
  // The modification times rise by a second from file 0 to file 9, which makes file 0 the oldest.
  for (let old = 0; old < 10; old += 1) {
    const file = path.join(folder, `${String(old).padStart(64, '0')}.webp`);
    fs.writeFileSync(file, 'old');
    fs.utimesSync(file, 1_000 + old, 1_000 + old);
  }
  // With 3 bytes each, the ten old files and the new image take 33 of 1,000 bytes, so the limit of
  // 10 files is what counts. Eight files must remain, fewer than the limit, and the new image must
  // be one of them.
  const { filePath } = await setUp({ files: 10, bytes: 1_000 }).cache.cacheMedia({ url: KEY });
  const left = fs.readdirSync(folder);
  expect(left).toHaveLength(8);
  expect(left).toContain(path.basename(filePath));
  expect(left).not.toContain(`${'0'.repeat(64)}.webp`);
});

test('adds no version to the address of an immutable key', () => {
  const updatedAt = '2026-01-05 10:00';
  expect(buildPublicOnlineLibraryMediaUrl(KEY, { updatedAt })).toBe(`${ORIGIN}/${KEY}?v=2026-01-05%2010%3A00`);
  expect(buildPublicOnlineLibraryMediaUrl(VERSIONED, { updatedAt })).toBe(`${ORIGIN}/${VERSIONED}`);
  expect(isVersionedOnlineLibraryMediaKey(`${VERSIONED}?x`)).toBe(false);
  expect(storedUrlToR2Key(`${ORIGIN}/online-library/a%20b.png?v=1`)).toBe('online-library/a b.png');
});

test.for([
  ['two redirects', [[302, `${ORIGIN}/a`], [302, `${ORIGIN}/b`], [200]], { ok: true, size: 2 }],
  [
    'a third redirect',
    [
      [302, '/a'],
      [302, '/b'],
      [302, '/c'],
    ],
    { ok: false, error: 'redirect_limit' },
  ],
  ['a redirect without encryption', [[302, 'http://media.example/a']], { ok: false, error: 'redirect_https_required' }],
  ['a missing object', [[404]], { ok: false, error: 'http_404' }],
] as const)('handles %s', async ([, answers, expected]) => {
  let step = 0;
  const request = async () => {
    // Each request takes the next scripted answer. One request too many gets status 500, so
    // following a redirect beyond the limit would show up as a different error.
    const [status, location] = answers[step] ?? [500];
    step += 1;
    return new Response(status === 200 ? 'ok' : null, { status, headers: location ? { location } : {} });
  };
  expect(await fetchPublicOnlineLibraryMedia(KEY, {}, { request: request as never })).toMatchObject(expected);
});
