/** Responses about the model files that the main process downloads for the pages. */

/** `code` is the error code, `error` the message for the user. */
export interface VisionFailure {
  ok: false;
  code: string;
  error: string;
}

export interface ModelFileStatus {
  key: string;
  fileName: string;
  path: string;
  fileUrl: string;
  url: string | null;
  expectedBytes: number | null;
  expectedSha256: string | null;
  exists: boolean;
  /** True if the file is complete and unchanged. Other files can't be read. */
  valid: boolean;
  bytes: number;
  sha256: string | null;
  sizeValid: boolean | null;
  shaValid: boolean | null;
  /** Whether this request has downloaded the file. */
  downloaded?: boolean;
}

export interface ModelCacheResult {
  ok: true;
  /** False if no model host is configured. */
  configured: boolean;
  code: string | null;
  manifestUrl: string | null;
  version: string;
  cacheDir: string;
  /** True if all files of the model are on this computer. */
  cached: boolean;
  files: Readonly<Record<string, ModelFileStatus>>;
  /** The addresses of the valid files, by their keys, if they were requested. */
  addresses?: Readonly<Record<string, string>>;
}

export interface ModelFileBytes {
  ok: true;
  key: string;
  version: string;
  byteLength: number;
  bytes: Uint8Array<ArrayBuffer>;
}

export interface MaskImageBytes {
  ok: true;
  byteLength: number;
  bytes: Uint8Array<ArrayBuffer>;
  finalUrl: string;
  mimeType: string;
  sizeBytes: number;
  source?: 'local-cache';
}

/** The version prefix of placeholder models, which the local cloud provides instead of real ones. */
export const STAND_IN_VERSION_PREFIX = 'stand-in-';

export type VisionModel = 'background' | 'lines' | 'segmentation' | 'geometry';

export interface ModelDownloadProgress {
  model: VisionModel;
  loaded: number;
  total: number;
}
