import { overlaps } from '../../../../shared/board/geometry/rects.ts';
import type { AreaRect } from '../../../../shared/channels/officeFiles.ts';

/**
 * The editor's window is always in front of the page, so it would hide messages and menus of the page. Returns the part
 * of the area that they leave free, above or below them.
 */
export function freeArea(area: AreaRect, covers: readonly AreaRect[]): AreaRect {
  const { x, width } = area;
  let [top, bottom] = [area.y, area.y + area.height];
  for (const cover of covers) {
    if (!overlaps({ x, y: top, width, height: bottom - top }, cover)) continue;
    const isBelowMiddle = cover.y + cover.height / 2 > (top + bottom) / 2;
    if (isBelowMiddle) bottom = Math.max(top, cover.y);
    else top = Math.min(bottom, cover.y + cover.height);
  }
  return { x, y: top, width, height: bottom - top };
}
