import { DRAWING_IMAGE_TYPE } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import type { DrawingOverlayMediaEntry } from '../../../../shared/drawing/overlayMedia.ts';
import type { PictureElement } from '../model/elements.ts';
import type { ImportedPicture } from './overlayObjects.ts';
import type { PlacedBox } from './placement.ts';
import { rounded } from './shapeObjects.ts';

export function pictureObject(
  { mediaRef, srcRect, opacity = 1 }: Pick<PictureElement, 'mediaRef' | 'srcRect' | 'opacity'>,
  { x, y, w, h, angle, flipH, flipV }: PlacedBox,
): Omit<ImportedPicture, 'id'> {
  return {
    type: 'imported-picture',
    mediaRef,
    left: rounded(x + w / 2),
    top: rounded(y + h / 2),
    originX: 'center',
    originY: 'center',
    width: rounded(w),
    height: rounded(h),
    angle,
    flipX: flipH,
    flipY: flipV,
    opacity,
    crop: srcRect,
  };
}

/** Creates the stored object. Call it after adding the picture's file to the document. */
export function placePicture(
  { mediaRef: _, type: __, width, height, crop, ...object }: ImportedPicture,
  media: Pick<DrawingOverlayMediaEntry, 'id' | 'width' | 'height'>,
) {
  const { l = 0, t = 0, r = 0, b = 0 } = crop ?? {};
  const shown = { width: Math.max(1, media.width * (1 - l - r)), height: Math.max(1, media.height * (1 - t - b)) };
  return {
    ...object,
    type: DRAWING_IMAGE_TYPE,
    sornRole: 'drawing-image' as const,
    sornDrawingMediaId: media.id,
    cropX: rounded(media.width * l),
    cropY: rounded(media.height * t),
    width: rounded(shown.width),
    height: rounded(shown.height),
    scaleX: width / shown.width,
    scaleY: height / shown.height,
    visible: true,
    sornLocked: false,
  };
}
