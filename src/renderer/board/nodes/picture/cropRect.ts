/** Computes the new bounds of a cropped image, so that the remaining part does not move on the board. */
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../../shared/board/model.ts';
import type { Region } from '../../stage/region.ts';
import type { NodePicture } from './pictureOf.ts';

/** Returns the visible part of the image. Two of its sides are hidden if the node has other proportions. */
export function shownRegion(node: Size, picture: Size): Region {
  const scale = Math.max(node.width / picture.width, node.height / picture.height);
  const [width, height] = [node.width / scale / picture.width, node.height / scale / picture.height];
  return { x: (1 - width) / 2, y: (1 - height) / 2, width, height };
}

export function croppedRect(node: Rect, shown: Region, wanted: Region): Rect {
  const [wide, high] = [node.width / shown.width, node.height / shown.height];
  return {
    x: Math.round(node.x + (wanted.x - shown.x) * wide),
    y: Math.round(node.y + (wanted.y - shown.y) * high),
    width: Math.max(1, Math.round(wanted.width * wide)),
    height: Math.max(1, Math.round(wanted.height * high)),
  };
}

/** Converts a region of the rotated image to one of the stored image. */
export function unrotatedRegion(region: Region, turns: NodePicture['turns']): Region {
  let { x, y, width, height } = region;
  for (let turn = 0; turn < turns; turn += 1) [x, y, width, height] = [y, 1 - x - width, height, width];
  return { x, y, width, height };
}
