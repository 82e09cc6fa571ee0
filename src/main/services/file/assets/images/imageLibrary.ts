/** The image library, loaded when the first picture needs it: it costs the start more than most modules together. */
import type sharp from 'sharp';
import { createPermits } from '../../../../../shared/async/permits.ts';

export type ImageLibrary = typeof sharp;

/** The widest square that WebP can hold. No picture is decoded without this limit: small files can hold huge ones. */
export const INPUT_PIXEL_LIMIT = 16_383 * 16_383;

/**
 * For whatever takes long. Each picture at work holds one of the four threads on which files are read and written, too,
 * and a save must not wait for somebody else's photographs.
 */
export const imageWork = createPermits(2);

let loading: Promise<ImageLibrary> | null = null;

export function loadImageLibrary(): Promise<ImageLibrary> {
  loading ??= import('sharp').then((module) => module.default);
  return loading;
}
