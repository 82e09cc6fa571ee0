/*
 * Turns a slide shape into path objects for the canvas, and lines and shadows into canvas styles.
 * Shape parts come from custom path text or a preset and stay in pixels from the box's top left
 * corner until each is placed by its own center. Equal neighbors are merged before placing, then
 * fill, stroke, shadow and line ends are added. The outline for filled areas uses the same parts,
 * so both agree on the geometry.
 */
import { SLIDE_DRAFT_DASHES } from '../../../../shared/drawing/slideDraft/slideDraftFormat.ts';
import type { PathCommand } from '../geometry/pathCommands.ts';
import { PATH_POINTS } from '../geometry/pathCommands.ts';
import { type PresetPath, presetGeometry } from '../geometry/presetGeometry.ts';
import type { Fill, LineStyle, ShadowEffect } from '../model/appearance.ts';
import type { ShapeElement } from '../model/elements.ts';
import { partColor, singleFillColor } from './fillColors.ts';
import { overlayGradient } from './gradientFills.ts';
import { lineEndPaths } from './lineEnds.ts';
import type { OverlayPath, OverlayShadow, OverlayStroke } from './overlayObjects.ts';
import { pathBounds } from './pathBounds.ts';
import { type PlacedBox, pointOnBox, rounded } from './placement.ts';

/** In pixels. */
const FARTHEST = 1_000_000;
const TRANSPARENT = 'transparent';
/**
 * Spread over a path to switch its outline off explicitly.
 */
const NO_STROKE: OverlayStroke = { stroke: null, strokeWidth: 0, strokeUniform: false };

/**
 * Ten dash names share two patterns. A name that isn't listed is drawn solid by overlayStroke.
 */
const DASHES: Readonly<Record<string, keyof typeof SLIDE_DRAFT_DASHES>> = {
  dash: 'dash',
  lgDash: 'dash',
  sysDash: 'dash',
  dot: 'dot',
  sysDot: 'dot',
  dashDot: 'dashDot',
  lgDashDot: 'dashDot',
  lgDashDotDot: 'dashDot',
  sysDashDot: 'dashDot',
  sysDashDotDot: 'dashDot',
};
const CAPS = { flat: 'butt', round: 'round', square: 'square' } as const;

/**
 * Has no position or size: callers pass the placed box separately.
 */
type ShapeLook = Pick<ShapeElement, 'fill' | 'stroke' | 'shadow' | 'presetGeometry' | 'adjust' | 'customGeometry'>;

/** Returns the paths in z-order, none for an invisible shape. */
export function shapePaths(shape: ShapeLook, box: PlacedBox, scale: number): Omit<OverlayPath, 'id'>[] {
  const { color } = singleFillColor(shape.fill, { keepAlpha: true });
  const stroke = overlayStroke(shape.stroke, scale);
  // A shape without a fill color gets no shadow, even if it has an outline.
  const shadow = color && overlayShadow(shape.shadow, scale);
  const parts = drawShape(shape, box).map((part) => (color ? part : { ...part, fill: 'none' as const }));
  // Merging comes after the fills are set to none, so parts that differed only in their fill can
  // still join. Parts with neither a fill nor a visible line are dropped, which can leave an empty
  // list.
  const drawn = mergeEqualParts(parts).filter(({ fill, hasStroke }) => fill !== 'none' || (hasStroke && stroke.stroke));
  const paths = drawn.map(({ commands, fill, hasStroke }, index) => ({
    ...placePath(commands, box),
    fill: partFill({ commands, fill }, shape.fill, box),
    ...(shape.customGeometry?.hasHoles && { fillRule: 'evenodd' as const }),
    ...(hasStroke ? stroke : NO_STROKE),
    ...(index === 0 && shadow && { shadow }),
  }));
  // Line ends are computed from the first stroked part only.
  const line = drawn.find(({ hasStroke }) => hasStroke)?.commands ?? [];
  const ends = stroke.stroke ? lineEndPaths(line, shape.stroke, { strokeWidth: stroke.strokeWidth, scale }) : [];
  // Line ends are filled with the line's color and have no outline. Without a stroke there are no
  // ends, so the fallback is not drawn.
  const fill = stroke.stroke ?? TRANSPARENT;
  return [...paths, ...ends.map((commands) => ({ ...placePath(commands, box), fill, ...NO_STROKE }))];
}

function partFill(
  { commands, fill: part }: Pick<PresetPath, 'commands' | 'fill'>,
  fill: Fill | undefined,
  box: PlacedBox,
) {
  // A gradient needs at least two stops; with fewer, the part gets a single color. The bounds of
  // the part are passed along because it may cover only a piece of the shape's box.
  if (fill?.type === 'gradient' && fill.stops.length > 1 && part !== 'none')
    return overlayGradient(fill, part, { shape: box, drawn: pathBounds(commands) });
  return partColor(singleFillColor(fill, { keepAlpha: true }).color ?? TRANSPARENT, part);
}

/** Returns the filled area as SVG path data, from the top left corner of the box. Undefined for a rectangle. */
export function shapeOutline(shape: ShapeLook, box: PlacedBox): string | undefined {
  // A missing preset counts as a rectangle, but custom geometry is outlined whatever the preset
  // says.
  if (!shape.customGeometry && (shape.presetGeometry ?? 'rect') === 'rect') return undefined;
  const filled = drawShape(shape, box).filter(({ fill }) => fill !== 'none');
  const commands = filled.flatMap((part) => part.commands);
  return commands
    .map(({ op, points }) => [op, ...points.flatMap(({ x, y }) => [rounded(x), rounded(y)])].join(' '))
    .join(' ');
}

/** Returns the parts in pixels from the top left corner of the box. */
function drawShape(shape: ShapeLook, { w, h }: PlacedBox): PresetPath[] {
  // Coordinates in custom paths are fractions of the box: x 0.5 in a box 200 wide becomes 100.
  const { path, fillPath, strokePath } = shape.customGeometry ?? {};
  // Any custom text rules out the preset. If none of the texts can be parsed, the shape has no
  // parts.
  if (path || fillPath || strokePath) {
    const scaled = (text = '') =>
      parsePathCommands(text).map(({ op, points }) => ({
        op,
        points: points.map(({ x, y }) => ({ x: x * w, y: y * h })),
      }));
    // The order is the z-order, so lines without a fill lie above the filled areas.
    const parts: PresetPath[] = [
      { commands: scaled(fillPath), fill: 'norm', hasStroke: false },
      { commands: scaled(path), fill: 'norm', hasStroke: true },
      { commands: scaled(strokePath), fill: 'none', hasStroke: true },
    ];
    return parts.filter(({ commands }) => commands.length > 0);
  }
  const geometry = presetGeometry(shape.presetGeometry ?? 'rect', { w, h }, shape.adjust);
  // A preset without a geometry is drawn as a plain rectangle.
  const outline = geometry ?? presetGeometry('rect', { w, h });
  return outline?.paths ?? [];
}

/** Joins neighboring parts of the same style, so that the shape becomes as few objects as possible. */
function mergeEqualParts(parts: readonly PresetPath[]): PresetPath[] {
  const merged: PresetPath[] = [];
  for (const part of parts) {
    const last = merged.at(-1);
    // Only neighbors are joined, because joining across another style would change the z-order.
    // The target's commands are a copy made below, so the parts passed in stay unchanged.
    if (last && last.fill === part.fill && last.hasStroke === part.hasStroke) last.commands.push(...part.commands);
    else merged.push({ ...part, commands: [...part.commands] });
  }
  return merged;
}

/** The canvas positions a path by the center of its bounding box, which is rarely the center of the shape. */
function placePath(drawn: readonly PathCommand[], box: PlacedBox) {
  // Clamping comes before measuring, so that the bounds match the path that is drawn.
  const commands = drawn.map(({ op, points }) => ({
    op,
    points: points.map(({ x, y }) => ({ x: near(x), y: near(y) })),
  }));
  const bounds = pathBounds(commands);
  // The offset between both centers must turn with the box. In a 100 by 100 box at (0, 0) rotated
  // by 90 degrees, a path on the left half has the offset (-25, 0), which becomes (0, -25), so its
  // center is (50, 25).
  const center = pointOnBox(box, bounds.x + bounds.w / 2 - box.w / 2, bounds.y + bounds.h / 2 - box.h / 2);
  return {
    type: 'path' as const,
    path: commands.map(({ op, points }) => [op, ...points.flatMap(({ x, y }) => [rounded(x), rounded(y)])]),
    left: rounded(center.x),
    top: rounded(center.y),
    originX: 'center' as const,
    originY: 'center' as const,
    angle: box.angle,
    flipX: box.flipH,
    flipY: box.flipV,
  };
}

/** Clamps coordinates: damaged files contain numbers that the canvas can't draw. */
function near(value: number): number {
  return Math.max(-FARTHEST, Math.min(FARTHEST, value));
}

export function overlayStroke(line: LineStyle | undefined, scale: number): OverlayStroke {
  const { color } = singleFillColor(line?.fill, { keepAlpha: true });
  if (!line || !color) return NO_STROKE;
  // A width of 0 means a hairline.
  const strokeWidth = Math.max(0.5, rounded(line.width * scale));
  // Dash lengths are multiples of the stroke width: a length of 3 at a width of 2 becomes 6. An
  // empty pattern sets no dash array.
  const dash = SLIDE_DRAFT_DASHES[DASHES[line.dash ?? ''] ?? 'solid'];
  return {
    stroke: color,
    strokeWidth,
    ...(dash.length > 0 && { strokeDashArray: dash.map((length) => rounded(length * strokeWidth)) }),
    strokeLineCap: CAPS[line.cap ?? 'flat'],
    strokeLineJoin: line.join ?? 'round',
    strokeUniform: true,
  };
}

export function overlayShadow(shadow: ShadowEffect | undefined, scale: number): OverlayShadow | undefined {
  if (!shadow || shadow.inner) return undefined;
  // The direction runs clockwise from the right, since y grows downward: 90 degrees with a
  // distance of 10 gives the offset (0, 10).
  const angle = (shadow.dirDeg * Math.PI) / 180;
  const distance = shadow.dist * scale;
  return {
    color: shadow.color,
    blur: rounded(shadow.blurRad * scale),
    offsetX: rounded(distance * Math.cos(angle)),
    offsetY: rounded(distance * Math.sin(angle)),
  };
}

/** Returns an empty list if any part of the text is invalid. */
export function parsePathCommands(text: string): PathCommand[] {
  // Letters and numbers must be separated by white space; a token such as "M0" is rejected.
  const tokens = text.split(/\s+/).filter(Boolean);
  const commands: PathCommand[] = [];
  for (let at = 0; at < tokens.length; ) {
    const op = tokens[at++] ?? '';
    if (!isPathLetter(op)) return [];
    const numbers = tokens.slice(at, at + 2 * PATH_POINTS[op]).map(Number);
    // Rejects a command whose numbers run out or include something else, such as the next letter,
    // which becomes NaN. A command without points passes with no numbers.
    if (numbers.length < 2 * PATH_POINTS[op] || !numbers.every(Number.isFinite)) return [];
    at += numbers.length;
    const points = Array.from({ length: PATH_POINTS[op] }, (_, index) => ({
      x: numbers[2 * index] ?? 0,
      y: numbers[2 * index + 1] ?? 0,
    }));
    commands.push({ op, points });
  }
  // A path has to begin with a move, so empty text and text starting with another command both
  // give an empty list.
  return commands[0]?.op === 'M' ? commands : [];
}

function isPathLetter(text: string): text is PathCommand['op'] {
  // Checking own keys keeps inherited names such as "toString" from passing as letters.
  return Object.hasOwn(PATH_POINTS, text);
}
