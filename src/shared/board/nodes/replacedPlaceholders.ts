/**
 * The image of an AI job has another id than the placeholder that it replaces. Its `placeholderId` tells comments
 * and selections which image to use instead.
 */

import type { BoardNode, Point, Size } from '../model.ts';

/** Returns the position of a replacement with this size in the middle of its placeholder. */
export function centerInPlaceholder({ position, style }: Pick<BoardNode, 'position' | 'style'>, size: Size): Point {
  const [width, height] = [Number(style?.width), Number(style?.height)];
  if (width === size.width && height === size.height) return position;
  return {
    x: Math.round(position.x + (width - size.width) / 2),
    y: Math.round(position.y + (height - size.height) / 2),
  };
}
