/**
 * The scales of the plans on a page. Each plan has its own, so that the same wall has the same length on an enlarged copy.
 * The scale of the page is that of the plan on which it was set last, and changes when this plan is resized. It is only used
 * for new measures: each measure keeps the scale with which it was drawn, until the user sets that of its plan again.
 */
import { type Canvas, FabricImage, type FabricObject, Group, Point, util, type XY } from 'fabric';
import type { DrawingPageMeasure } from '../../../../shared/drawing/pageView.ts';
import { measuredSize, measurePointsOnCanvas } from '../objects/measures.ts';
import { isOutlineOfPicture } from './arrivedPictures.ts';
import { covers, isDrawnAt } from './hitTest.ts';
import type { MeasureKind } from './markupObject.ts';

/** Stored with the image. */
export interface PlanScale {
  /** Real millimeters per pixel of the image, horizontally and vertically. */
  x: number;
  y: number;
  /**
   * Equals `calibratedAt` of the page as long as its scale belongs to this image. Empty if the image got its scale from another
   * one that shows the same plan.
   */
  calibratedAt: string;
}

/** The ends of the line with which the user sets the scale, in page coordinates. */
export type PlanLine = readonly [start: XY, end: XY];

/** What is measured, in page coordinates. */
export interface Measured {
  kind: MeasureKind;
  points: readonly XY[];
}

/** Relative to the size of the plan. What is farther away can be a detail that was drawn with shapes in another scale. */
const MAX_DISTANCE = 0.25;

/** In page units. Two dimension lines with their labels also have to fit beside a small plan. */
const ROOM_FOR_DIMENSIONS = 150;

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
  const areaOf = (image: FabricImage) => {
    const { x, y } = image.getObjectScaling();
    return image.width * x * image.height * y;
  };
  return images.filter((image) => covers(image, middle)).sort((a, b) => areaOf(b) - areaOf(a))[0];
}

/**
 * Stores the scale of the page with the plan on which the user has drawn `line` to set it. Returns all images whose scale has
 * changed.
 */
export function rememberPlan(
  objects: readonly FabricObject[],
  { mmPerPx, calibratedAt }: DrawingPageMeasure,
  plan: FabricImage,
  line?: PlanLine,
): FabricImage[] {
  if (mmPerPx === null || !calibratedAt) return [];
  const before = plan.sornPlanScale;
  const scale = line ? scaleFromLine(plan, line, mmPerPx) : scaleFromPage(plan, mmPerPx);
  // Copies of the plan show the same walls. But a copy can also be cropped to a detail that was drawn with another scale. Then
  // the user has set its scale separately.
  const copies = imagesIn(objects).filter(({ sornDrawingMediaId: id, sornPlanScale }) => {
    const hasSameScale = !sornPlanScale || (before && isClose(sornPlanScale.x, before.x));
    return id && id === plan.sornDrawingMediaId && hasSameScale;
  });
  for (const copy of copies) copy.set({ sornPlanScale: { calibratedAt: '', ...copy.sornPlanScale, ...scale } });
  plan.set({ sornPlanScale: { ...scale, calibratedAt } });
  return [plan, ...copies];
}

/** The pixels of a plan are square, so one line tells the scales of both directions, even if the plan was stretched. */
function scaleFromLine(plan: FabricImage, line: PlanLine, mmPerPx: number): XY {
  const mmPerPixel = (mmPerPx * measuredSize('length', line)) / measuredSize('length', pointsOnImage(plan, line));
  return { x: mmPerPixel, y: mmPerPixel };
}

/** Earlier versions of the program measured with the scale of the page in all directions, also on stretched plans. */
function scaleFromPage(plan: FabricImage, mmPerPx: number): XY {
  const { x, y } = plan.getObjectScaling();
  return { x: x * mmPerPx, y: y * mmPerPx };
}

export function planOf(
  objects: readonly FabricObject[],
  { calibratedAt }: Pick<DrawingPageMeasure, 'calibratedAt'>,
): FabricImage | undefined {
  return imagesIn(objects).find(({ sornPlanScale }) => sornPlanScale && sornPlanScale.calibratedAt === calibratedAt);
}

/**
 * Returns the scale for the current size of the plan, or `measure` itself if the plan was not resized. It is the horizontal one
 * if the plan was stretched.
 */
export function measureOfPlan(objects: readonly FabricObject[], measure: DrawingPageMeasure): DrawingPageMeasure {
  const plan = planOf(objects, measure);
  const scale = plan && currentScaleOf(plan);
  if (!scale || measure.mmPerPx === null) return measure;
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
  const hasPlan = (json: string) => hasCalibration(json, measure);
  const isDeleted = measure.calibratedAt !== null && before.some(hasPlan) && !after().some(hasPlan);
  return isDeleted ? { ...measure, calibratedAt: null } : measure;
}

const hasCalibration = (json: string, { calibratedAt }: DrawingPageMeasure) =>
  json.includes(`"calibratedAt":${JSON.stringify(calibratedAt)}`);

/** Without a plan, the page takes over the scale of another one that is left, or that was pasted. */
export function takeOtherPlan(objects: readonly FabricObject[], measure: DrawingPageMeasure): DrawingPageMeasure {
  if (measure.calibratedAt !== null) return measure;
  const plan = imagesIn(objects).find(({ sornPlanScale }) => sornPlanScale);
  const scale = plan && currentScaleOf(plan);
  if (!plan?.sornPlanScale || !scale) return measure;
  // A copy that got its scale from another plan has no date yet.
  const calibratedAt = plan.sornPlanScale.calibratedAt || new Date().toISOString();
  plan.set({ sornPlanScale: { ...plan.sornPlanScale, calibratedAt } });
  return { ...measure, mmPerPx: scale.x, calibratedAt };
}

/** Returns whether the plan was deleted and the page has another one whose scale is unknown. */
export function isPlanReplaced(objects: readonly FabricObject[], measure: DrawingPageMeasure): boolean {
  const isUnlinked = measure.mmPerPx !== null && measure.calibratedAt === null;
  return isUnlinked && imagesIn(objects).some(({ sornPlanScale }) => !sornPlanScale);
}

/**
 * Returns the plan to which a new measure with these points belongs. An image without a scale is only returned if there is no
 * other below most of the points: it can be furniture on the plan. A dimension line can also be beside its plan.
 */
export function planAt(objects: readonly FabricObject[], points: readonly XY[]): FabricImage | undefined {
  const below = imagesBelow(objects, points);
  return below.findLast(({ sornPlanScale }) => sornPlanScale) ?? below.at(-1) ?? planBeside(objects, points);
}

/** Returns the nearest plan with a scale, unless it is far away, or another one is almost as close or still loading. */
function planBeside(objects: readonly FabricObject[], points: readonly XY[]): FabricImage | undefined {
  if (objects.some(isOutlineOfPicture)) return undefined;
  const [nearest, next] = imagesByDistance(objects, points).filter(({ image }) => image.sornPlanScale);
  if (!nearest || (next && next.distance < 2 * nearest.distance)) return undefined;
  const { image, distance } = nearest;
  const scale = image.getObjectScaling();
  const size = Math.max(image.width * scale.x, image.height * scale.y);
  return distance / points.length <= Math.max(size * MAX_DISTANCE, ROOM_FOR_DIMENSIONS) ? image : undefined;
}

function imagesByDistance(objects: readonly FabricObject[], points: readonly XY[]) {
  const distanceTo = (image: FabricImage) => points.reduce((sum, point) => sum + distanceToBox(image, point), 0);
  return imagesIn(objects)
    .map((image) => ({ image, distance: distanceTo(image) }))
    .sort((first, second) => first.distance - second.distance);
}

function distanceToBox(image: FabricImage, point: XY): number {
  const [place] = pointsOnImage(image, [point]);
  const scale = image.getObjectScaling();
  const outside = (position: number, size: number) => Math.max(0, Math.abs(position) - size / 2);
  return place ? Math.hypot(outside(place.x, image.width) * scale.x, outside(place.y, image.height) * scale.y) : 0;
}

/**
 * Returns whether a measure with these points is on or beside an image without a scale, and was measured with that of a plan.
 * The image can be furniture, or a detail with another scale.
 */
export function hasScaleOfOther(objects: readonly FabricObject[], points: readonly XY[]): boolean {
  const image = imagesBelow(objects, points).at(-1) ?? imagesByDistance(objects, points)[0]?.image;
  return image !== undefined && !image.sornPlanScale && planAt(objects, points)?.sornPlanScale !== undefined;
}

/** Returns the images below most of the points, from the lowest to the topmost one. */
function imagesBelow(objects: readonly FabricObject[], points: readonly XY[]): FabricImage[] {
  return objectsBelow(imagesIn(objects), points);
}

export function objectsBelow<T extends FabricObject>(objects: readonly T[], points: readonly XY[]): T[] {
  const sum = points.reduce<Point>((total, point) => total.add(new Point(point)), new Point(0, 0));
  const tested = [...points, sum.scalarDivide(points.length)];
  return objects.filter(
    (object) => object.visible && 2 * tested.filter((point) => covers(object, point)).length > tested.length,
  );
}

/** Returns the plan to which a measure belongs. After its plan was replaced, this is the one on which the measure is now. */
export function planOfMeasure(objects: readonly FabricObject[], measure: FabricObject): FabricImage | undefined {
  const planId = measure.sornMeasure?.planId;
  // While images are missing, measures of earlier versions are not linked to their plan (`linkEarlierObjects`).
  if (planId === undefined || isPlanOfMeasureGone(objects, measure)) {
    return planAt(objects, measurePointsOnCanvas(measure, 1) ?? []);
  }
  return planId ? imagesIn(objects).find(({ id }) => id === planId) : undefined;
}

/** Returns whether the plan of a measure was deleted, or is on the page from which the measure was copied. */
export function isPlanOfMeasureGone(objects: readonly FabricObject[], { sornMeasure }: FabricObject): boolean {
  const planId = sornMeasure?.planId;
  if (!planId || imagesIn(objects).some(({ id }) => id === planId)) return false;
  // An image that is still loading, or whose file is missing, is on the page, but not as an image. It can be in a group.
  return !objects.some(({ sornKept }) => sornKept && JSON.stringify(sornKept).includes(JSON.stringify(planId)));
}

/**
 * Returns the scale for a measure on this plan, or beside all plans. Without a scale, it shows pixels. That is better than the
 * scale of another plan.
 */
export function measureOn(
  plan: FabricImage | undefined,
  objects: readonly FabricObject[],
  measure: DrawingPageMeasure,
  measured: Measured,
): DrawingPageMeasure {
  if (plan?.sornPlanScale) return { ...measure, mmPerPx: scaleAlong(plan, measured) };
  // A scale that was set beside all images applies to the whole page.
  const isOfPage = measure.calibratedAt ? !isOfPlan(objects, measure) : imagesIn(objects).length === 0;
  return isOfPage ? measure : { ...measure, mmPerPx: null };
}

/** Returns whether the scale of the page is that of an image. Searches the stored text of images that are still loading. */
function isOfPlan(objects: readonly FabricObject[], measure: DrawingPageMeasure): boolean {
  const hasScale = ({ sornKept }: FabricObject) => sornKept && hasCalibration(JSON.stringify(sornKept), measure);
  return planOf(objects, measure) !== undefined || objects.some(hasScale);
}

/**
 * Returns the real millimeters per pixel of the page for a length or an area on this image. On a stretched plan, they depend on
 * the direction. Returns null if the image has no scale.
 */
function scaleAlong(image: FabricImage, { kind, points }: Measured): number | null {
  const scale = image.sornPlanScale;
  if (!scale) return null;
  const real = pointsOnImage(image, points).map(({ x, y }) => ({ x: x * scale.x, y: y * scale.y }));
  return measuredSize(kind, real) / measuredSize(kind, points) || null;
}

/** Converts points on the page into pixels of the image, from its center. */
function pointsOnImage(image: FabricImage, points: readonly XY[]): XY[] {
  const toImage = util.invertTransform(image.calcTransformMatrix());
  return points.map((point) => new Point(point).transform(toImage));
}

/** Returns whether the plans on the page have different scales, or one was stretched, so that the page has no single scale. */
export function haveOtherScales(objects: readonly FabricObject[], { mmPerPx }: DrawingPageMeasure): boolean {
  return imagesIn(objects).some((image) => {
    const scale = currentScaleOf(image);
    return scale && mmPerPx !== null && !(isClose(scale.x, mmPerPx) && isClose(scale.y, mmPerPx));
  });
}

/** Returns the real millimeters per pixel of the page, or null if the scale was never set on this image. */
function currentScaleOf(image: FabricImage): XY | null {
  const { sornPlanScale } = image;
  const { x, y } = image.getObjectScaling();
  return sornPlanScale ? { x: sornPlanScale.x / x, y: sornPlanScale.y / y } : null;
}

export const isClose = (a: number, b: number) => Math.abs(a - b) <= Math.max(a, b) * TOLERANCE;

/** Returns the images on the page, also those in groups. Persons and vehicles are drawn as images, too, but can't be plans. */
export function imagesIn(objects: readonly FabricObject[]): FabricImage[] {
  return objects.flatMap((object) => {
    if (object instanceof Group) return imagesIn(object.getObjects());
    return object instanceof FabricImage && !object.stampType ? [object] : [];
  });
}
