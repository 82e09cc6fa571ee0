/** Lines, arrows and arcs. These paths know their end points, so that each end can be dragged separately. */
import { Control, type FabricObject, Path, Point, type TSimplePathData, util, type XY } from 'fabric';
import { dashArrayOf, type MarkupStyle } from './style.ts';

export type LineKind = 'line' | 'arrow' | 'arc';
type LineEnd = 'start' | 'end' | 'control';

interface LineGeometry {
  start: XY;
  end: XY;
  /** The point that bends the line. Only arcs have one. */
  control?: XY;
}

const FIELDS = { line: 'sornLine', arrow: 'sornArrow', arc: 'sornArc' } as const;
const HEAD_WIDTHS = 4.5;
const HEAD_SPREAD = Math.PI / 7;

export function createLineObject(
  kind: LineKind,
  start: XY,
  end: XY,
  style: Pick<MarkupStyle, 'color' | 'strokeWidth' | 'opacity' | 'dash'>,
): Path {
  const { color, strokeWidth, opacity, dash } = style;
  const geometry = kind === 'arc' ? { start, end, control: arcControl(start, end) } : { start, end };
  return new Path(linePath(kind, geometry, strokeWidth), {
    fill: 'transparent',
    stroke: color,
    strokeWidth,
    opacity,
    strokeDashArray: dashArrayOf(dash, strokeWidth),
    strokeLineCap: dash === 'solid' ? 'round' : 'butt',
    strokeLineJoin: 'round',
    strokeUniform: true,
    sornTool: kind,
    sornShapeType: kind,
    [FIELDS[kind]]: geometry,
  });
}

export function isLineObject(object: FabricObject): object is Path {
  return object instanceof Path && lineKindOf(object) !== null;
}

/** Call it after a change of the stroke width, because the size of an arrowhead depends on it. */
export function redrawLine(line: Path): void {
  const geometry = geometryOnCanvas(line);
  if (geometry) setGeometry(line, geometry);
}

export function lineControls(): Record<string, Control> {
  const control = (end: LineEnd) =>
    new Control({
      cursorStyle: 'crosshair',
      actionName: 'modifyLine',
      positionHandler: (_size, _matrix, object) => {
        const point = object instanceof Path ? geometryOnCanvas(object)?.[end] : undefined;
        return new Point(point ?? { x: 0, y: 0 }).transform(object.getViewportTransform());
      },
      actionHandler: (_event, { target }, x, y) => {
        if (!(target instanceof Path)) return false;
        const geometry = geometryOnCanvas(target);
        if (!geometry) return false;
        setGeometry(target, { ...geometry, [end]: { x, y } });
        return true;
      },
    });
  return { start: control('start'), end: control('end'), control: control('control') };
}

export function lineKindOf(object: FabricObject): LineKind | null {
  if (object.sornArrow) return 'arrow';
  if (object.sornArc) return 'arc';
  return object.sornLine ? 'line' : null;
}

/** Draws the path between the given canvas points and removes any earlier rotation and scale. */
function setGeometry(line: Path, geometry: LineGeometry): void {
  const kind = lineKindOf(line);
  if (!kind) return;
  line.set({ angle: 0, scaleX: 1, scaleY: 1, skewX: 0, skewY: 0, flipX: false, flipY: false });
  line.set(FIELDS[kind], geometry);
  line._setPath(linePath(kind, geometry, line.strokeWidth), true);
  line.set('dirty', true);
  line.setCoords();
}

function geometryOnCanvas(line: Path): LineGeometry | null {
  const geometry: LineGeometry | undefined = line.sornArrow ?? line.sornArc ?? line.sornLine;
  if (!geometry) return null;
  const matrix = util.multiplyTransformMatrices(line.calcTransformMatrix(), [
    1,
    0,
    0,
    1,
    -line.pathOffset.x,
    -line.pathOffset.y,
  ]);
  const placed = ({ x, y }: XY): XY => {
    const point = new Point(x, y).transform(matrix);
    return { x: point.x, y: point.y };
  };
  return {
    start: placed(geometry.start),
    end: placed(geometry.end),
    ...(geometry.control && { control: placed(geometry.control) }),
  };
}

function linePath(kind: LineKind, { start, end, control }: LineGeometry, strokeWidth: number): TSimplePathData {
  if (kind === 'arc' && control)
    return [
      ['M', start.x, start.y],
      ['Q', control.x, control.y, end.x, end.y],
    ];
  const line: TSimplePathData = [
    ['M', start.x, start.y],
    ['L', end.x, end.y],
  ];
  if (kind !== 'arrow') return line;
  const angle = Math.atan2(end.y - start.y, end.x - start.x) + Math.PI;
  const length = Math.max(12, strokeWidth * HEAD_WIDTHS);
  const wing = (side: 1 | -1) => ({
    x: end.x + Math.cos(angle + side * HEAD_SPREAD) * length,
    y: end.y + Math.sin(angle + side * HEAD_SPREAD) * length,
  });
  const [left, right] = [wing(1), wing(-1)];
  return [...line, ['M', left.x, left.y], ['L', end.x, end.y], ['L', right.x, right.y]];
}

/** A new arc is bent by a quarter of its length. */
function arcControl(start: XY, end: XY): XY {
  return {
    x: (start.x + end.x) / 2 + (end.y - start.y) / 2,
    y: (start.y + end.y) / 2 - (end.x - start.x) / 2,
  };
}
