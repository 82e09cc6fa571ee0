/** Cuts the surfaces out of the photo of a design reference. */
import type { Point } from '../../../../shared/board/model.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { readPicture } from '../../../board/nodes/picture/readPicture.ts';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import { straightenQuad } from '../../retouch/perspective/warpPixels.ts';
import type { SurfaceId } from '../room/roomShape.ts';
import { type ConceptBrief, type DesignReference, FIRST_COLORS } from './conceptBrief.ts';

/** The corners in this order: top left, top right, bottom right, bottom left. */
type SurfaceCropQuad = readonly [Corner, Corner, Corner, Corner];
type Corner = readonly [x: number, y: number];

/** The cross product of two edges. Flatter corners don't show enough of the surface. */
const FLATTEST_CORNER = 1e-4;
const SIZE = { width: 480, height: 480 };

/** Returns null if there is no cut-out, or if the user has changed the surface since. */
export function cutOutOf({ domain, surfaces, designReference }: ConceptBrief, id: SurfaceId): unknown {
  const { materialSelection, color, description } = surfaces[id];
  const cutOut = designReference?.cutOuts?.[id];
  const isUnchanged = !materialSelection && color === FIRST_COLORS[domain][id] && description === cutOut?.description;
  return isUnchanged ? cutOut.corners : null;
}

/** Returns the surface as if it was photographed from the front. */
export async function drawCutOut({ assetId, boardId }: DesignReference, corners: unknown): Promise<Blob> {
  validateSurfaceCropQuad(corners);
  const photo = await readPicture(assetsOfBoard(boardId), assetId);
  const { width, height } = photo;
  const result = new OffscreenCanvas(SIZE.width, SIZE.height);
  const [pen, resultPen] = [new OffscreenCanvas(width, height).getContext('2d'), result.getContext('2d')];
  if (!pen || !resultPen) throw new Error('The surface could not be drawn.');
  pen.drawImage(photo, 0, 0);
  photo.close();
  const place = ([x, y]: Corner): Point => ({ x: x * width, y: y * height });
  const [a, b, c, d] = corners;
  const quad = [place(a), place(b), place(c), place(d)] as const;
  const { data } = straightenQuad(pen.getImageData(0, 0, width, height), quad, SIZE);
  resultPen.putImageData(new ImageData(data, SIZE.width), 0, 0);
  return result.convertToBlob({ type: 'image/png' });
}

export function validateSurfaceCropQuad(quad: unknown): asserts quad is SurfaceCropQuad {
  const isShare = (value: unknown) => typeof value === 'number' && value >= 0 && value <= 1;
  const isCorner = (corner: unknown) => Array.isArray(corner) && corner.length === 2 && corner.every(isShare);
  if (!Array.isArray(quad) || quad.length !== 4 || !quad.every(isCorner)) throw codedError('surface_crop_invalid_quad');
  const corners: readonly Corner[] = quad;
  const isConvex = corners.every(([x, y], index) => {
    const [nextX, nextY] = corners[(index + 1) % 4] as Corner;
    const [lastX, lastY] = corners[(index + 2) % 4] as Corner;
    return (nextX - x) * (lastY - nextY) - (nextY - y) * (lastX - nextX) > FLATTEST_CORNER;
  });
  if (!isConvex) throw codedError('surface_crop_degenerate_quad');
}
