/*
 * Runs the furniture model service against a temporary folder, a fake fetch and a clock that is
 * set by hand, and checks the manifest rules directly. The fake fetch records the path of each
 * request, so the tests can tell whether an answer came from the network or from disk. Every call
 * of start() gives a service with empty memory, as after a restart, while the folder keeps its
 * files until the test ends.
 */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, test } from 'vitest';
import type { httpFetch } from '../../../utils/http.ts';
import { normalizeFurnitureModelManifest } from './furnitureManifest.ts';
import { createFurnitureModelService } from './furnitureModelService.ts';

const CHAIR = '0f0e0d0c-0b0a-4908-8706-050403020100';
const MODEL = Buffer.from('a chair with four legs');
/**
 * Two fields are meant to change on the way: 460.4 is rounded to 460, and the unknown lamp
 * 'candle' is left out of the answer.
 */
const entry = {
  file: 'chair.glb',
  sha256: createHash('sha256').update(MODEL).digest('hex'),
  bytes: MODEL.length,
  size: [0.46, 0.52, 0.81],
  sizeMm: [460.4, 520, 810],
  lamp: 'candle',
};
/**
 * The id is in capitals here, while the answer is expected to have it in lower case.
 */
const manifest = { version: 'v1', items: { [CHAIR.toUpperCase()]: entry } };

let folder: string;
let requests: string[];
let isOffline: boolean;
let clock: number;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'furniture-'));
  requests = [];
  isOffline = false;
  clock = 0;
});
afterEach(() => rm(folder, { recursive: true }));

const fetchImpl = (async (address: string) => {
  // Cuts off the base address and the fixed folder, so a recorded request reads 'v1/chair.glb'.
  requests.push(String(address).slice('https://x.example/models/furniture-3d/'.length));
  if (isOffline) throw new TypeError('fetch failed');
  return new Response(String(address).endsWith('.json') ? JSON.stringify(manifest) : MODEL);
}) as unknown as typeof httpFetch;
const start = (base = 'https://x.example/') =>
  createFurnitureModelService({
    rootDir: () => folder,
    fetchImpl,
    env: { R2_PUBLIC_URL_BASE: base },
    now: () => clock,
  });

it('downloads and verifies a model once, and then provides it without a connection', async () => {
  const first = start();
  expect(await first.manifest()).toEqual({
    ok: true,
    version: 'v1',
    items: { [CHAIR]: { size: entry.size, sizeMm: [460, 520, 810] } },
  });
  // Spaces and capitals in the requested id are removed before the lookup.
  const read = () => first.readModel(` ${CHAIR.toUpperCase()} `);
  expect(await Promise.all([read(), read()])).toEqual([
    { ok: true, bytes: new Uint8Array(MODEL) },
    { ok: true, bytes: new Uint8Array(MODEL) },
  ]);
  // Two reads at the same time led to one model request.
  expect(requests).toEqual(['manifest.json', 'v1/chair.glb']);

  isOffline = true;
  // The new service holds nothing in memory, so both the list and the model come from the folder.
  expect(await start().readModel(CHAIR)).toMatchObject({ ok: true });
  // The changed file no longer matches the manifest, so it is deleted, and the new download fails
  // offline. That leaves the version folder empty.
  await writeFile(join(folder, 'v1/chair.glb'), 'a broken chair, as long');
  expect(await start().readModel(CHAIR)).toMatchObject({ ok: false, code: 'furniture_3d_error' });
  expect(await readdir(join(folder, 'v1'))).toEqual([]);
});

it('shows the models even if the list cannot be saved', async () => {
  // A folder with the name of the saved list makes writing that list fail.
  await mkdir(join(folder, 'manifest.json'));
  expect(await start().manifest()).toMatchObject({ ok: true, version: 'v1' });
});

it('waits a minute after an error before it requests the list again', async () => {
  isOffline = true;
  const service = start();
  expect(await service.manifest()).toMatchObject({ ok: false, code: 'furniture_3d_unavailable' });
  // Still within the same minute, so no second request is sent. No copy was saved either, so the
  // item has no model.
  expect(await service.readModel(CHAIR)).toMatchObject({ ok: false, code: 'furniture_3d_no_model' });
  expect(requests).toHaveLength(1);
  isOffline = false;
  // Exactly on the limit: 60,000 - 0 >= 60,000 already allows the next request.
  clock = 60_000;
  expect(await service.manifest()).toMatchObject({ ok: true });
});

it('refuses unknown items and unencrypted hosts', async () => {
  expect(await start().readModel('../manifest')).toMatchObject({ code: 'furniture_3d_bad_item' });
  // The address is refused before fetch is called, so the list of requests stays empty.
  await start('http://x.example').manifest();
  expect(requests).toEqual([]);
});

test.each([
  ['a version that is a path', { ...manifest, version: 'v..' }],
  ['a list of items', { version: 'v1', items: [] }],
])('rejects the whole manifest for %s', (_, document) => {
  expect(normalizeFurnitureModelManifest(document)).toBeNull();
});

test.each([
  ['an unknown id', 'chair', entry],
  ['no bytes', CHAIR, { ...entry, bytes: 0 }],
  ['too many bytes', CHAIR, { ...entry, bytes: 4_194_305 }],
  ['a file in another folder', CHAIR, { ...entry, file: '../chair.glb' }],
  ['a missing side', CHAIR, { ...entry, size: [1, 2] }],
])('omits an entry with %s', (_, id, damaged) => {
  // The second entry is intact and has another id. A result of one key shows that the damaged
  // entry went and the intact one stayed.
  const items = { [id]: damaged, [CHAIR.replace('0f', '1f')]: entry };
  expect(Object.keys(normalizeFurnitureModelManifest({ version: 'v1', items })?.items ?? {})).toHaveLength(1);
});
