/** The object that places a picture of the document on a page, fitted whole and centered. */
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

/** Small pictures are enlarged as well. Without the picture's size it is taken to fit. */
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
 * For a page whose marks were drawn on another canvas: the picture is placed in that canvas's frame, as the marks are,
 * and both are mapped onto the page together. Without a usable frame it is placed on the page itself.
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
