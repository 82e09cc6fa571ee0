/**
 * Downloads and stores the model files that run in windows, in one folder for each feature and version. All accounts
 * share them.
 */
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { ModelCacheResult, ModelFileBytes, ModelFileStatus } from '../../../shared/vision/modelFiles.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { sha256OfFile } from '../../utils/contentHash.ts';
import { httpFetch } from '../../utils/http.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { downloadModelFile } from './modelDownload.ts';
import {
  assertAllowedAddress,
  assertDownloadable,
  getManifestUrl,
  type ModelAssetCacheConfig,
  type ModelFileSpec,
  normalizeManifest,
} from './modelManifest.ts';

/**
 * Each part has a default in createModelAssetCache, so callers pass only what they want to
 * replace. The tests replace the environment and the folder to work against a local server.
 */
export interface ModelAssetCacheParts {
  fetch?: typeof httpFetch;
  environment?: Readonly<Record<string, string | undefined>>;
  getModelFolder?: () => string;
  onProgress?: (loaded: number, total: number) => void;
}

export interface ModelAssetCache {
  getStatus(): Promise<ModelCacheResult>;
  /** Downloads missing and damaged files, or all files with `force`. */
  prepare(options?: { force?: boolean }): Promise<ModelCacheResult>;
  /** Never downloads. */
  readFileBytes(request: { key?: unknown }): Promise<ModelFileBytes>;
}

/**
 * The state of one call, derived from the manifest. `manifestUrl` is null if no location is
 * configured, and then each spec has an empty URL.
 */
interface ResolvedModel {
  manifestUrl: string | null;
  version: string;
  cacheDir: string;
  specs: readonly ModelFileSpec[];
}

/**
 * Covers the whole manifest request, including reading its body, because the signal stays attached
 * to the response.
 */
const MANIFEST_TIMEOUT_MS = 30_000;

/**
 * Status, preparation and reading all start with resolveModel and judge files with `inspect`, so
 * they agree on what counts as valid. Apart from the running preparation, the cache keeps no state
 * in memory: the manifest and the disk decide at every call.
 */
export function createModelAssetCache(
  config: ModelAssetCacheConfig,
  {
    fetch = httpFetch,
    environment = process.env,
    getModelFolder = PATHS.MODEL_DIR,
    onProgress = () => {},
  }: ModelAssetCacheParts = {},
): ModelAssetCache {
  const { label, requiredFileKeys, fileLabelOf } = config;
  const preparing = createSingleFlight<ModelCacheResult>();

  /** Reads the manifest again at every call, so that a new version is noticed. */
  async function resolveModel(): Promise<ResolvedModel> {
    const given = getManifestUrl(config, environment);
    // Without a location, an empty manifest stands in. normalizeManifest then supplies the default
    // version and file names, so files that are already on disk can still be found.
    const url = given ? assertAllowedAddress(given, { what: 'manifest' }, config, environment) : null;
    const { version, files: specs } = normalizeManifest(url ? await fetchManifest(url) : {}, config);
    // The version is a folder of its own, so files of two versions don't overwrite each other.
    // 'bg-remover/isnet' with version 'v1' becomes bg-remover/isnet/v1 below the model folder.
    const cacheDir = files.join(getModelFolder(), ...config.featureId.split('/').filter(Boolean), version);
    const addressed = specs.map((spec) => {
      if (!spec.url || !url) return { ...spec, url: '' };
      const what = spec.key === 'model' ? 'model' : `${spec.key} model`;
      // File URLs may be relative to the manifest: 'weights.onnx' resolves to a file beside it.
      // Passing the manifest URL as the base also makes its host an allowed one for the files.
      return { ...spec, url: assertAllowedAddress(spec.url, { what, base: url }, config, environment).href };
    });
    return { manifestUrl: url?.href ?? null, version, cacheDir, specs: addressed };
  }

  async function fetchManifest(url: URL): Promise<unknown> {
    const signal = AbortSignal.timeout(MANIFEST_TIMEOUT_MS);
    // A redirect is an error because only the original address has passed the host check.
    // 'no-store' keeps an HTTP cache from answering with an old manifest.
    const response = await fetch(url, { redirect: 'error', cache: 'no-store', signal });
    if (response.ok) return response.json();
    // An unread body could keep the connection occupied, so it is cancelled before the error is
    // thrown.
    await response.body?.cancel();
    throw new Error(`${label} model manifest request failed: ${response.status}`);
  }

  // `sizeValid` is null if the file is missing, and `shaValid` is null if nothing could be hashed.
  // A null checksum result doesn't make a file invalid, so without a size and checksum in the
  // manifest an existing file counts as valid.
  async function inspect({ cacheDir }: ResolvedModel, spec: ModelFileSpec): Promise<ModelFileStatus> {
    const path = files.join(cacheDir, spec.fileName);
    const status = await files.stat(path).catch(() => null);
    // Hashing reads the whole file, so it is skipped if the file is missing or there is nothing to
    // compare with.
    const sha256 = status && spec.sha256 ? await sha256OfFile(path) : null;
    const sizeValid = status && (!spec.bytes || status.size === spec.bytes);
    const shaValid = sha256 === null ? null : sha256 === spec.sha256;
    return {
      key: spec.key,
      fileName: spec.fileName,
      path,
      fileUrl: files.toFileUrl(path),
      url: spec.url || null,
      expectedBytes: spec.bytes,
      expectedSha256: spec.sha256 || null,
      exists: status !== null,
      valid: sizeValid === true && shaValid !== false,
      bytes: status?.size ?? 0,
      sha256,
      sizeValid,
      shaValid,
    };
  }

  // `cached` requires every required key to be valid. A key without a status counts as not cached,
  // which is why the empty list from prepareFiles gives `cached: false`.
  function resultOf({ manifestUrl, version, cacheDir }: ResolvedModel, statuses: readonly ModelFileStatus[]) {
    const byKey = Object.fromEntries(statuses.map((status) => [status.key, status]));
    return {
      ok: true as const,
      configured: manifestUrl !== null,
      code: manifestUrl === null ? (config.missingManifestCode ?? null) : null,
      manifestUrl,
      version,
      cacheDir,
      cached: requiredFileKeys.every((key) => byKey[key]?.valid),
      files: byKey,
    };
  }

  async function getStatus(): Promise<ModelCacheResult> {
    const model = await resolveModel();
    const statuses: ModelFileStatus[] = [];
    // The files are inspected one after another, so at most one large file is hashed at a time
    // within a call.
    for (const spec of model.specs) statuses.push(await inspect(model, spec));
    return resultOf(model, statuses);
  }

  async function prepareFiles(force: boolean): Promise<ModelCacheResult> {
    const model = await resolveModel();
    // Without a manifest there is nothing to download. The result has `configured: false` and no
    // files, even if some are on disk; getStatus would list them.
    if (!model.manifestUrl) return resultOf(model, []);
    // All specs are checked before the first download, so a faulty second entry doesn't cost the
    // download of the first.
    assertDownloadable(model.specs, config);
    await files.ensureDir(model.cacheDir);
    const statuses: ModelFileStatus[] = [];
    for (const spec of model.specs) {
      const status = await inspect(model, spec);
      // With `force`, a valid file is downloaded too. It stays in place until downloadModelFile
      // renames the new one over it.
      if (status.valid && !force) {
        statuses.push({ ...status, downloaded: false });
        continue;
      }
      await downloadModelFile({
        fetch,
        url: spec.url,
        path: status.path,
        sha256: spec.sha256,
        bytes: spec.bytes ?? 0,
        maxFileBytes: config.maxFileBytes,
        timeoutMs: config.modelFetchTimeoutMs,
        label,
        fileLabel: fileLabelOf(spec.key),
        onProgress,
      });
      // The file is inspected again because `status` describes the state before the download.
      statuses.push({ ...(await inspect(model, spec)), downloaded: true });
    }
    return resultOf(model, statuses);
  }

  return {
    getStatus,
    // Forced and unforced calls share the key '', so they belong to the same flight.
    prepare: (options) => preparing.run('', () => prepareFiles(recordOf(options).force === true)),
    async readFileBytes(request) {
      // The key may be left out only if the model has one file. For a model with two, it becomes
      // '' and is refused below as '<empty>'.
      const key = textOf(recordOf(request).key) || (requiredFileKeys.length === 1 ? requiredFileKeys[0] : '');
      if (!requiredFileKeys.includes(key)) {
        throw new Error(`Unsupported ${label} model file key: ${key || '<empty>'}`);
      }
      // Reading verifies the whole model first, so a valid decoder is refused while the encoder is
      // missing. With a configured manifest, this also requests it and fails if the host can't be
      // reached.
      const { cached, files: statuses, version } = await getStatus();
      const file = statuses[key];
      if (!cached || !file) throw new Error(`${config.readLabelOf(key)} is not cached`);
      const bytes = new Uint8Array(await files.readFile(file.path));
      return { ok: true, key, version, byteLength: bytes.length, bytes };
    },
  };
}
