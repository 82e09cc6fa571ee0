/** Decides in which format an image is stored, depending on its role. */

export const IMAGE_STORAGE_ROLES = Object.freeze({
  IMPORT: 'import',
  MASK: 'mask',
  PBR: 'pbr',
  BG_REMOVE: 'bgRemove',
} as const);
export const IMAGE_STORAGE_ROLE_VALUES = Object.freeze(Object.values(IMAGE_STORAGE_ROLES));

export type ImageStorageFormat = 'jpeg' | 'webp' | 'png';

export const IMAGE_STORAGE_FORMATS = Object.freeze({ JPEG: 'jpeg', WEBP: 'webp', PNG: 'png' } as const);
/**
 * `satisfies` makes the compiler demand an entry for each format, while `as const` keeps the
 * literal types.
 */
export const IMAGE_STORAGE_MIME_BY_FORMAT = Object.freeze({
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  png: 'image/png',
} as const satisfies Record<ImageStorageFormat, string>);
/**
 * The extension for "jpeg" is "jpg", because keys of stored assets that end in ".jpeg" are not
 * parsed.
 */
export const IMAGE_STORAGE_EXT_BY_FORMAT = Object.freeze({
  jpeg: 'jpg',
  webp: 'webp',
  png: 'png',
} as const satisfies Record<ImageStorageFormat, string>);
export const IMAGE_STORAGE_JPEG_QUALITY = 92;

export type ImageStorageFormatChoice =
  | { format: 'jpeg'; options: { quality: number } }
  | { format: 'webp'; options: { lossless: true } }
  | { format: 'png'; options: Record<string, never> };

/** For roles without a rule, the format depends on whether the image has an alpha channel. */
export function resolveImageStorageFormat({
  hasAlpha = false,
  role = null,
}: {
  hasAlpha?: boolean;
  /**
   * Accepts any string; unknown roles, "import" and null are all handled by the default case.
   */
  role?: string | null;
}): ImageStorageFormatChoice {
  const lossless = { format: 'webp', options: { lossless: true } } as const;
  switch (role) {
    // Masks stay lossless even without an alpha channel, since JPEG compression would alter their
    // pixel values.
    case IMAGE_STORAGE_ROLES.MASK:
      return lossless;
    case IMAGE_STORAGE_ROLES.PBR:
    case IMAGE_STORAGE_ROLES.BG_REMOVE:
      return { format: 'png', options: {} };
    default:
      // An opaque import becomes a JPEG of quality 92; with `hasAlpha` it becomes lossless WebP,
      // because JPEG can't store transparency.
      return hasAlpha ? lossless : { format: 'jpeg', options: { quality: IMAGE_STORAGE_JPEG_QUALITY } };
  }
}
