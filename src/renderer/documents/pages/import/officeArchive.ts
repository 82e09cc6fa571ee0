/** The unzipped parts of a Word or Hangul file, by path. */
import { parseXml, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readZipArchive, type ZipLimits } from '../../../../shared/office/zipArchive.ts';
import type { ImportedImage } from './documentPieces.ts';
import type { ImageView } from './imageView.ts';

export type OfficeArchive = ReadonlyMap<string, Uint8Array<ArrayBuffer>>;

/** Far above the values of real documents. */
const LIMITS: ZipLimits = { maxParts: 10_000, maxPartBytes: 128 * 1024 ** 2, maxTotalBytes: 256 * 1024 ** 2 };

export function openOfficeArchive(bytes: Uint8Array): OfficeArchive {
  return readZipArchive(bytes, LIMITS);
}

/** Returns undefined if the part does not exist. Throws if its XML is damaged. */
export function xmlPartOf(archive: OfficeArchive, path: string): XmlElement | undefined {
  const bytes = archive.get(path);
  return bytes && parseXml(new TextDecoder().decode(bytes));
}

/** Returns undefined for a damaged part, too. Use it for parts without which the text can be read. */
export function soundXmlPartOf(archive: OfficeArchive, path: string): XmlElement | undefined {
  try {
    return xmlPartOf(archive, path);
  } catch {
    return undefined;
  }
}

export type AddImage = (path: string, view?: ImageView) => number | null;

/** Collects the images of a document. An image that is shown several times is stored only once. */
export function createImageList(archive: OfficeArchive): { images: ImportedImage[]; addImage: AddImage } {
  const images: ImportedImage[] = [];
  const known = new Map<string, number>();
  function addImage(path: string, view?: ImageView): number | null {
    const bytes = archive.get(path);
    if (!bytes) return null;
    const key = path + JSON.stringify(view);
    const index =
      known.get(key) ?? images.push({ name: path.split('/').at(-1) ?? '', bytes, ...(view && { view }) }) - 1;
    known.set(key, index);
    return index;
  }
  return { images, addImage };
}
