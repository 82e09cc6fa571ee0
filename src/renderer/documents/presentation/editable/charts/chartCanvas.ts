/** Creates the objects of a chart. All lengths are in page pixels. */
import type { PathCommand, Point } from '../../geometry/pathCommands.ts';
import type { OverlayPath, OverlayText } from '../overlayObjects.ts';
import { pathBounds } from '../pathBounds.ts';
import { estimateTextWidth } from '../textMetrics.ts';
import { pageFontFamily } from '../textObjects.ts';

export type ChartObject = Omit<OverlayPath, 'id'> | Omit<OverlayText, 'id'>;

export interface Area {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface TextLook {
  size: number;
  color: string;
  family?: string;
  bold?: boolean;
  italic?: boolean;
}

export interface PathLook {
  fill?: string;
  stroke?: string | null;
  width?: number;
  dash?: number[];
}

export function drawPath(commands: readonly PathCommand[], look: PathLook): ChartObject[] {
  if (commands.length === 0) return [];
  const { x, y, w, h } = pathBounds(commands);
  const path = commands.map(({ op, points }) => [op, ...points.flatMap((point) => [pixel(point.x), pixel(point.y)])]);
  return [
    {
      type: 'path',
      path,
      left: pixel(x + w / 2),
      top: pixel(y + h / 2),
      originX: 'center',
      originY: 'center',
      angle: 0,
      fill: look.fill ?? 'transparent',
      stroke: look.stroke ?? null,
      strokeWidth: look.stroke ? pixel(look.width ?? 1) : 0,
      strokeUniform: Boolean(look.stroke),
      ...(look.dash && { strokeDashArray: look.dash }),
      strokeLineJoin: 'round',
    },
  ];
}

function pixel(value: number): number {
  return Math.round(value * 100) / 100;
}

export function polyline(points: readonly Point[], isClosed = false): PathCommand[] {
  const commands = points.map((point, index): PathCommand => ({ op: index === 0 ? 'M' : 'L', points: [point] }));
  return isClosed && points.length > 0 ? [...commands, { op: 'Z', points: [] }] : commands;
}

export function rectangle({ x, y, w, h }: Area): PathCommand[] {
  const corners = [
    { x, y },
    { x: x + w, y },
    { x: x + w, y: y + h },
    { x, y: y + h },
  ];
  return polyline(corners, true);
}

export function circle(center: Point, radius: number): PathCommand[] {
  return sector(center, { inner: 0, outer: radius, from: 0, to: Math.PI * 2 });
}

interface Sector {
  inner: number;
  outer: number;
  /** Clockwise from the right, in radians. */
  from: number;
  to: number;
}

/** A slice of a pie, or of a ring. */
export function sector(center: Point, { inner, outer, from, to }: Sector): PathCommand[] {
  const isWhole = to - from >= Math.PI * 2 - 1e-6;
  const at = (angle: number, radius: number) => ({
    x: center.x + radius * Math.cos(angle),
    y: center.y + radius * Math.sin(angle),
  });
  const outside = arc(at, outer, from, to);
  const inside = arc(at, inner, to, from);
  const close: PathCommand = { op: 'Z', points: [] };
  const start: PathCommand = { op: 'M', points: [at(from, outer)] };
  if (isWhole)
    return [
      start,
      ...outside,
      close,
      ...(inner > 0 ? [{ op: 'M' as const, points: [at(to, inner)] }, ...inside, close] : []),
    ];
  return [start, ...outside, { op: 'L', points: [at(to, inner)] }, ...(inner > 0 ? inside : []), close];
}

function arc(at: (angle: number, radius: number) => Point, radius: number, from: number, to: number): PathCommand[] {
  const count = Math.max(1, Math.ceil(Math.abs(to - from) / (Math.PI / 2)));
  const step = (to - from) / count;
  const handle = (4 / 3) * Math.tan(step / 4);
  return Array.from({ length: count }, (_, index) => {
    const [a, b] = [from + index * step, from + (index + 1) * step];
    const [start, end, center] = [at(a, radius), at(b, radius), at(0, 0)];
    const ahead = { x: start.x - handle * (start.y - center.y), y: start.y + handle * (start.x - center.x) };
    const behind = { x: end.x + handle * (end.y - center.y), y: end.y - handle * (end.x - center.x) };
    return { op: 'C', points: [ahead, behind, end] };
  });
}

export interface TextPlace extends Point {
  originX?: OverlayText['originX'];
  originY?: OverlayText['originY'];
  angle?: number;
}

export function drawText(text: string, place: TextPlace, look: TextLook): ChartObject[] {
  if (!text.trim()) return [];
  const { x, y, originX = 'center', originY = 'center', angle = 0 } = place;
  return [
    {
      type: 'i-text',
      sornTool: 'text',
      text,
      left: pixel(x),
      top: pixel(y),
      originX,
      originY,
      angle,
      fontFamily: pageFontFamily(look.family),
      fontSize: pixel(look.size),
      fill: look.color,
      underline: false,
      linethrough: false,
      fontWeight: look.bold ? 'bold' : 'normal',
      fontStyle: look.italic ? 'italic' : 'normal',
      textAlign: 'center',
      lineHeight: 1.06,
      charSpacing: 0,
      textBackgroundColor: '',
      stroke: null,
      strokeWidth: 1,
      deltaY: 0,
      splitByGrapheme: false,
      styles: [],
    },
  ];
}

/** The width of the longest line. */
export function textWidth(text: string, { size }: Pick<TextLook, 'size'>): number {
  return Math.max(0, ...text.split('\n').map((line) => estimateTextWidth(line, size)));
}
