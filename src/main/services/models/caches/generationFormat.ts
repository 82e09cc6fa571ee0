/** The format of a stored generation: its limits, file names and manifest. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isRecord } from '../../../../shared/records/looseValues.ts';

/**
 * Each manifest carries this number and readManifest compares it strictly. Changing it makes every
 * generation already on disk unusable, so a load passes over them and reports a miss.
 */
export const STORE_VERSION = 1;
export const GENERATIONS_DIR_NAME = 'generations';
export const MANIFEST_FILE_NAME = 'manifest.json';
/**
 * This is both the default and the highest value a caller may set, so options can only lower it.
 * MAX_MANIFEST_BYTES works the same way, while the two DEFAULT_ limits can also be raised.
 */
export const MAX_FILES = 512;
export const MAX_MANIFEST_BYTES = 256 * 1024;
export const DEFAULT_MAX_FILE_BYTES = 512 * 1024 * 1024;
export const DEFAULT_MAX_GENERATION_BYTES = 768 * 1024 * 1024;

/**
 * The time has a fixed width of 13 digits, so that sorting the names as text also sorts them by
 * time. The store finds the newest generation that way and reads the captured digits back as a
 * number.
 */
export const GENERATION_NAME = /^gen-(\d{13})-[a-f0-9]{12}$/;
/**
 * A staging name has the same digits and suffix as its generation but another prefix.
 * GENERATION_NAME therefore never matches a folder that is still being written.
 */
export const STAGING_NAME = /^\.tmp-\d{13}-[a-f0-9]{12}$/;

export interface GenerationLimits {
  maxFiles: number;
  maxManifestBytes: number;
  maxFileBytes: number;
  maxGenerationBytes: number;
}

export interface GenerationFileRecord {
  path: string;
  byteLength: number;
  sha256: string;
}

export interface GenerationManifest {
  version: typeof STORE_VERSION;
  generationId: string;
  createdAt: string;
  files: readonly GenerationFileRecord[];
  metadata?: unknown;
}

/**
 * A limit whose `exceeded` is null has no upper bound apart from the safe integer check. The
 * `invalid` and `exceeded` values are keys of MESSAGES, so a new limit needs its messages there
 * too.
 */
const LIMITS = {
  maxFiles: { ceiling: MAX_FILES, fallback: MAX_FILES, invalid: 'invalid_max_files', exceeded: 'max_files_exceeded' },
  maxManifestBytes: {
    ceiling: MAX_MANIFEST_BYTES,
    fallback: MAX_MANIFEST_BYTES,
    invalid: 'invalid_manifest_limit',
    exceeded: 'manifest_limit_exceeded',
  },
  maxFileBytes: { ceiling: Infinity, fallback: DEFAULT_MAX_FILE_BYTES, invalid: 'invalid_file_limit', exceeded: null },
  maxGenerationBytes: {
    ceiling: Infinity,
    fallback: DEFAULT_MAX_GENERATION_BYTES,
    invalid: 'invalid_generation_limit',
    exceeded: null,
  },
} as const;

const MESSAGES = {
  missing_entry_dir: 'entryDir is required.',
  invalid_max_files: 'limit must be a positive safe integer.',
  invalid_manifest_limit: 'limit must be a positive safe integer.',
  invalid_file_limit: 'limit must be a positive safe integer.',
  invalid_generation_limit: 'limit must be a positive safe integer.',
  max_files_exceeded: `supports at most ${MAX_FILES} files per generation.`,
  manifest_limit_exceeded: `manifest limit cannot exceed ${MAX_MANIFEST_BYTES} bytes.`,
  invalid_file_path: 'file path is invalid.',
  unsafe_file_path: 'file path must be relative.',
  path_escape: 'path escaped its generation directory.',
  invalid_entry_dir: 'entry directory must be a real directory.',
  invalid_allowed_root: 'allowed root must be a real directory.',
  invalid_generations_dir: 'generations directory must be a real directory.',
  invalid_generation_dir: 'generation directory is invalid.',
  invalid_json: 'JSON payload is not serializable.',
  invalid_metadata: 'metadata is not serializable.',
  too_many_files: 'generation contains too many files.',
  duplicate_file: 'contains a duplicate file',
  file_too_large: 'file exceeds its byte limit',
  generation_too_large: 'generation exceeds its byte limit.',
  manifest_too_large: 'manifest exceeds its byte limit.',
  invalid_manifest_file: 'manifest file is invalid.',
  invalid_manifest: 'manifest is invalid.',
  invalid_file_size: 'file size is invalid.',
  invalid_checksum: 'checksum is invalid.',
  file_mismatch: 'file does not match its manifest.',
  checksum_mismatch: 'file checksum does not match.',
  unsafe_clear_root: 'cannot clear a filesystem root.',
} as const;

/** `detail.text` replaces the end of the message, and `detail.file` is added after a colon. */
export function storeFailure(code: keyof typeof MESSAGES, detail?: { text?: string; file?: string }): Error {
  // Only the wording changes with `detail`, since the error code is built from `code` alone. For
  // example, 'duplicate_file' with the file 'a.json' ends in "contains a duplicate file: a.json".
  const text = detail?.text ?? MESSAGES[code] + (detail?.file === undefined ? '' : `: ${detail.file}`);
  return codedError(`material_visualizer_local_cache_${code}`, { message: `Vozizora Vavedevodi local cache ${text}` });
}

export function normalizeLimits(options: Partial<GenerationLimits>): GenerationLimits {
  // An undefined or null option takes the fallback, and a numeric string such as '12' counts as
  // 12. Zero, negative numbers, fractions and NaN are refused. For maxFiles, 512 passes, 0 fails
  // as 'invalid_max_files' and 513 fails as 'max_files_exceeded'.
  const read = (name: keyof GenerationLimits) => {
    const { ceiling, fallback, invalid, exceeded } = LIMITS[name];
    const value = Number(options[name] ?? fallback);
    if (!Number.isSafeInteger(value) || value < 1) throw storeFailure(invalid);
    if (exceeded && value > ceiling) throw storeFailure(exceeded);
    return value;
  };
  return {
    maxFiles: read('maxFiles'),
    maxManifestBytes: read('maxManifestBytes'),
    maxFileBytes: read('maxFileBytes'),
    maxGenerationBytes: read('maxGenerationBytes'),
  };
}

/**
 * Matches names that some system can't store, or that lead out of the folder. The rules are the same on every platform.
 */
const UNSAFE_SEGMENT =
  /^$|^\.{1,2}$|^.{256,}$|[<>:"|?*\u0000-\u001f]|[. ]$|^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** Returns the path with "/" between its segments. */
export function normalizeRelativeFilePath(path: unknown): string {
  if (typeof path !== 'string' || !path || path.includes('\0') || path.length > 1024) {
    throw storeFailure('invalid_file_path');
  }
  // Backslashes are converted before the checks, so that both spellings meet the same rules. Thus
  // 'maps\a.bin' becomes 'maps/a.bin', and '..\a.bin' is split at the slash and refused for its
  // '..' segment.
  const normal = path.replaceAll('\\', '/');
  // The manifest's name is reserved at the top level in any letter case, because a payload file of
  // that name would collide with the manifest in the same folder. A path such as
  // 'sub/manifest.json' is still allowed.
  if (normal.startsWith('/') || /^[a-z]:/i.test(normal) || normal.toLowerCase() === MANIFEST_FILE_NAME) {
    throw storeFailure('unsafe_file_path');
  }
  // Each segment is tested by itself, so a bad name is found at any depth. An empty segment fails
  // as well, which refuses 'a//b' and 'a/'.
  if (normal.split('/').some((segment) => UNSAFE_SEGMENT.test(segment))) {
    throw storeFailure('unsafe_file_path', { text: 'file path contains an unsafe segment.' });
  }
  return normal;
}

/** Throws unless the document is the manifest of the generation with this id and is within the limits. */
export function readManifest(document: unknown, generationId: string, limits: GenerationLimits): GenerationManifest {
  if (!isRecord(document)) throw storeFailure('invalid_manifest');
  const { version, files } = document;
  // The id in the document must equal the name of the folder it was read from. A generation folder
  // that was copied or renamed to another id is therefore refused, even if its files are intact.
  if (version !== STORE_VERSION || document.generationId !== generationId || !Array.isArray(files)) {
    throw storeFailure('invalid_manifest', { text: 'manifest contract does not match.' });
  }
  if (files.length > limits.maxFiles) {
    throw storeFailure('too_many_files', { text: 'manifest contains too many files.' });
  }
  // Names are compared in lower case, because 'A.bin' and 'a.bin' are one file on a file system
  // that ignores case. The records keep the original spelling.
  const names = new Set<string>();
  let total = 0;
  const records = files.map((file: unknown): GenerationFileRecord => {
    // An entry that is not a record becomes an empty one, so it fails the path check with a coded
    // error instead of a TypeError.
    const record = isRecord(file) ? file : {};
    const path = normalizeRelativeFilePath(record.path);
    if (names.has(path.toLowerCase())) {
      throw storeFailure('duplicate_file', { text: 'manifest contains duplicate files.' });
    }
    names.add(path.toLowerCase());
    const byteLength = typeof record.byteLength === 'string' ? Number(record.byteLength) : record.byteLength;
    if (typeof byteLength !== 'number' || !isSize(byteLength) || byteLength > limits.maxFileBytes) {
      throw storeFailure('invalid_file_size');
    }
    // The digits must be lower case, because the checksum is later compared as plain text with a
    // computed one.
    if (typeof record.sha256 !== 'string' || !/^[a-f0-9]{64}$/.test(record.sha256)) {
      throw storeFailure('invalid_checksum');
    }
    // The total is checked after each file, so reading stops at the first file that goes over the
    // limit. A total equal to the limit passes.
    total += byteLength;
    if (total > limits.maxGenerationBytes) throw storeFailure('generation_too_large');
    return { path, byteLength, sha256: record.sha256 };
  });
  const { createdAt, metadata } = document;
  // Neither `createdAt` nor `metadata` is checked here. The order of generations depends on their
  // ids and not on `createdAt`, and judging the metadata is left to the caller's
  // `validateGeneration`.
  return { version: STORE_VERSION, generationId, createdAt: String(createdAt), files: records, metadata };
}

/**
 * Zero is allowed, so an empty file can be part of a generation.
 */
function isSize(value: number): boolean {
  return Number.isSafeInteger(value) && value >= 0;
}
