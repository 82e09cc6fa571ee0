/**
 * The scales of the plans on a page. Each plan has its own, so that the same wall has the same length on an enlarged copy.
 * The scale of the page is that of the plan on which it was set last, and changes when this plan is resized.
 */
import { type Canvas, FabricImage, type FabricObject, Group, Point, type XY } from 'fabric';
import type { DrawingPageMeasure } from '../../../../shared/drawing/pageView.ts';
import { isDrawnAt } from './hitTest.ts';
import type { MeasureMark } from './markupObject.ts';

/** Stored with the image. */
export interface PlanScale {
  /** Real millimeters per pixel of the image, horizontally and vertically. */
  x: number;
  y: number;
  /** Equals `calibratedAt` of the page as long as its scale belongs to this image. */
  calibratedAt: string;
}

/** The ends of the line with which the user sets the scale, in page coordinates. */
export type PlanLine = readonly [start: XY, end: XY];

/** Smaller differences are rounding errors of the stored size. */
const TOLERANCE = 0.005;

/**
 * Returns the image on which the user has drawn a line to set the scale: the topmost one that is drawn at both ends.
 * Furniture in front of a wall only covers a part of the line, or the wall is seen through its transparent edge.
 */
export function planUnder(
  canvas: Canvas,
  objects: readonly FabricObject[],
  [start, end]: PlanLine,
): FabricImage | undefined {
  const images = imagesIn(objects).filter(({ visible }) => visible);
  const isSeenAt = (image: FabricImage, point: XY) => isDrawnAt(canvas, image, point, 0);
  const seen = images.findLast((image) => isSeenAt(image, start) && isSeenAt(image, end));
  if (seen) return seen;
  // An end can be just outside of the plan, or between the walls of a plan without a background.
  const middle = new Point(start).midPointFrom(new Point(end));
  const areaOf = (image: FabricImage) => image.getScaledWidth() * image.getScaledHeight();
  return images.filter((image) => image.containsPoint(middle)).sort((a, b) => areaOf(b) - areaOf(a))[0];
}

/** Stores the scale of the page with the plan for which it was set. */
export function rememberPlan(
  objects: readonly FabricObject[],
  { mmPerPx, calibratedAt }: DrawingPageMeasure,
  plan: FabricImage,
): void {
  if (mmPerPx === null || !calibratedAt) return;
  const scaling = plan.getObjectScaling();
  const scale = { x: mmPerPx * scaling.x, y: mmPerPx * scaling.y };
  // Copies of the plan show the same walls.
  for (const copy of imagesIn(objects).filter(({ sornDrawingMediaId: id }) => id && id === plan.sornDrawingMediaId)) {
    copy.set({ sornPlanScale: { calibratedAt: '', ...copy.sornPlanScale, ...scale } });
  }
  plan.set({ sornPlanScale: { ...scale, calibratedAt } });
}

export function planOf(
  objects: readonly FabricObject[],
  { calibratedAt }: Pick<DrawingPageMeasure, 'calibratedAt'>,
): FabricImage | undefined {
  return imagesIn(objects).find(({ sornPlanScale }) => sornPlanScale && sornPlanScale.calibratedAt === calibratedAt);
}

/** Returns the scale for the current size of the plan, or `measure` itself if the plan was not resized. */
export function measureOfPlan(objects: readonly FabricObject[], measure: DrawingPageMeasure): DrawingPageMeasure {
  const plan = planOf(objects, measure);
  const scale = plan && currentScaleOf(plan);
  if (!scale || measure.mmPerPx === null) return measure;
  // A stretched plan has two scales. As after an uneven change of the page size, the user has to set it again.
  if (!isClose(scale.x, scale.y)) return { ...measure, mmPerPx: null, calibratedAt: null };
  return isClose(scale.x, measure.mmPerPx) ? measure : { ...measure, mmPerPx: scale.x };
}

/**
 * Removes `calibratedAt` if the plan was deleted, so that the user is asked to set the scale of the next plan. `before` and
 * `after` are the stored objects. `after` is only called if necessary, because it is slow on pages with many objects.
 */
export function withoutDeletedPlan(
  measure: DrawingPageMeasure,
  before: readonly string[],
  after: () => readonly string[],
): DrawingPageMeasure {
  // Search the stored text: an image that is still being downloaded is on the page, but not as an image.
  const hasPlan = (json: string) => json.includes(`"calibratedAt":${JSON.stringify(measure.calibratedAt)}`);
  const isDeleted = measure.calibratedAt !== null && before.some(hasPlan) && !after().some(hasPlan);
  return isDeleted ? { ...measure, calibratedAt: null } : measure;
}

/**
 * Links the scale to its plan again after the user has cut and pasted the plan. Images with another scale are ignored:
 * they would change all dimensions on the page.
 */
export function withPastedPlan(objects: readonly FabricObject[], measure: DrawingPageMeasure): DrawingPageMeasure {
  const { mmPerPx, calibratedAt } = measure;
  if (mmPerPx === null || calibratedAt !== null) return measure;
  const plan = imagesIn(objects).find((image) => {
    const scale = currentScaleOf(image);
    return scale && isClose(scale.x, mmPerPx) && isClose(scale.y, mmPerPx);
  });
  return plan?.sornPlanScale ? { ...measure, calibratedAt: plan.sornPlanScale.calibratedAt } : measure;
}

/** Returns whether the plan was deleted and the page has another one whose scale is unknown. */
export function isPlanReplaced(objects: readonly FabricObject[], measure: DrawingPageMeasure): boolean {
  const isUnlinked = measure.mmPerPx !== null && measure.calibratedAt === null;
  return isUnlinked && imagesIn(objects).some(({ sornPlanScale }) => !sornPlanScale);
}

/**
 * Returns the plan below most of these points of a measure. An image without a scale is only returned if there is no other:
 * it can be furniture on the plan.
 */
export function planBelow(objects: readonly FabricObject[], points: readonly XY[]): FabricImage | undefined {
  const sum = points.reduce<Point>((total, point) => total.add(new Point(point)), new Point(0, 0));
  const tested = [...points.map((point) => new Point(point)), sum.scalarDivide(points.length)];
  const images = imagesIn(objects).filter(
    (image) => image.visible && 2 * tested.filter((point) => image.containsPoint(point)).length > tested.length,
  );
  return images.findLast(({ sornPlanScale }) => sornPlanScale) ?? images.at(-1);
}

/** Returns the plan to which a measure belongs, if it is still on the page. */
export function planOfMeasure(
  objects: readonly FabricObject[],
  measure: Pick<MeasureMark, 'planId'> | undefined,
): FabricImage | undefined {
  const planId = measure?.planId;
  return planId === undefined ? undefined : imagesIn(objects).find(({ id }) => id === planId);
}

/** Returns the scale for measures on this plan. Without a plan, it is that of the page. */
export function measureOn(
  plan: FabricImage | undefined,
  objects: readonly FabricObject[],
  measure: DrawingPageMeasure,
): DrawingPageMeasure {
  if (!plan) return measure;
  const scale = currentScaleOf(plan);
  // A scale that was set beside all images applies to the whole page.
  if (!scale && measure.calibratedAt && !planOf(objects, measure)) return measure;
  return { ...measure, mmPerPx: scale && isClose(scale.x, scale.y) ? scale.x : null };
}

/** Returns the real millimeters per pixel of the page, or null if the scale was never set on this image. */
function currentScaleOf(image: FabricImage): XY | null {
  const { sornPlanScale } = image;
  const { x, y } = image.getObjectScaling();
  return sornPlanScale ? { x: sornPlanScale.x / x, y: sornPlanScale.y / y } : null;
}

const isClose = (a: number, b: number) => Math.abs(a - b) <= Math.max(a, b) * TOLERANCE;

/** Returns the images on the page, also those in groups. Persons and vehicles are drawn as images, too, but can't be plans. */
export function imagesIn(objects: readonly FabricObject[]): FabricImage[] {
  return objects.flatMap((object) => {
    if (object instanceof Group) return imagesIn(object.getObjects());
    return object instanceof FabricImage && !object.stampType ? [object] : [];
  });
}
