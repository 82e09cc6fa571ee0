/**
 * Adjusts the content of a page when the page size changes. The old page is scaled to fit the new one and centered on
 * it. The functions don't modify their arguments.
 *
 * An overlay that was resized has a `contentSize`: the page size for which it was made. Later changes start from there.
 * Without it, each page size that a user tries would shrink the content further. For an imported image, it is the size of
 * the image: on a page that fits it better, it has no margins.
 */
import { codedError } from '../errors/codedError.ts';
import { finiteNumberOf, isRecord, type LooseRecord, listOf, recordOf } from '../records/looseValues.ts';
import { clampNumber } from '../records/numbers.ts';
import type { DrawingPageChrome } from './pageChrome.ts';
import { createPageCoordinateFrame, type DrawingPageSetup, inferPagePreset } from './pageSetup.ts';
import type { DrawingPageMeasure } from './pageView.ts';

type PageSize = Pick<DrawingPageSetup, 'width' | 'height'>;

export interface ContainPlan {
  fromWidth: number;
  fromHeight: number;
  toWidth: number;
  toHeight: number;
  scale: number;
  offsetX: number;
  offsetY: number;
}

/** For objects that were drawn in a frame with other coordinates than the page. */
export interface OverlayContainPlan extends ContainPlan {
  sourceLeft: number;
  sourceTop: number;
  ratioX: number;
  ratioY: number;
}

/**
 * The scale of a page is the same in both directions, so it is removed if these are resized by more different factors. The
 * scales of its plans are stored with their images and stay right.
 */
const EVEN_RESIZE = 0.005;
/** Stamps store positions and sizes in thousandths of the page size. */
const NORMALIZED_PAGE = 1000;

export function samePageSetup(first: DrawingPageSetup, second: DrawingPageSetup): boolean {
  return first.preset === second.preset && first.width === second.width && first.height === second.height;
}

/** Returns the page size that was remembered when an overlay was resized, or null if its objects were made for the page. */
function storedSizeOf(overlay: unknown): PageSize | null {
  const { width, height } = recordOf(recordOf(overlay).contentSize);
  const size = { width: finiteNumberOf(width) ?? 0, height: finiteNumberOf(height) ?? 0 };
  return size.width > 0 && size.height > 0 ? size : null;
}

/**
 * Returns the page size for which the objects were made. If the user has drawn in the margins since, it is that of the page.
 * Otherwise, these objects would be outside of the next page.
 */
function contentSizeOf(overlay: unknown, page: PageSize): PageSize {
  const size = storedSizeOf(overlay);
  const known = listOf(recordOf(recordOf(overlay).contentSize).besidePage);
  return size && idsInMargins(overlay, size, page).every((id) => known.includes(id)) ? size : page;
}

/** Returns the ids of the objects that begin outside of the area that the content has on the page. */
function idsInMargins(overlay: unknown, content: PageSize, page: PageSize): unknown[] {
  const scale = fitScale(content, page);
  const isOutside = (place: unknown, side: 'width' | 'height') =>
    Math.abs((finiteNumberOf(place) ?? 0) - page[side] / 2) > (content[side] * scale) / 2 + 1;
  const objects = listOf(recordOf(overlay).objects).map(recordOf);
  return objects.filter(({ left, top }) => isOutside(left, 'width') || isOutside(top, 'height')).map(({ id }) => id);
}

/** Returns the size of the pages before they were resized, if it is not one of the sizes that users can choose. */
export function customSizeOf(masterOverlay: unknown): PageSize | null {
  const size = storedSizeOf(masterOverlay);
  return size && inferPagePreset(size.width, size.height) === 'legacy' ? size : null;
}

/**
 * Remembers the page size for which the objects were made, and which of them were beside the page and are now in its
 * margins. `overlay` is the overlay before the change.
 */
export function withContentSize(
  { contentSize: _old, ...changed }: LooseRecord,
  overlay: unknown,
  fromSetup: PageSize,
  toSetup: PageSize,
): LooseRecord {
  const size = contentSizeOf(overlay, fromSetup);
  const isOriginal = size.width === toSetup.width && size.height === toSetup.height;
  if (isOriginal) return changed;
  const { width, height } = size;
  return { ...changed, contentSize: { width, height, besidePage: idsInMargins(changed, size, toSetup) } };
}

/** Returns the factor by which content of one page size is scaled to fit another one. */
function fitScale(content: PageSize, page: PageSize): number {
  return Math.min(page.width / content.width, page.height / content.height);
}

/** `overlay` is the overlay before the change. Without it, the old page is fitted into the new one. */
export function drawingPageSetupContainPlan(
  fromSetup: PageSize,
  toSetup: PageSize,
  overlay: unknown = null,
): ContainPlan {
  const [fromWidth, fromHeight] = [positiveOr1(fromSetup.width), positiveOr1(fromSetup.height)];
  const [toWidth, toHeight] = [positiveOr1(toSetup.width), positiveOr1(toSetup.height)];
  const [from, to] = [
    { width: fromWidth, height: fromHeight },
    { width: toWidth, height: toHeight },
  ];
  const content = contentSizeOf(overlay, from);
  const scale = fitScale(content, to) / fitScale(content, from);
  return {
    fromWidth,
    fromHeight,
    toWidth,
    toHeight,
    scale,
    offsetX: (toWidth - fromWidth * scale) / 2,
    offsetY: (toHeight - fromHeight * scale) / 2,
  };
}

export function drawingOverlayContainPlan(
  overlay: unknown,
  fromSetup: PageSize,
  toSetup: PageSize,
): OverlayContainPlan {
  const plan = drawingPageSetupContainPlan(fromSetup, toSetup, overlay);
  const frame = drawingOverlayFrame(overlay, plan);
  return {
    ...plan,
    sourceLeft: frame.left,
    sourceTop: frame.top,
    ratioX: (plan.fromWidth / frame.width) * plan.scale,
    ratioY: (plan.fromHeight / frame.height) * plan.scale,
  };
}

export function transformDrawingOverlayForPageSetup(
  overlay: unknown,
  fromSetup: PageSize,
  toSetup: PageSize,
): LooseRecord {
  const plan = drawingOverlayContainPlan(overlay, fromSetup, toSetup);
  const { schemaVersion, objects, ...others } = recordOf(overlay);
  return {
    ...others,
    schemaVersion: finiteNumberOf(schemaVersion) || 1,
    objects: Array.isArray(objects) ? objects.map((object) => transformDrawingPageObject(object, plan)) : [],
    background: createPageCoordinateFrame(toSetup),
  };
}

/** `overlay` must be the overlay before the change. */
export function transformDrawingPageMeasureForPageSetup(
  measure: DrawingPageMeasure,
  overlay: unknown,
  fromSetup: PageSize,
  toSetup: PageSize,
): DrawingPageMeasure {
  if (measure.mmPerPx === null) return measure;
  const { ratioX, ratioY } = drawingOverlayContainPlan(overlay, fromSetup, toSetup);
  const isEven = Math.abs(ratioX - ratioY) <= Math.max(ratioX, ratioY) * EVEN_RESIZE;
  return isEven ? { ...measure, mmPerPx: measure.mmPerPx / ratioX } : { ...measure, mmPerPx: null, calibratedAt: null };
}

export function transformDrawingPageChromeForPageSetup(
  chrome: DrawingPageChrome,
  fromSetup: PageSize,
  toSetup: PageSize,
  masterOverlay: unknown = null,
): DrawingPageChrome {
  const { scale, offsetX, offsetY } = drawingPageSetupContainPlan(fromSetup, toSetup, masterOverlay);
  const transformed = <Section extends DrawingPageChrome['title' | 'pageNumber']>(section: Section): Section => ({
    ...section,
    fontSize: section.fontSize * scale,
    marginX: Math.max(0, section.marginX) * scale + offsetX,
    marginY: Math.max(0, section.marginY) * scale + offsetY,
  });
  return { title: transformed(chrome.title), pageNumber: transformed(chrome.pageNumber) };
}

function drawingOverlayFrame(overlay: unknown, { fromWidth, fromHeight }: ContainPlan) {
  const { background } = recordOf(overlay);
  if (!isRecord(background)) return { left: 0, top: 0, width: fromWidth, height: fromHeight };
  return {
    left: geometry(background.left, 0),
    top: geometry(background.top, 0),
    width: positiveGeometry(background.width) * positiveGeometry(background.scaleX, 1),
    height: positiveGeometry(background.height) * positiveGeometry(background.scaleY, 1),
  };
}

function transformDrawingPageObject(object: unknown, plan: OverlayContainPlan): unknown {
  if (!isRecord(object)) return object;
  const { left, top } = object;
  return {
    ...scaleUniformStrokeWidths(object, plan.scale),
    ...(isPresent(left) && { left: (geometry(left) - plan.sourceLeft) * plan.ratioX + plan.offsetX }),
    ...(isPresent(top) && { top: (geometry(top) - plan.sourceTop) * plan.ratioY + plan.offsetY }),
    scaleX: geometry(object.scaleX, 1) * plan.ratioX,
    scaleY: geometry(object.scaleY, 1) * plan.ratioY,
    ...(isStamp(object) && transformStampMetadata(object, plan)),
  };
}

/** Scales strokes that don't scale with their object. Objects in a group are otherwise scaled by the group. */
function scaleUniformStrokeWidths(object: LooseRecord, scale: number): LooseRecord {
  const { strokeUniform, strokeWidth, objects } = object;
  return {
    ...object,
    // A filled shape without a border has a width of 0.
    ...(strokeUniform === true && strokeWidth !== 0 && { strokeWidth: positiveGeometry(strokeWidth, 1) * scale }),
    ...(Array.isArray(objects) && {
      objects: objects.map((member) => (isRecord(member) ? scaleUniformStrokeWidths(member, scale) : member)),
    }),
  };
}

function isStamp({ sornSynthesizedStamp, stampType, type }: LooseRecord): boolean {
  return Boolean(sornSynthesizedStamp || stampType || type === 'sorn-stamp-image');
}

/** Unknown values of a stamp, such as a width of null, stay unknown. */
function transformStampMetadata(stamp: LooseRecord, plan: ContainPlan): LooseRecord {
  const changed: Record<string, unknown> = {};
  const center = numbersOf([stamp.sornNormalizedX, stamp.sornNormalizedY]);
  if (center) {
    const { x, y } = transformNormalizedPoint(center[0], center[1], plan);
    Object.assign(changed, { sornNormalizedX: x, sornNormalizedY: y });
  }
  const sizes = {
    sornStampWidthNorm: (width: number) => normalized((width * plan.fromWidth * plan.scale) / plan.toWidth),
    sornStampHeightNorm: (height: number) => normalized((height * plan.fromHeight * plan.scale) / plan.toHeight),
    sornStampTargetWidth: (width: number) => width * plan.scale,
    sornStampTargetHeight: (height: number) => height * plan.scale,
  };
  for (const [key, transform] of Object.entries(sizes)) {
    const size = finiteNumberOf(stamp[key]);
    if (size !== null) changed[key] = transform(size);
  }
  const box = Array.isArray(stamp.sornStampBox2d) && numbersOf(stamp.sornStampBox2d);
  if (box && box.length === 4) {
    const [top = 0, left = 0, bottom = 0, right = 0] = box;
    const start = transformNormalizedPoint(left, top, plan);
    const end = transformNormalizedPoint(right, bottom, plan);
    changed.sornStampBox2d = [start.y, start.x, end.y, end.x];
  }
  const { x, y } = recordOf(stamp.sornStampFootAnchor);
  const foot = numbersOf([x, y]);
  if (foot) changed.sornStampFootAnchor = transformNormalizedPoint(foot[0], foot[1], plan);
  return changed;
}

function transformNormalizedPoint(x = 0, y = 0, plan: ContainPlan): { x: number; y: number } {
  const left = (x / NORMALIZED_PAGE) * plan.fromWidth * plan.scale + plan.offsetX;
  const top = (y / NORMALIZED_PAGE) * plan.fromHeight * plan.scale + plan.offsetY;
  return {
    x: normalized((left / plan.toWidth) * NORMALIZED_PAGE),
    y: normalized((top / plan.toHeight) * NORMALIZED_PAGE),
  };
}

function normalized(value: number): number {
  return clampNumber(Math.round(value), 0, NORMALIZED_PAGE);
}

/** Returns null if any value isn't a number. */
function numbersOf(values: readonly unknown[]): number[] | null {
  const numbers = values.map(finiteNumberOf).filter((number) => number !== null);
  return numbers.length === values.length ? numbers : null;
}

function geometry(value: unknown, fallback?: number): number {
  const number = isPresent(value) ? finiteNumberOf(value) : fallback;
  if (typeof number !== 'number') throw codedError('drawing_document_page_setup_geometry_invalid');
  return number;
}

function positiveGeometry(value: unknown, fallback?: number): number {
  const number = geometry(value, fallback);
  if (number <= 0) throw codedError('drawing_document_page_setup_geometry_invalid');
  return number;
}

function positiveOr1(value: unknown): number {
  const number = finiteNumberOf(value) ?? 0;
  return number > 0 ? number : 1;
}

function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null;
}
