/*
 * Runs the model caches against a real HTTP server on the loopback interface and a temporary
 * folder, so that downloads, resumption and verification work on actual connections and files.
 * Each test sets the shared `manifest` and `answers` before it calls the cache, and the server
 * reads them at the time of a request. The server records what was asked in `requests`, which
 * shows whether a file was fetched again or continued. Separate tests at the end check the
 * manifest location and the mask URL rules without the server.
 */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createBgRemoverModelService } from './bgRemoverModelService.ts';
import { assertAllowedMaskUrl, fetchAutoSelectMaskImageBytes } from './maskImages.ts';
import { createModelAssetCache } from './modelAssetCacheService.ts';
import { MODEL_CONFIGS } from './modelConfigs.ts';
import { getManifestUrl, normalizeManifest } from './modelManifest.ts';

/**
 * 55 bytes of ASCII, so a cut after 20 leaves 35 to continue with.
 */
const MODEL = Buffer.from('the weights of a model, which are long enough to be cut');
const sha256 = createHash('sha256').update(MODEL).digest('hex');

/**
 * These variables are replaced before each test, so a queued answer or changed manifest doesn't
 * reach the next one.
 */
let folder: string;
let server: Server;
/** The answers of the model host to the next requests for the file. After that, it sends the whole file. */
let answers: ((range: string | undefined) => { body: Buffer; isCut?: boolean; status?: number })[];
/**
 * One entry per request: the last part of the path, followed by the range if there is one, as in
 * 'weights.onnx bytes=20-'.
 */
let requests: string[];
let manifest: object;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'models-'));
  answers = [];
  requests = [];
  // The prefix and the upper case check that the checksum is normalized before it is compared. The
  // URL is relative to the manifest, and the missing file name makes the cache use its default,
  // isnet-general-use.onnx.
  manifest = { version: 'v1', url: 'weights.onnx', sha256: `sha256:${sha256.toUpperCase()}`, bytes: MODEL.length };
  server = createServer((request, response) => {
    const { range } = request.headers;
    requests.push(`${request.url?.split('/').at(-1)}${range ? ` ${range}` : ''}`);
    // Manifest requests return before `answers` is touched, so the queue holds answers for model
    // files only.
    if (request.url?.endsWith('.json')) return void response.end(JSON.stringify(manifest));
    // 'bytes=20-' gives 20, and a request without a range gives 0.
    const start = Number(/\d+/.exec(range ?? '')?.[0] ?? 0);
    const { body, isCut, status } = answers.shift()?.(range) ?? { body: MODEL.subarray(start) };
    // A cut answer promises one byte more than it sends, so the client can't take the closed
    // connection for a complete response.
    response.writeHead(status ?? (start ? 206 : 200), { 'content-length': isCut ? body.length + 1 : body.length });
    response.write(body);
    // If the connection closed immediately, data that the client has not read yet would be lost.
    if (isCut) void vi.waitFor(hasBeginning).finally(() => response.destroy());
    else response.end();
  });
  // Port 0 lets the system choose a free port, which `open` reads from the server afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterEach(async () => {
  server.close();
  await rm(folder, { recursive: true });
});

/**
 * Must be called after the server listens, because it needs the port. Plain http works here since
 * assertAllowedAddress accepts it for loopback hosts.
 */
const open = (config = MODEL_CONFIGS.background, onProgress = () => {}) => {
  const environment = { R2_PUBLIC_URL_BASE: `http://127.0.0.1:${(server.address() as AddressInfo).port}/` };
  return createModelAssetCache(config, { environment, getModelFolder: () => folder, onProgress });
};
/**
 * Throws until the staging file has content, and vi.waitFor repeats it until then. The path is
 * fixed, so cut answers work only for the background model in version 'v1'.
 */
async function hasBeginning(): Promise<void> {
  const { size } = await stat(join(folder, 'bg-remover/isnet/v1/isnet-general-use.onnx.download'));
  expect(size).toBeGreaterThan(0);
}
/**
 * Lists the whole folder, so a leftover '.download' file would show up too.
 */
const stored = () => readdir(join(folder, 'bg-remover/isnet/v1'));

describe('downloads', () => {
  it('keeps a verified file, and reads it without downloading it again', async () => {
    const cache = open();
    expect(await cache.prepare()).toMatchObject({ cached: true, files: { model: { valid: true, downloaded: true } } });
    // The second call finds the size and checksum valid and skips the download.
    expect(await cache.prepare()).toMatchObject({ files: { model: { downloaded: false } } });
    expect(await cache.readFileBytes({})).toMatchObject({ bytes: new Uint8Array(MODEL), version: 'v1' });
    // Only the weights are counted, because the manifest is requested again by every call.
    expect(requests.filter((name) => name === 'weights.onnx')).toHaveLength(1);
    expect(await stored()).toEqual(['isnet-general-use.onnx']);
  });

  it('reports a download before the host has answered', async () => {
    const onProgress = vi.fn();
    answers = [() => ({ body: Buffer.alloc(0), status: 503 })];
    await expect(open(MODEL_CONFIGS.background, onProgress).prepare()).rejects.toThrow('503');
    // Progress is reported before the request is sent, so even a refused download shows 0 of 55
    // bytes.
    expect(onProgress).toHaveBeenCalledWith(0, MODEL.length);
  });

  it('continues an interrupted download', async () => {
    // Sends 20 of the 55 bytes and then closes the connection.
    answers = [() => ({ body: MODEL.subarray(0, 20), isCut: true })];
    const cache = open();
    await expect(cache.prepare()).rejects.toThrow();
    // The part exists only under its staging name, so the status doesn't show it as the model
    // file.
    expect(await cache.getStatus()).toMatchObject({ cached: false, files: { model: { exists: false } } });
    expect(await cache.prepare()).toMatchObject({ cached: true });
    // The range proves that the second attempt asked for the remaining 35 bytes instead of
    // starting over.
    expect(requests).toContain('weights.onnx bytes=20-');
  });

  it('deletes the downloaded part if the disk is full', async () => {
    // The original is kept because the mock below needs it to open a real file. Only writing
    // fails, so the staging file exists and there is something to delete.
    const openFile = fs.promises.open;
    const opening = vi.spyOn(fs.promises, 'open').mockImplementation(async (...target) => {
      const file = await openFile(...target);
      file.write = () => Promise.reject(codedError('ENOSPC'));
      return file;
    });
    await expect(open().prepare()).rejects.toThrow('ENOSPC');
    opening.mockRestore();
    expect(await stored()).toEqual([]);
  });

  it('starts over if the beginning was of another file', async () => {
    // The 20 zero bytes stay on disk as an ordinary interrupted part. The next call appends the
    // real last 35 bytes, which gives the right size of 55 but a wrong checksum. It then deletes
    // the part and downloads from 0 within the same call.
    answers = [() => ({ body: Buffer.alloc(20), isCut: true })];
    const cache = open();
    await expect(cache.prepare()).rejects.toThrow();
    expect(await cache.prepare()).toMatchObject({ cached: true });
  });

  // The first case changes only the byte at index 3, so the size still fits and the checksum must
  // catch it. The second has 54 instead of 55 bytes and fails at the size check.
  it.each([
    ['other bytes', Buffer.from(MODEL).fill(0, 3, 4), 'IS-Net model sha256 mismatch'],
    [
      'a shorter file',
      MODEL.subarray(1),
      `IS-Net model size mismatch: expected ${MODEL.length}, got ${MODEL.length - 1}`,
    ],
  ])('never stores %s', async (_, body, message) => {
    answers = [() => ({ body })];
    // There was no earlier part to blame, so the wrong content is an error at once, without a
    // second attempt. The folder remains, but it is empty.
    await expect(open().prepare()).rejects.toThrow(message);
    expect(await stored()).toEqual([]);
  });

  // Each change breaks one rule of an otherwise valid manifest, and each is refused before a model
  // file is requested. The size of 300 MiB exceeds this model's limit of 200 MiB. `name` is read
  // as a file name if no other is given, so a plain title without '.onnx' is refused.
  it.each([
    [{ url: 'https://example.com/model.onnx' }, 'IS-Net model url host is not allowed'],
    [{ url: 'http://example.com/model.onnx' }, 'IS-Net model url must use https'],
    [{ bytes: 300 * 1024 * 1024 }, 'IS-Net model is larger than the allowed cache limit'],
    [{ sha256: 'abc' }, 'IS-Net model manifest is missing valid model sha256'],
    [{ name: 'IS-Net' }, 'Invalid IS-Net model file name: IS-Net'],
    [{ version: '../v1' }, 'Invalid IS-Net model version: ../v1'],
  ])('refuses a manifest with %o', async (change, message) => {
    manifest = { ...manifest, ...change };
    await expect(open().prepare()).rejects.toThrow(message);
  });
});

describe('background removal', () => {
  // Covers both ways of handing over the model, as bytes and as an address. Each must repair a
  // damaged file first.
  it('downloads a damaged model again, and needs no network for an undamaged one', async () => {
    const service = createBgRemoverModelService({ publishFile: (path) => `address of ${path}` }, open());
    const loaded = { ok: true, version: 'v1', bytes: new Uint8Array(MODEL) };
    expect(await service.loadBgRemoverModel()).toEqual(loaded);
    // The count includes manifest requests, so the second load must not ask for the manifest
    // either.
    const before = requests.length;
    expect(await service.loadBgRemoverModel()).toEqual(loaded);
    expect(requests).toHaveLength(before);

    const file = join(folder, 'bg-remover/isnet/v1/isnet-general-use.onnx');
    // 10 of 55 bytes simulate a damaged file under its final name, which the size check detects.
    await writeFile(file, MODEL.subarray(0, 10));
    expect(await service.loadBgRemoverModel()).toEqual(loaded);
    expect(await readFile(file)).toEqual(MODEL);

    // The load above has repaired the file, so it is damaged again for the published address.
    await writeFile(file, MODEL.subarray(0, 10));
    const published = { ok: true, version: 'v1', address: `address of ${file}` };
    expect(await service.publishBgRemoverModel()).toEqual(published);
    expect(await readFile(file)).toEqual(MODEL);
  });
});

describe('segmentation', () => {
  it('reads a file only if the whole model is there', async () => {
    // The entries have no file names, so they are stored as encoder.onnx and decoder.onnx. The
    // server sends the same bytes for both URLs, so one checksum fits both.
    manifest = { version: 'v1', files: { encoder: manifest, decoder: { ...manifest, url: 'other.onnx' } } };
    const cache = open(MODEL_CONFIGS.segmentation);
    await expect(cache.readFileBytes({ key: 'decoder' })).rejects.toThrow('SAM2 decoder model is not cached');
    // An omitted key has no default here because the model has two files.
    await expect(cache.readFileBytes({})).rejects.toThrow('Unsupported SAM2 model file key: <empty>');
    await cache.prepare();
    expect(await cache.readFileBytes({ key: 'decoder' })).toMatchObject({ byteLength: MODEL.length });
  });
});

it('finds the manifest below the public address of the object store', () => {
  const config = MODEL_CONFIGS.lines;
  const path = 'models/material-visualizer/mlsd/manifest.json';
  // The base has no slash at its end. Without the one that getManifestUrl's helper adds, URL
  // resolution would replace the last part 'a' instead of keeping it.
  expect(getManifestUrl(config, { R2_PUBLIC_URL_BASE: 'https://x.example/a' })).toBe(`https://x.example/a/${path}`);
  // The second variable of the list is used because the first has no value, and the spaces around
  // it are removed.
  expect(getManifestUrl(config, { MLSD_MODEL_MANIFEST_URL: ' https://y.example/m ' })).toBe('https://y.example/m');
  // An empty manifest is not an error at this stage: the version comes from the configuration and
  // the URL is empty. Only a download requires more.
  expect(normalizeManifest({}, config)).toMatchObject({ version: 'mlsd-320-tiny-onnx-v1', files: [{ url: '' }] });
});

describe('mask images', () => {
  // The account and the domain together form the allowed host, so a bucket of another account on
  // the same domain must be refused.
  const environment = { R2_ACCOUNT_ID: 'abc', TARVEXBRD_OBJECT_STORE_DOMAIN: 'objects.example' };

  // The second value is the expected error code, or null if the URL is allowed. The http case uses
  // an allowed host, so only its scheme can be the reason for the refusal.
  it.each([
    ['https://v2.fal.media/mask.png', null],
    ['https://bucket.abc.objects.example/mask.png', null],
    ['https://bucket.other.objects.example/mask.png', 'material_visualizer_mask_host_blocked'],
    ['https://notfal.media/mask.png', 'material_visualizer_mask_host_blocked'],
    ['https://localhost/mask.png', 'material_visualizer_mask_host_blocked'],
    ['http://fal.media/mask.png', 'material_visualizer_mask_https_required'],
    ['mask.png', 'material_visualizer_mask_url_invalid'],
  ])('%s: %s', (url, code) => {
    const check = () => assertAllowedMaskUrl(url, environment);
    // An allowed URL comes back unchanged.
    if (code) expect(check).toThrow(expect.objectContaining({ code }));
    else expect(check().href).toBe(url);
  });

  it('are fetched with a limit of 8 MiB', async () => {
    const buffer = Buffer.from('mask');
    // The fake fetch makes the test independent of the network. Its 4 bytes must reappear as
    // `byteLength`, which is taken from the buffer.
    const fetchImage = vi.fn(async () => ({ buffer, mimeType: 'image/png', sizeBytes: 4, finalUrl: 'https://x' }));
    const url = 'https://fal.media/mask.png';
    expect(await fetchAutoSelectMaskImageBytes({ url }, { fetchImage })).toMatchObject({ byteLength: 4 });
    expect(fetchImage).toHaveBeenCalledWith({ url }, { maxBytes: 8 * 1024 * 1024 });
  });
});
