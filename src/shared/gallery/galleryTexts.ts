/** The texts that everybody sees in the gallery. The server accepts only what all programs can show. */
import { z } from 'zod';
import { GALLERY_DESCRIPTION_MAX_CODE_POINTS, GALLERY_TITLE_MAX_CODE_POINTS } from './gallery.ts';

const LABEL_MAX_CODE_POINTS = 80;

export const textUpTo = (codePoints: number, forbidden?: RegExp) =>
  z.string().refine((text) => text !== '' && [...text].length <= codePoints && !forbidden?.test(text));

/** A single line. */
export const galleryLabel = textUpTo(LABEL_MAX_CODE_POINTS, /[\p{Cc}\p{Zl}\p{Zp}]/u);
export const galleryTitle = galleryLabel.and(textUpTo(GALLERY_TITLE_MAX_CODE_POINTS));
export const galleryDescription = textUpTo(GALLERY_DESCRIPTION_MAX_CODE_POINTS, /[^\P{Cc}\n]|[\p{Zl}\p{Zp}]/u);
