/** The marks of a review: numbered pins, stamps, and clouds around areas that have to change. */
import { Circle, type FabricObject, Group, Path, Rect, type TSimplePathData, type XY } from 'fabric';
import { numberSizeOf } from '../../../../shared/drawing/reviewSummary.ts';
import { newObjectId, type ReviewMark, type ReviewStatus } from '../canvas/markupObject.ts';
import { createText } from './labels.ts';
import { boxBetween } from './shapes.ts';
import { PAPER_COLOR, withAlpha } from './style.ts';

export const STAMP_KINDS = ['approved', 'revise', 'check', 'hold'] as const;
export type StampKind = (typeof STAMP_KINDS)[number];

const MARK_COLOR = '#E5484D';
const CLOUD_WIDTH = 4;
const PIN_RADIUS = 20;
/** Open marks keep the color that the user chose. */
const STATUS_COLORS: Readonly<Record<Exclude<ReviewStatus, 'open'>, string>> = {
  'in-progress': '#C77D0A',
  done: '#2F8F57',
};
const STAMP_COLORS: Readonly<Record<StampKind, string>> = {
  approved: '#2F8F57',
  revise: '#E5484D',
  check: '#2F6FDB',
  hold: '#8A6D3B',
};
const ARC = 34;

export function newReviewMark(number: number, author: string): ReviewMark {
  return {
    id: newObjectId().replace('markup_', 'review_'),
    number,
    author,
    status: 'open',
    memo: '',
    createdAt: new Date().toISOString(),
  };
}

/** Returns the next free number. Numbers of deleted marks are not used again. */
export function nextReviewNumber(objects: readonly FabricObject[], base: number): number {
  const numbers = objects
    .filter(({ sornMasterObject }) => !sornMasterObject)
    .map(({ sornReview }) => sornReview?.number)
    .filter((number) => number !== undefined && Number.isFinite(number));
  return 1 + Math.max(0, base || 0, ...(numbers as number[]));
}

export function statusColorOf({ status }: Pick<ReviewMark, 'status'>, color: string): string {
  return status === 'open' ? color : STATUS_COLORS[status];
}

/** The user's color is stored separately, because the status can change the visible one. */
export function createPin(point: XY, review: ReviewMark, color: string | undefined, scale: number): Group {
  const own = color ?? MARK_COLOR;
  return new Group(createNumberBadge(review.number, point, statusColorOf(review, own), scale), {
    sornTool: 'review-pin',
    sornReview: review,
    sornMarkColor: own,
    sornMarkScale: scale,
  });
}

export function createNumberBadge(number: number, point: XY, tone: string, scale: number): FabricObject[] {
  const radius = PIN_RADIUS * scale;
  return [
    new Circle({
      left: point.x,
      top: point.y,
      radius,
      fill: tone,
      stroke: PAPER_COLOR,
      strokeWidth: 3 * scale,
    }),
    createText(String(number), point, {
      fontSize: numberSizeOf(number) * scale,
      fontWeight: 700,
      fill: PAPER_COLOR,
    }),
  ];
}

export function createReviewStamp(
  point: XY,
  { kind, label, detail, scale }: { kind: StampKind; label: string; detail: string; scale: number },
): Group {
  const color = STAMP_COLORS[kind];
  const title = createText(
    label,
    { x: point.x, y: point.y - 10 * scale },
    { fontSize: 34 * scale, fontWeight: 800, fill: color },
  );
  const line = createText(
    detail,
    { x: point.x, y: point.y + 20 * scale },
    { fontSize: 15 * scale, fontWeight: 500, fill: color },
  );
  const frame = new Rect({
    left: point.x,
    top: point.y,
    width: Math.max(title.width, line.width) + 40 * scale,
    height: 84 * scale,
    rx: 10 * scale,
    ry: 10 * scale,
    fill: withAlpha(color, 0.08),
    stroke: color,
    strokeWidth: 4 * scale,
  });
  return new Group([frame, title, line], { sornTool: 'review-stamp', sornStampKind: kind, angle: -6 });
}

export function createReviewCloud(
  a: XY,
  b: XY,
  { color = MARK_COLOR, strokeWidth = CLOUD_WIDTH, scale }: { color?: string; strokeWidth?: number; scale: number },
): Path {
  const { left, top, width, height } = boxBetween(a, b);
  return new Path(cloudPath({ left, top, width, height }, ARC * scale), {
    fill: 'transparent',
    stroke: color,
    strokeWidth,
    strokeUniform: true,
    strokeLineJoin: 'round',
    strokeLineCap: 'round',
    sornTool: 'review-cloud',
    sornReviewCloud: { width, height, scale },
  });
}

/** Arcs that bulge outwards, with the same length on each side. */
function cloudPath({ left, top, width, height }: ReturnType<typeof boxBetween>, arc: number): TSimplePathData {
  const corners = [
    { x: left, y: top },
    { x: left + width, y: top },
    { x: left + width, y: top + height },
    { x: left, y: top + height },
  ];
  const path: TSimplePathData = [['M', left, top]];
  for (const [index, from] of corners.entries()) {
    const to = corners[(index + 1) % 4] ?? from;
    const length = Math.hypot(to.x - from.x, to.y - from.y);
    const count = Math.max(1, Math.round(length / arc));
    const [stepX, stepY] = [(to.x - from.x) / count, (to.y - from.y) / count];
    for (let part = 1; part <= count; part++) {
      const end = { x: from.x + stepX * part, y: from.y + stepY * part };
      // The path runs clockwise, so the outside is on the left.
      const bulge = { x: stepY * 0.75, y: -stepX * 0.75 };
      path.push([
        'C',
        ...[end.x - stepX + bulge.x, end.y - stepY + bulge.y],
        ...[end.x + bulge.x, end.y + bulge.y],
        ...[end.x, end.y],
      ] as ['C', number, number, number, number, number, number]);
    }
  }
  return [...path, ['Z']];
}
