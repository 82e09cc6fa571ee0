/** Validates files that are uploaded to the online material library. */
import { MAX_ONLINE_LIBRARY_FILE_BYTES } from '../../limits.ts';

/** Slightly more than the largest file needs, because of the padding. */
const MAX_ONLINE_LIBRARY_BASE64_CHARS = Math.ceil((MAX_ONLINE_LIBRARY_FILE_BYTES * 4) / 3) + 16;

const BINARY = 'application/octet-stream';
/** The MIME types that are accepted for each extension. */
const ORIGINALS = {
  image: {
    '.jpg': ['image/jpeg', 'image/jpg'],
    '.jpeg': ['image/jpeg', 'image/jpg'],
    '.png': ['image/png'],
    '.webp': ['image/webp'],
  },
  '3d': {
    '.skp': [BINARY],
    '.obj': ['text/plain', BINARY],
    '.fbx': [BINARY],
    '.glb': ['model/gltf-binary', BINARY],
    '.zip': ['application/zip', 'application/x-zip-compressed', BINARY],
  },
} as const satisfies Record<string, Record<string, readonly string[]>>;

type OnlineFileType = keyof typeof ORIGINALS;

export function normalizeOnlineLibraryFileType(value: unknown): OnlineFileType {
  const type = typeof value === 'string' ? value.trim().toLowerCase() : '';
  if (type !== 'image' && type !== '3d') throw new Error('unsupported online library file type');
  return type;
}

export function assertUploadBuffer(bytes: unknown, label: string): Uint8Array {
  if (!(bytes instanceof Uint8Array) || bytes.length === 0) throw new Error(`${label} is empty`);
  if (bytes.length > MAX_ONLINE_LIBRARY_FILE_BYTES)
    throw new Error(`${label} exceeds ${MAX_ONLINE_LIBRARY_FILE_BYTES / 1024 ** 2} MB`);
  return bytes;
}

/** Accepts data URLs as well. */
export function decodeOnlineLibraryBase64(value: unknown, label = 'online library file'): Uint8Array {
  if (typeof value !== 'string' || !value) throw new Error(`${label} base64 required`);
  const text = value.slice(value.indexOf(',') + 1);
  if (!text) throw new Error(`${label} is empty`);
  if (text.length > MAX_ONLINE_LIBRARY_BASE64_CHARS)
    throw new Error(`${label} exceeds ${MAX_ONLINE_LIBRARY_FILE_BYTES / 1024 ** 2} MB`);
  const digits = text.replace(/={0,2}$/, '');
  if (/[^A-Za-z0-9+/]/.test(digits)) throw new Error(`${label} base64 is invalid`);
  // A single character at the end doesn't contain a complete byte.
  const whole = digits.length % 4 === 1 ? digits.slice(0, -1) : digits;
  return assertUploadBuffer(
    Uint8Array.from(atob(whole), (byte) => byte.charCodeAt(0)),
    label,
  );
}

export function assertThumbnailUpload(bytes: unknown, mime?: string | null): string {
  const thumbnail = assertUploadBuffer(bytes, 'thumbnail');
  const type = normalizedMime(mime, 'image/webp');
  if (type !== 'image/webp') throw new Error('unsupported thumbnail mime');
  const signature = String.fromCharCode(...thumbnail.subarray(0, 12));
  if (!/^RIFF.{4}WEBP$/s.test(signature)) throw new Error('thumbnail is not valid WebP data');
  return type;
}

export function assertOriginalUpload(file: {
  buffer: unknown;
  fileName: string;
  fileMime?: string | null;
  fileType: unknown;
}): { ext: string; fileType: OnlineFileType; mime: string } {
  assertUploadBuffer(file.buffer, 'online library file');
  const ext = /(?<!\.)\.[a-z0-9]+$/.exec(file.fileName.trim().toLowerCase())?.[0] ?? '';
  const fileType = normalizeOnlineLibraryFileType(file.fileType);
  const extensions: Readonly<Record<string, readonly string[]>> = ORIGINALS[fileType];
  const accepted = Object.hasOwn(extensions, ext) ? extensions[ext] : undefined;
  if (!accepted) throw new Error('unsupported online library file type or extension');
  const mime = normalizedMime(file.fileMime, fileType === '3d' ? BINARY : '');
  if (!accepted.includes(mime)) throw new Error('file mime does not match extension');
  return { ext, fileType, mime };
}

function normalizedMime(mime: string | null | undefined, fallback: string): string {
  return ((mime || fallback).trim().toLowerCase().split(';')[0] ?? '').trim();
}
