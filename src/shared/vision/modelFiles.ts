/** Answers about the model files that the main process downloads for the pages. */

/** `code` is from the area that failed, `error` the message to show. */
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
  /** Complete and unchanged. Only such a file can be read. */
  valid: boolean;
  bytes: number;
  sha256: string | null;
  sizeValid: boolean | null;
  shaValid: boolean | null;
  /** Only after a download request: whether this file was fetched by it. */
  downloaded?: boolean;
}

export interface ModelCacheResult {
  ok: true;
  /** False if no model host is known. */
  configured: boolean;
  code: string | null;
  manifestUrl: string | null;
  version: string;
  cacheDir: string;
  /** All files of the model are on this computer. */
  cached: boolean;
  files: Readonly<Record<string, ModelFileStatus>>;
  /** Of the valid files, by their keys, if they were asked for. */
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

/** Versions of models that the local cloud serves in place of a real one begin with this. */
export const STAND_IN_VERSION_PREFIX = 'stand-in-';

export type VisionModel = 'background' | 'lines' | 'segmentation' | 'geometry';

export interface ModelDownloadProgress {
  model: VisionModel;
  loaded: number;
  total: number;
}
