/**
 * People and vehicles that users place on a picture or a slide. They show an image model, or a reader, where somebody
 * stands, how large they are and where they look.
 */
import type { PersonMotionKey } from '../ai/editVocabulary.ts';
import { finiteNumberOf, listOf, recordOf, textOf } from '../records/looseValues.ts';
import { FIGURE_DRAWINGS } from './figureDrawings.ts';

export const FIGURE_TYPES: readonly PersonMotionKey[] = [
  'standing',
  'seated',
  'walking',
  'child',
  'motion',
  'car',
  'carMotion',
];
export const FIGURE_FACINGS = ['front', 'left', 'right', 'back'] as const;
export type FigureFacing = (typeof FIGURE_FACINGS)[number];

export const HIDDEN_EDGES = ['bottom', 'left', 'right', 'top'] as const;
/** Something in front of the figure, such as a sofa, hides this share of it, starting at the edge. */
export interface FigureOcclusion {
  edge: (typeof HIDDEN_EDGES)[number];
  share: number;
}

export interface FigureLook {
  type: PersonMotionKey;
  facing: FigureFacing;
  occlusion: readonly FigureOcclusion[];
}

/** Something must stay visible, or the user could not select the figure again. */
export const MOST_HIDDEN = 0.9;

export function normalizeFacing(value: unknown): FigureFacing {
  const wanted = textOf(value).toLowerCase();
  return FIGURE_FACINGS.find((known) => known === wanted) ?? 'front';
}

export function normalizeOcclusion(value: unknown): FigureOcclusion[] {
  return listOf(value).flatMap((entry) => {
    const { edge, share } = recordOf(entry);
    const known = HIDDEN_EDGES.find((each) => each === edge);
    const hidden = Math.min(MOST_HIDDEN, finiteNumberOf(share) ?? 0);
    return known && hidden > 0 ? [{ edge: known, share: hidden }] : [];
  });
}

/** Returns null for unknown figures. Older records contain only the type. */
export function readFigureLook(value: unknown): FigureLook | null {
  const { type, facing, occlusion } = typeof value === 'string' ? { type: value } : recordOf(value);
  const known = FIGURE_TYPES.find((each) => each === type);
  return known ? { type: known, facing: normalizeFacing(facing), occlusion: normalizeOcclusion(occlusion) } : null;
}

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Returns the part of the figure that nothing hides, as shares of its width and height. */
export function visiblePart(occlusion: readonly FigureOcclusion[]): Box {
  const hidden = (edge: FigureOcclusion['edge']) =>
    Math.max(0, ...occlusion.filter((each) => each.edge === edge).map(({ share }) => share));
  const [x, y] = [hidden('left'), hidden('top')];
  const least = 1 - MOST_HIDDEN;
  return { x, y, width: Math.max(least, 1 - x - hidden('right')), height: Math.max(least, 1 - y - hidden('bottom')) };
}

/** Returns the real size of the figure in centimeters. Figures at the same distance are drawn in this proportion. */
export function figureSize({ type, facing }: Pick<FigureLook, 'type' | 'facing'>): { width: number; height: number } {
  const { side, front } = FIGURE_DRAWINGS[type];
  const [width, height] = facing === 'left' || facing === 'right' ? side.size : front.size;
  return { width, height };
}

/** Returns the figure as an SVG image without its hidden parts. The image always has the size of the whole figure. */
export function figureSvg({ type, facing, occlusion }: FigureLook): string {
  const { width, height } = figureSize({ type, facing });
  const drawing = FIGURE_DRAWINGS[type];
  const shapes = facing === 'front' || facing === 'back' ? drawing[facing].shapes : drawing.side.shapes;
  const turned = facing === 'left' ? ` transform="matrix(-1 0 0 1 ${width} 0)"` : '';
  const part = visiblePart(occlusion);
  const clip = `<clipPath id="visible"><rect x="${part.x * width}" y="${part.y * height}" width="${part.width * width}" height="${part.height * height}"/></clipPath>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width * 4}" height="${height * 4}" viewBox="0 0 ${width} ${height}">${clip}<g clip-path="url(#visible)"><g${turned}>${shapes}</g></g></svg>`;
}

export const figureAddress = (figure: FigureLook): string =>
  `data:image/svg+xml;charset=utf-8,${encodeURIComponent(figureSvg(figure))}`;
