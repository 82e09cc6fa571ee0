/** People and vehicles that the AI will add to a picture. */
import type { PersonMotionKey } from '../../../../shared/ai/editVocabulary.ts';
import type { Point, Size } from '../../../../shared/board/model.ts';
import { type FigureLook, figureSize, readFigureLook, visiblePart } from '../../../../shared/drawing/figures.ts';
import { finiteNumberOf, recordOf } from '../../../../shared/records/looseValues.ts';
import type { Box } from '../../../../shared/vision/boxGeometryHelper.ts';

/** Positions are shares of the picture's sides. */
export interface Figure extends FigureLook {
  /** The middle of the lower edge, which is where the figure stands. */
  foot: Point;
  height: number;
}

export type Rect = Point & Size;

export const FIGURE_HEIGHT = { least: 0.04, most: 1.5 };
const FIRST_PLACE = { foot: { x: 0.5, y: 0.92 }, personHeight: 0.5 };
const STEP_ASIDE = 0.14;

/** Places a figure beside the last one, in the same scale. */
export function newFigure(type: PersonMotionKey, last: Figure | undefined): Figure {
  const look = { type, facing: 'front', occlusion: [] } as const;
  const person = figureSize({ type: 'standing', facing: 'front' }).height;
  const share = last ? last.height / figureSize(last).height : FIRST_PLACE.personHeight / person;
  const { x, y } = last?.foot ?? FIRST_PLACE.foot;
  const foot = last ? { x: x + STEP_ASIDE > 0.95 ? STEP_ASIDE : x + STEP_ASIDE, y } : { x, y };
  return { ...look, foot, height: share * figureSize(look).height };
}

/** Changes the look of a figure, but not its distance: a child is smaller than an adult at the same place. */
export function withLook(figure: Figure, look: Partial<FigureLook>): Figure {
  const next = { ...figure, ...look };
  return { ...next, height: (figure.height / figureSize(figure).height) * figureSize(next).height };
}

/** Returns the place of the whole figure in pixels of the picture. */
export function figureRect(figure: Figure, picture: Size): Rect {
  const size = figureSize(figure);
  const height = figure.height * picture.height;
  const width = (height * size.width) / size.height;
  return { x: figure.foot.x * picture.width - width / 2, y: figure.foot.y * picture.height - height, width, height };
}

/** Returns the place of the part that nothing hides, in pixels of the picture. */
export function visibleRect(figure: Figure, picture: Size): Rect {
  const { x, y, width, height } = figureRect(figure, picture);
  const part = visiblePart(figure.occlusion);
  return { x: x + part.x * width, y: y + part.y * height, width: part.width * width, height: part.height * height };
}

/** Returns null if the record has no figure. Older records contain only the type of the figure and its painted area. */
export function readFigure(value: unknown, area: Box | null): Figure | null {
  const look = readFigureLook(value);
  if (!look) return null;
  const { foot, height } = recordOf(value);
  const [x, y, share] = [recordOf(foot).x, recordOf(foot).y, height].map(finiteNumberOf);
  if (typeof x === 'number' && typeof y === 'number' && share) return { ...look, foot: { x, y }, height: share };
  if (!area) return { ...newFigure(look.type, undefined), ...look };
  const [top, left, bottom, right] = area;
  return { ...look, foot: { x: (left + right) / 2000, y: bottom / 1000 }, height: (bottom - top) / 1000 };
}
