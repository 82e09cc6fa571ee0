import { finiteNumberOf, type LooseRecord } from '../../src/shared/records/looseValues.ts';

/** Outlines, arrowheads and labels can be drawn outside of the stored size of an object. */
const MARGIN = 40;
/** For objects without a stored size, such as tables. */
const UNKNOWN_SIZE = 100_000;
const ORIGINS: Readonly<Record<string, number>> = { center: 0.5, right: 1, bottom: 1 };

/** Returns whether an object is completely outside of its page, like the notes that designers keep next to a slide. */
export function isBesideSlide(object: LooseRecord, page: LooseRecord): boolean {
  const [left, top] = [finiteNumberOf(object.left), finiteNumberOf(object.top)];
  const [pageWidth, pageHeight] = [lengthOf(page, 'width', 'scaleX'), lengthOf(page, 'height', 'scaleY')];
  if (left === null || top === null || !pageWidth || !pageHeight) return false;
  const width = lengthOf(object, 'width', 'scaleX') ?? UNKNOWN_SIZE;
  const height = lengthOf(object, 'height', 'scaleY') ?? UNKNOWN_SIZE;
  const [originX, originY] = [ORIGINS[String(object.originX)] ?? 0, ORIGINS[String(object.originY)] ?? 0];
  const angle = ((finiteNumberOf(object.angle) ?? 0) * Math.PI) / 180;
  const corners = [0, 1].flatMap((right) =>
    [0, 1].map((bottom) => {
      const [x, y] = [(right - originX) * width, (bottom - originY) * height];
      return {
        x: left - (finiteNumberOf(page.left) ?? 0) + x * Math.cos(angle) - y * Math.sin(angle),
        y: top - (finiteNumberOf(page.top) ?? 0) + x * Math.sin(angle) + y * Math.cos(angle),
      };
    }),
  );
  return (
    corners.every(({ x }) => x < -MARGIN) ||
    corners.every(({ x }) => x > pageWidth + MARGIN) ||
    corners.every(({ y }) => y < -MARGIN) ||
    corners.every(({ y }) => y > pageHeight + MARGIN)
  );
}

function lengthOf(value: LooseRecord, side: 'width' | 'height', scale: 'scaleX' | 'scaleY'): number | null {
  const length = finiteNumberOf(value[side]);
  return length === null ? null : Math.abs(length * (finiteNumberOf(value[scale]) ?? 1));
}
