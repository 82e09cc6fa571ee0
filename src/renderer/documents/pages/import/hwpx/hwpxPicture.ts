import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { attributeNamed, childNamed, elementNamed, numberNamed } from '../xmlNames.ts';

export interface HwpxPicture {
  /** The id of its binary item in the package. */
  imageRef: string;
  width: number;
  height: number;
  /** Null for an image within the line. */
  float: { relTo: string; offset: number } | null;
}

/** Returns null for a picture without an image. */
export function readHwpxPicture(picture: XmlElement): HwpxPicture | null {
  const imageRef = attributeNamed(elementNamed(picture, 'img'), 'binaryItemIDRef');
  if (!imageRef) return null;
  const size = childNamed(picture, 'sz');
  const place = childNamed(picture, 'pos');
  const isFloating = attributeNamed(place, 'treatAsChar') === '0';
  return {
    imageRef,
    width: numberNamed(size, 'width'),
    height: numberNamed(size, 'height'),
    float: isFloating
      ? {
          relTo: (attributeNamed(place, 'vertRelTo') ?? 'PARA').toUpperCase(),
          offset: numberNamed(place, 'vertOffset'),
        }
      : null,
  };
}
