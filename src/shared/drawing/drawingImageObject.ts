/** Creates the object that shows an image on a page, centered and as large as possible. */
import { finiteNumberOf, recordOf } from '../records/looseValues.ts';
import { DRAWING_IMAGE_TYPE } from './drawingDocumentRepository.ts';
import { type DrawingPageSetup, normalizePageSetup } from './pageSetup.ts';

export interface DrawingImageObject {
  type: typeof DRAWING_IMAGE_TYPE;
  id: string;
  sornRole: 'drawing-image';
  sornDrawingMediaId: string;
  left: number;
  top: number;
  originX: 'center';
  originY: 'center';
  scaleX: number;
  scaleY: number;
  angle: number;
  opacity: number;
  visible: boolean;
  sornLocked: boolean;
}

export interface SourceDimensions {
  width?: number | null;
  height?: number | null;
}

/** Small images are enlarged. If the size of the image is unknown, it is treated as if it had the size of the page. */
export function createSourceImageDescriptor(
  mediaId: string,
  width: number,
  height: number,
  source?: SourceDimensions | null,
): DrawingImageObject {
  const scale = Math.min(width / Math.max(1, source?.width || width), height / Math.max(1, source?.height || height));
  return {
    type: DRAWING_IMAGE_TYPE,
    id: `drawing_image_${mediaId.slice(-12)}`,
    sornRole: 'drawing-image',
    sornDrawingMediaId: mediaId,
    left: width / 2,
    top: height / 2,
    originX: 'center',
    originY: 'center',
    scaleX: scale,
    scaleY: scale,
    angle: 0,
    opacity: 1,
    visible: true,
    sornLocked: false,
  };
}

/**
 * For pages whose drawing was created on another canvas. The image is placed in the frame of that canvas, so that both
 * are scaled to the page together. Without a valid frame, the image is placed directly on the page.
 */
export function createFramedSourceImageDescriptor(
  mediaId: string,
  pageSetup: DrawingPageSetup,
  source: SourceDimensions | null | undefined,
  frame: unknown,
): DrawingImageObject {
  const page = normalizePageSetup(pageSetup, pageSetup);
  const image = createSourceImageDescriptor(mediaId, page.width, page.height, source);
  const { left, top, width, height, scaleX, scaleY } = recordOf(frame);
  const frameLeft = finiteNumberOf(left);
  const frameTop = finiteNumberOf(top);
  const frameWidth = (finiteNumberOf(width) ?? 0) * (finiteNumberOf(scaleX) || 1);
  const frameHeight = (finiteNumberOf(height) ?? 0) * (finiteNumberOf(scaleY) || 1);
  if (frameLeft === null || frameTop === null || !(frameWidth > 0 && frameHeight > 0)) return image;
  return {
    ...image,
    left: frameLeft + frameWidth / 2,
    top: frameTop + frameHeight / 2,
    scaleX: image.scaleX * (frameWidth / page.width),
    scaleY: image.scaleY * (frameHeight / page.height),
  };
}
