/** Maps file extensions to MIME types and back, for the asset store. */

const MIME_BY_EXTENSION = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['webp', 'image/webp'],
  ['gif', 'image/gif'],
  ['bmp', 'image/bmp'],
  ['mp4', 'video/mp4'],
  ['mov', 'video/quicktime'],
  ['webm', 'video/webm'],
  ['mkv', 'video/x-matroska'],
  ['glb', 'model/gltf-binary'],
  ['fbx', 'application/octet-stream'],
  ['obj', 'text/plain'],
  ['pdf', 'application/pdf'],
  ['ppt', 'application/vnd.ms-powerpoint'],
  ['pptx', 'application/vnd.openxmlformats-officedocument.presentationml.presentation'],
  ['dwg', 'application/acad'],
]);

/** "application/octet-stream" is left out, because it is used for many kinds of files. */
const EXTENSION_BY_MIME = new Map([
  ...[...MIME_BY_EXTENSION]
    .filter(([ext]) => ext !== 'jpeg' && ext !== 'fbx')
    .map(([ext, mime]) => [mime, ext] as const),
  ['image/jpg', 'jpg'] as const,
]);

/** Browsers often don't report a MIME type for these formats. */
const UNTYPED_EXTENSIONS = ['mkv', 'glb', 'fbx', 'obj'];

export function extToMime(ext: string | null | undefined): string {
  return MIME_BY_EXTENSION.get(plainExtension(ext)) ?? 'image/png';
}

export function mimeToExt(mime: string | null | undefined): string {
  return knownExtensionOf(mime) ?? 'png';
}

export function knownExtensionOf(mime: string | null | undefined): string | null {
  return EXTENSION_BY_MIME.get((mime ?? '').toLowerCase()) ?? null;
}

export function isAssetExtMimeAllowed(ext: string | null | undefined, mime: string | null | undefined): boolean {
  const type = (mime ?? '').trim().toLowerCase();
  if (extToMime(ext) === type) return true;
  return type === 'application/octet-stream' && UNTYPED_EXTENSIONS.includes(plainExtension(ext));
}

/** Returns the extension in lower case and without the leading dot. */
export function plainExtension(ext: string | null | undefined): string {
  return (ext ?? '').replace(/^\./, '').toLowerCase();
}
