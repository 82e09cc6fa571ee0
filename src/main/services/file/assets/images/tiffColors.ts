/** Corrects the colors of TIFF images that store brightness and color differences (YCbCr) without JPEG compression. */
import type { Sharp } from 'sharp';
import { readTiffNumber } from '../../../../../shared/assets/imageAppearance.ts';

const COMPRESSION = 259;
const PHOTOMETRIC = 262;
const SUBSAMPLING = 530;
const YCBCR = 6;
const JPEG_COMPRESSIONS = [6, 7];

const TO_RGB: [[number, number, number], [number, number, number], [number, number, number]] = [
  [1, 0, 1.402],
  [1, -0.344136, -0.714136],
  [1, 1.772, 0],
];
/** Color differences are stored with an offset of 128. The half rounds the results. */
const OFFSETS = TO_RGB.map(([, blue, red]) => 0.5 - 128 * (blue + red));

/** The image library takes such values for red, green and blue, unless the colors are stored at a lower resolution. */
export function withTiffColors(image: Sharp, bytes: Uint8Array): Sharp {
  const isUnconverted =
    readTiffNumber(bytes, PHOTOMETRIC) === YCBCR &&
    !JPEG_COMPRESSIONS.includes(readTiffNumber(bytes, COMPRESSION) ?? 0) &&
    readTiffNumber(bytes, SUBSAMPLING) === 1;
  return isUnconverted ? image.recomb(TO_RGB).linear([1, 1, 1], OFFSETS) : image;
}
