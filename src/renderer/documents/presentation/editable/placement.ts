/** Computes the position of slide elements on a page. */
import type { Box, ElementTransform, GroupElement, SlideElement } from '../model/elements.ts';

export interface SlidePlacement {
  /** The slide's top left corner on the page. */
  left: number;
  top: number;
  /** Page pixels in one EMU. */
  scale: number;
}

export interface PlacedBox {
  x: number;
  y: number;
  w: number;
  h: number;
  /** In degrees. */
  angle: number;
  flipH: boolean;
  flipV: boolean;
}

export function elementPlacement(
  { transform }: { transform?: ElementTransform },
  { left, top, scale }: SlidePlacement,
): PlacedBox {
  const { x, y, cx, cy } = transform?.offset ?? { x: 0, y: 0, cx: 0, cy: 0 };
  const angle = ((transform?.rot ?? 0) / 60_000) % 360;
  return {
    x: left + x * scale,
    y: top + y * scale,
    w: Math.max(1, cx * scale),
    h: Math.max(1, cy * scale),
    // JSON can't store -0, so the object would look changed after loading.
    angle: Number.isFinite(angle) ? angle + 0 : 0,
    flipH: transform?.flipH === true,
    flipV: transform?.flipV === true,
  };
}

export function rounded(value: number): number {
  // JSON can't store -0, so the object would look changed after loading.
  return Math.round(value * 100) / 100 + 0;
}

/** Applies the box's flips and rotation to a point given relative to its center. */
export function pointOnBox({ x, y, w, h, angle, flipH, flipV }: PlacedBox, dx: number, dy: number) {
  const rotated = rotate(flipH ? -dx : dx, flipV ? -dy : dy, angle);
  return { x: x + w / 2 + rotated.x, y: y + h / 2 + rotated.y };
}

function rotate(x: number, y: number, degrees: number): { x: number; y: number } {
  const angle = (degrees * Math.PI) / 180;
  return { x: x * Math.cos(angle) - y * Math.sin(angle), y: x * Math.sin(angle) + y * Math.cos(angle) };
}

/** Imported pages have no groups, so the group's position, scale and rotation are applied to its members. */
export function flattenGroups(elements: readonly SlideElement[]): SlideElement[] {
  return elements.flatMap((element) => {
    if (element.type !== 'group') return [element];
    return flattenGroups(element.children.map((child) => placeChild(child, element)));
  });
}

/** Shapes over a chart and the picture of an embedded object have places of their own, which move along. */
function placeChild(child: SlideElement, group: GroupElement): SlideElement {
  const placed = <Element extends SlideElement>(element: Element): Element => ({
    ...element,
    transform: placeInGroup(element.transform, group),
  });
  if (child.type === 'chart' && child.userShapes) return { ...placed(child), userShapes: child.userShapes.map(placed) };
  if (child.type === 'passthrough' && child.previewPicture)
    return { ...placed(child), previewPicture: placed(child.previewPicture) };
  return placed(child);
}

export function placeInGroup(child: ElementTransform, group: GroupElement): ElementTransform {
  const { offset: frame, rot, flipH, flipV } = group.transform;
  const space = group.childOffset ?? frame;
  const scaleX = space.cx > 0 ? frame.cx / space.cx : 1;
  const scaleY = space.cy > 0 ? frame.cy / space.cy : 1;
  // A child rotated by 90 degrees is scaled by the group's other axis.
  const isOnSide = Math.round(child.rot / 5_400_000) % 2 !== 0;
  const cx = child.offset.cx * (isOnSide ? scaleY : scaleX);
  const cy = child.offset.cy * (isOnSide ? scaleX : scaleY);
  const center = {
    x: (child.offset.x + child.offset.cx / 2 - space.x) * scaleX - frame.cx / 2,
    y: (child.offset.y + child.offset.cy / 2 - space.y) * scaleY - frame.cy / 2,
  };
  const isMirrored = flipH !== flipV;
  const rotated = rotate(flipH ? -center.x : center.x, flipV ? -center.y : center.y, rot / 60_000);
  const box: Box = {
    x: Math.round(frame.x + frame.cx / 2 + rotated.x - cx / 2),
    y: Math.round(frame.y + frame.cy / 2 + rotated.y - cy / 2),
    cx: Math.round(cx),
    cy: Math.round(cy),
  };
  return {
    offset: box,
    rot: rot + (isMirrored ? -child.rot : child.rot),
    flipH: child.flipH !== flipH,
    flipV: child.flipV !== flipV,
  };
}
