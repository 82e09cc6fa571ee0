/** The sketch on a picture: lines, arrows and short texts that show the AI what the user means. */
import type { Point, Size } from '../../../../shared/board/model.ts';
import { finiteNumberOf, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';

/** Positions are shares of the picture's sides, so the same sketch can be drawn small on the screen and in full size. */
export type SketchMark =
  | { kind: 'line' | 'arrow'; color: string; points: readonly Point[] }
  | { kind: 'text'; color: string; points: readonly [Point]; text: string };

export const SKETCH_COLORS = ['#e5484d', '#ffd60a', '#3e63dd', '#ffffff'] as const;
export const LONGEST_TEXT = 60;
/** Further marks are not sent. Handwritten notes need hundreds, because each stroke of a letter is a mark. */
const MOST_MARKS = 3000;
const COLOR = /^#[0-9a-f]{6}$/i;

/** As shares of the picture's longer side. */
const LINE_WIDTH = 0.005;
const TEXT_SIZE = 0.028;
const ARROW_HEAD = 0.026;
const ERASER_REACH = 0.024;
/** Nearer points are left out, because they make the record larger but not the line better. */
const POINT_DISTANCE = 0.003;

type Pen = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

export function thinnedPoints(points: readonly Point[]): Point[] {
  const kept: Point[] = [];
  for (const [index, { x, y }] of points.entries()) {
    const last = kept.at(-1);
    const isEnd = index === points.length - 1;
    if (last && !isEnd && Math.hypot(x - last.x, y - last.y) < POINT_DISTANCE) continue;
    kept.push({ x: rounded(x), y: rounded(y) });
  }
  return kept;
}

const rounded = (share: number) => Math.round(share * 10_000) / 10_000;

/** Draws the marks over the picture that is already there. With `color`, all marks get the same color. */
export function drawSketch(pen: Pen, marks: readonly SketchMark[], color?: string): void {
  const side = Math.max(pen.canvas.width, pen.canvas.height);
  pen.save();
  pen.lineCap = 'round';
  pen.lineJoin = 'round';
  for (const mark of marks) {
    const ink = color ?? mark.color;
    // The outline keeps the mark visible on a background of the same color.
    const outline = color ?? (mark.color === '#ffffff' ? '#141414' : '#ffffff');
    if (mark.kind === 'text') {
      const { x, y } = placeOf(mark.points[0], pen.canvas);
      setFont(pen);
      pen.lineWidth = LINE_WIDTH * side;
      pen.strokeStyle = outline;
      pen.strokeText(mark.text, x, y);
      pen.fillStyle = ink;
      pen.fillText(mark.text, x, y);
      continue;
    }
    const path = pathOf(mark, pen.canvas);
    pen.strokeStyle = outline;
    pen.lineWidth = LINE_WIDTH * side * 1.7;
    pen.stroke(path);
    pen.strokeStyle = ink;
    pen.lineWidth = LINE_WIDTH * side;
    pen.stroke(path);
  }
  pen.restore();
}

/** Removes the top mark at this place. Returns the same list if there is none. */
export function eraseMark(pen: Pen, marks: readonly SketchMark[], point: Point): readonly SketchMark[] {
  const { x, y } = placeOf(point, pen.canvas);
  pen.save();
  pen.lineWidth = ERASER_REACH * Math.max(pen.canvas.width, pen.canvas.height);
  const hit = marks.findLast((mark) =>
    mark.kind === 'text'
      ? pen.isPointInPath(textBox(pen, mark), x, y)
      : pen.isPointInStroke(pathOf(mark, pen.canvas), x, y),
  );
  pen.restore();
  return hit ? marks.filter((mark) => mark !== hit) : marks;
}

export function readSketch(value: unknown): SketchMark[] {
  return listOf(value)
    .slice(0, MOST_MARKS)
    .flatMap((entry): SketchMark[] => {
      const { kind, color, points, text } = recordOf(entry);
      const places = listOf(points).flatMap((point): Point[] => {
        const [x, y] = [finiteNumberOf(recordOf(point).x), finiteNumberOf(recordOf(point).y)];
        return x === null || y === null ? [] : [{ x, y }];
      });
      const [first] = places;
      if (!first || typeof color !== 'string' || !COLOR.test(color)) return [];
      if (kind === 'text') return textOf(text) ? [{ kind, color, points: [first], text: textOf(text) }] : [];
      return kind === 'line' || kind === 'arrow' ? [{ kind, color, points: places }] : [];
    });
}

const placeOf = ({ x, y }: Point, { width, height }: Size): Point => ({ x: x * width, y: y * height });

function setFont(pen: Pen): void {
  pen.font = `600 ${TEXT_SIZE * Math.max(pen.canvas.width, pen.canvas.height)}px Pretendard, sans-serif`;
  pen.textBaseline = 'middle';
}

function textBox(pen: Pen, { points, text }: Extract<SketchMark, { kind: 'text' }>): Path2D {
  setFont(pen);
  const { x, y } = placeOf(points[0], pen.canvas);
  const height = pen.lineWidth * 2;
  const box = new Path2D();
  box.rect(x, y - height / 2, pen.measureText(text).width, height);
  return box;
}

function pathOf({ kind, points }: SketchMark, size: Size): Path2D {
  const path = new Path2D();
  const places = points.map((point) => placeOf(point, size));
  // A line with a single point is a dot.
  for (const { x, y } of places.length === 1 ? [...places, ...places] : places) path.lineTo(x, y);
  const [start, end] = [places[0], places.at(-1)];
  if (kind !== 'arrow' || !start || !end) return path;
  const angle = Math.atan2(end.y - start.y, end.x - start.x);
  const length = ARROW_HEAD * Math.max(size.width, size.height);
  for (const turn of [-0.5, 0.5]) {
    path.moveTo(end.x, end.y);
    path.lineTo(end.x - length * Math.cos(angle + turn), end.y - length * Math.sin(angle + turn));
  }
  return path;
}
