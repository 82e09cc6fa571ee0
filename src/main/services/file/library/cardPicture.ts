/** Creates the thumbnail for the card of a photo. Uploads and views continue without one. */
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { libraryFileFormat } from '../../../../shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import { isCardPicture } from '../../../../shared/fileLibrary/transferParts.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { INPUT_PIXEL_LIMIT, imageWork, loadImageLibrary } from '../assets/images/imageLibrary.ts';

const PHOTOS = ['.jpg', '.jpeg', '.png', '.webp', '.gif', '.tif', '.tiff', '.avif'];
const SOURCE_MAX_BYTES = 200 * 1024 * 1024;
/** The second step is used if the result of the first one is too large. */
const STEPS = [
  { edge: 480, quality: 70 },
  { edge: 320, quality: 50 },
];
/**
 * The first bytes of photo formats. The decoder checks only the content, so a vector drawing with the name of a photo
 * must not reach it.
 */
const SIGNATURES: readonly { at: number; hex: string }[] = [
  { at: 0, hex: 'ffd8ff' },
  { at: 0, hex: '89504e470d0a1a0a' },
  { at: 0, hex: '47494638' },
  { at: 8, hex: '57454250' },
  { at: 0, hex: '49492a00' },
  { at: 0, hex: '4d4d002a' },
  { at: 4, hex: '6674797061766966' },
  { at: 4, hex: '6674797061766973' },
];

export async function makeCardPicture(
  path: string,
  { fileName, sizeBytes }: { fileName: string; sizeBytes: number },
): Promise<Uint8Array | null> {
  if (!canMakeCardPicture(fileName) || sizeBytes > SOURCE_MAX_BYTES) return null;
  try {
    if (!(await startsLikePhoto(path))) return null;
    const sharp = await loadImageLibrary();
    for (const { edge, quality } of STEPS) {
      const picture = await imageWork.run(() =>
        sharp(path, { limitInputPixels: INPUT_PIXEL_LIMIT, sequentialRead: true, failOn: 'none' })
          .rotate()
          .resize(edge, edge, { fit: 'inside', withoutEnlargement: true })
          .webp({ quality })
          .timeout({ seconds: 20 })
          .toBuffer(),
      );
      if (isCardPicture(picture)) return picture;
    }
  } catch (error) {
    console.warn('[file-library] no card picture was made:', codeOf(error) ?? 'image_unreadable');
  }
  return null;
}

export function canMakeCardPicture(fileName: string): boolean {
  try {
    return PHOTOS.includes(libraryFileFormat(fileName).extension);
  } catch {
    return false; // The library refuses the name.
  }
}

async function startsLikePhoto(path: string): Promise<boolean> {
  const handle = await files.open(path, 'r');
  try {
    const { buffer } = await handle.read(Buffer.alloc(16), 0, 16, 0);
    const head = buffer.toString('hex');
    return SIGNATURES.some(({ at, hex }) => head.startsWith(hex, at * 2));
  } finally {
    await handle.close();
  }
}
