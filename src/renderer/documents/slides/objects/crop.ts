import { type FabricImage, Point, util } from 'fabric';
import { unionOf } from '../../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../../shared/board/model.ts';
import type { Region } from '../../../board/stage/region.ts';
import { clipPathOf } from '../canvas/imageMask.ts';
import { boxOf, moved, shiftOntoPage } from './geometry.ts';

/** Returns the part of the original image that is visible. */
export function shownPart(image: FabricImage): Region {
  const { width, height } = image.getOriginalSize();
  return {
    x: image.cropX / width,
    y: image.cropY / height,
    width: Math.min(1, image.width / width),
    height: Math.min(1, image.height / height),
  };
}

/**
 * Changes the visible part. What stays visible keeps its position and size on the page, so that dimensions stay at their
 * walls. But the image never extends further beyond the page than before.
 */
export function cropImage(image: FabricImage, { x, y, width, height }: Region, page: Size): void {
  const file = image.getOriginalSize();
  const next = {
    cropX: x * file.width,
    cropY: y * file.height,
    width: width * file.width,
    height: height * file.height,
  };
  const step = new Point(
    (next.cropX + next.width / 2 - image.cropX - image.width / 2) * image.scaleX * (image.flipX ? -1 : 1),
    (next.cropY + next.height / 2 - image.cropY - image.height / 2) * image.scaleY * (image.flipY ? -1 : 1),
  ).rotate(util.degreesToRadians(image.angle));
  const center = image.getCenterPoint().add(step);
  const paper = { x: 0, y: 0, width: page.width, height: page.height };
  const room = unionOf([paper, boxOf(image)]) ?? paper;
  image.set({ ...next, clipPath: clipPathOf({ sornImageMask: image.sornImageMask, ...next }) });
  image.setPositionByOrigin(center, 'center', 'center');
  image.setCoords();
  const shift = shiftOntoPage(moved(boxOf(image), { x: -room.x, y: -room.y }), room);
  image.set({ left: image.left + shift.x, top: image.top + shift.y });
  image.setCoords();
}
