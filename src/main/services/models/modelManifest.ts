/** Reads the manifest of a model: the URLs, sizes and checksums of its files. */
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { finiteNumber } from '../../../shared/records/numbers.ts';

export interface ModelAssetCacheConfig {
  /** The name of the model for error messages. */
  label: string;
  /** The path of the folder below the model folder. */
  featureId: string;
  defaultVersion: string;
  /** Relative to the public URL of the model host. */
  manifestPath: string;
  /** In the order in which the files are checked and downloaded. */
  requiredFileKeys: readonly [string, ...string[]];
  maxFileBytes: number;
  defaultFileNames?: Readonly<Record<string, string>>;
  /** Names of environment variables. The first one with a value is used. */
  publicBaseEnvVars: readonly string[];
  manifestEnvVars: readonly string[];
  allowedHostsEnvVar: string;
  modelFetchTimeoutMs: number;
  missingManifestCode?: string;
  /** If this is true, the manifest itself may describe the only file. */
  isSingleFile: boolean;
  fileLabelOf: (key: string) => string;
  readLabelOf: (key: string) => string;
}

export interface ModelFileSpec {
  key: string;
  fileName: string;
  /** Empty if the manifest has none. */
  url: string;
  sha256: string;
  bytes: number | null;
}

export interface NormalizedManifest {
  version: string;
  files: readonly ModelFileSpec[];
}

/** The default location of models, if no environment variable is set. */
const DEFAULT_PUBLIC_MODEL_BASE_URL = 'https://models.tarvexbrd.app/';
const VERSION = /^[A-Za-z0-9][A-Za-z0-9._-]{0,96}$/;
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

type Environment = Readonly<Record<string, string | undefined>>;

export function normalizeManifest(document: unknown, config: ModelAssetCacheConfig): NormalizedManifest {
  const manifest = recordOf(document);
  const version = readVersion(manifest.version || config.defaultVersion, config.label);
  const fileMap = recordOf(manifest.files ?? manifest.models ?? manifest);
  const specOf = (key: string) => {
    const entry = fileMap[key] ?? (config.isSingleFile ? (manifest.model ?? manifest) : undefined);
    return readSpec(key, recordOf(entry), config);
  };
  return { version, files: config.requiredFileKeys.map(specOf) };
}

export function readVersion(value: unknown, label: string): string {
  const version = String(value ?? '').trim();
  if (!VERSION.test(version)) throw new Error(`Invalid ${label} model version: ${version || '<empty>'}`);
  return version;
}

function readSpec(key: string, entry: LooseRecord, { label, defaultFileNames }: ModelAssetCacheConfig): ModelFileSpec {
  const given = String(entry.fileName ?? entry.filename ?? entry.name ?? '').trim();
  const last = given.split(/[\\/]/).at(-1) ?? '';
  const fileName = ['', '.', '..'].includes(last) ? (defaultFileNames?.[key] ?? `${key}.onnx`) : last;
  if (!/\.onnx$/i.test(fileName)) throw new Error(`Invalid ${label} model file name: ${fileName}`);
  return {
    key,
    fileName,
    url: String(entry.url ?? entry.href ?? '').trim(),
    sha256: String(entry.sha256 ?? entry.hash ?? '')
      .trim()
      .replace(/^sha256:/i, '')
      .toLowerCase(),
    bytes: finiteNumber(entry.bytes ?? entry.size ?? Number.NaN, null),
  };
}

/** Throws unless the manifest contains everything that is needed to verify the files. */
export function assertDownloadable(files: readonly ModelFileSpec[], config: ModelAssetCacheConfig): void {
  const { label, maxFileBytes, fileLabelOf } = config;
  for (const { key, url, sha256, bytes } of files) {
    if (!url) throw new Error(`${label} model manifest is missing ${key} url`);
    if (!/^[0-9a-f]{64}$/.test(sha256)) throw new Error(`${label} model manifest is missing valid ${key} sha256`);
    if (!bytes || !Number.isSafeInteger(bytes) || bytes < 1) {
      throw new Error(`${label} model manifest is missing valid ${key} byte size`);
    }
    if (bytes > maxFileBytes) throw new Error(`${fileLabelOf(key)} is larger than the allowed cache limit`);
  }
}

/** Returns null if the settings give no valid URL. */
export function getManifestUrl(config: ModelAssetCacheConfig, environment: Environment): string | null {
  const given = firstValue(config.manifestEnvVars, environment);
  return given ?? URL.parse(config.manifestPath, publicBaseOf(config, environment))?.href ?? null;
}

/** Throws unless the host is in the settings, because models run in the program's own windows. */
export function assertAllowedAddress(
  address: string,
  { what, base }: { what: string; base?: URL },
  config: ModelAssetCacheConfig,
  environment: Environment,
): URL {
  const { label } = config;
  const url = URL.parse(address, base);
  if (!url) throw new Error(`Invalid ${label} ${what} url`);
  const isLoopback = url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname);
  if (isLoopback) return url;
  if (url.protocol !== 'https:') throw new Error(`${label} ${what} url must use https`);
  const allowed = [
    base?.hostname,
    URL.parse(publicBaseOf(config, environment))?.hostname,
    ...(environment[config.allowedHostsEnvVar] ?? '').split(',').map((host) => host.trim().toLowerCase()),
  ];
  if (!allowed.includes(url.hostname)) throw new Error(`${label} ${what} url host is not allowed`);
  return url;
}

function publicBaseOf({ publicBaseEnvVars }: ModelAssetCacheConfig, environment: Environment): string {
  const base = firstValue(publicBaseEnvVars, environment) ?? DEFAULT_PUBLIC_MODEL_BASE_URL;
  return base.endsWith('/') ? base : `${base}/`;
}

function firstValue(names: readonly string[], environment: Environment): string | undefined {
  return names.map((name) => environment[name]?.trim()).find(Boolean);
}
