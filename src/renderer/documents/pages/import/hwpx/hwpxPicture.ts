import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { type ImageView, imageViewOf } from '../imageView.ts';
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
  const width = numberNamed(size, 'width');
  const isSideways = quarterTurnsOf(picture) % 2 !== 0;
  const place = childNamed(picture, 'pos');
  const isFloating = attributeNamed(place, 'treatAsChar') === '0';
  return {
    imageRef,
    // `curSz` is the size before the rotation.
    width: (isSideways && numberNamed(childNamed(picture, 'curSz'), 'height')) || width,
    height: numberNamed(size, 'height'),
    float: isFloating
      ? {
          relTo: (attributeNamed(place, 'vertRelTo') ?? 'PARA').toUpperCase(),
          offset: numberNamed(place, 'vertOffset'),
        }
      : null,
  };
}

/** Returns undefined if the whole image is shown as it is stored. */
export function readHwpxView(picture: XmlElement): ImageView | undefined {
  const flip = childNamed(picture, 'flip');
  return imageViewOf({
    crop: cropOf(picture),
    quarterTurns: quarterTurnsOf(picture),
    isFlippedX: numberNamed(flip, 'horizontal') === 1,
    isFlippedY: numberNamed(flip, 'vertical') === 1,
  });
}

function cropOf(picture: XmlElement): ImageView['crop'] {
  const [shown, whole] = [childNamed(picture, 'imgClip'), childNamed(picture, 'imgDim')];
  const [width, height] = [numberNamed(whole, 'dimwidth'), numberNamed(whole, 'dimheight')];
  // Files without these values show the whole image.
  if (!width || !height || !numberNamed(shown, 'right') || !numberNamed(shown, 'bottom'))
    return { left: 0, top: 0, right: 0, bottom: 0 };
  return {
    left: numberNamed(shown, 'left') / width,
    top: numberNamed(shown, 'top') / height,
    right: 1 - numberNamed(shown, 'right') / width,
    bottom: 1 - numberNamed(shown, 'bottom') / height,
  };
}

function quarterTurnsOf(picture: XmlElement): number {
  return Math.round(numberNamed(childNamed(picture, 'rotationInfo'), 'angle') / 90);
}
