/** Combines the objects of a page with those of the master page, which are above them, and fills in their texts. */
import type { DrawnPage } from '../../../../shared/drawing/drawingDocument.ts';
import type { DrawingPage } from '../../../../shared/drawing/drawingPages.ts';
import type { DrawingChromeOverrides } from '../../../../shared/drawing/pageChrome.ts';
import { createPageCoordinateFrame, type DrawingPageCoordinateFrame } from '../../../../shared/drawing/pageSetup.ts';
import { finiteNumberOf, isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { withNormalizedPlace } from '../objects/figureStamps.ts';

/** The values for the texts of the master page. */
export interface PageTexts {
  documentTitle: string;
  pageTitle: string;
  /** Starts at 1. */
  pageNumber: number;
  pageCount: number;
}

export interface ShownPage {
  overlayJson: unknown;
  chromeOverrides: DrawingChromeOverrides;
  texts: PageTexts;
}

interface Frame {
  left: number;
  top: number;
  width: number;
  height: number;
}

const LOCK_FIELDS = [
  'sornMasterObject',
  'sornLocked',
  'selectable',
  'evented',
  'lockMovementX',
  'lockMovementY',
  'lockScalingX',
  'lockScalingY',
  'lockRotation',
];

export function composePageOverlay(
  page: ShownPage,
  master: unknown,
  frame: DrawingPageCoordinateFrame,
): { own: LooseRecord[]; master: LooseRecord[] } {
  return {
    own: objectsIn(page.overlayJson, frame),
    master: objectsIn(master, frame).map((object) => ({
      ...object,
      ...boundText(object, page.texts),
      visible: masterObjectVisible(object, page.chromeOverrides),
      sornMasterObject: true,
      sornLocked: true,
      selectable: false,
      evented: false,
    })),
  };
}

/** Returns the objects of the master page for editing, without their locks. */
export function unlockedOverlay(master: unknown, frame: DrawingPageCoordinateFrame, texts: PageTexts): LooseRecord[] {
  return objectsIn(master, frame).map((object) => {
    const free = Object.fromEntries(Object.entries(object).filter(([key]) => !LOCK_FIELDS.includes(key)));
    return { ...free, ...boundText(object, texts) };
  });
}

/**
 * Stores the name of the field instead of its current value. Otherwise the title of one page would end up on the master
 * page.
 */
export function unboundText(object: LooseRecord): LooseRecord {
  return typeof object.sornMasterBinding === 'string' ? { ...object, text: object.sornMasterBinding } : object;
}

export function masterObjectVisible(object: LooseRecord, overrides: DrawingChromeOverrides): boolean {
  if (object.visible === false) return false;
  switch (object.sornMasterBinding) {
    case 'page-title':
    case 'document-title':
      return overrides.titleEnabled !== false;
    case 'page-number':
    case 'page-total':
      return overrides.pageNumberEnabled !== false;
    default:
      return true;
  }
}

/** Converts the position and size of an object that was drawn on a page of another size. */
export function remapOverlayObjectToBackground(object: LooseRecord, from: Frame | null, to: Frame | null): LooseRecord {
  if (!from || !to) return { ...object };
  const [ratioX, ratioY] = [to.width / from.width, to.height / from.height];
  const mapped: Record<string, unknown> = { ...object };
  const change = (key: string, map: (value: number) => number) => {
    const value = finiteNumberOf(object[key]);
    if (value !== null) mapped[key] = map(value);
  };
  change('left', (left) => to.left + (left - from.left) * ratioX);
  change('top', (top) => to.top + (top - from.top) * ratioY);
  change('scaleX', (scale) => scale * ratioX);
  change('scaleY', (scale) => scale * ratioY);
  return mapped;
}

export function pageTextsOf(
  { title, pages }: Pick<DrawnPage, 'title' | 'pages'>,
  { id, chromeOverrides }: Pick<DrawingPage, 'id' | 'chromeOverrides'>,
): PageTexts {
  return {
    documentTitle: title,
    pageTitle: chromeOverrides.title || givenPageTitle(pages.find((page) => page.id === id)?.title),
    pageNumber: pageNumberOf(pages, id),
    pageCount: numberedPages(pages, id).length,
  };
}

/** Returns the pages of a PDF. Hidden pages are left out, unless there are no others. */
export function pagesInPdf<Page extends { hidden?: boolean }>(pages: readonly Page[]): readonly Page[] {
  const shown = pages.filter(({ hidden }) => !hidden);
  return shown.length > 0 ? shown : pages;
}

/** Returns the number that the page has in a PDF. A hidden page has the number that it would get if it was shown. */
export function pageNumberOf(pages: DrawnPage['pages'], id: string): number {
  return numberedPages(pages, id).findIndex((page) => page.id === id) + 1;
}

function numberedPages(pages: DrawnPage['pages'], id: string): DrawnPage['pages'] {
  const printed = pagesInPdf(pages);
  return pages.filter((page) => page.id === id || printed.includes(page));
}

export const UNNAMED_PAGE = 'Page';

/** Returns an empty string for default titles. They are "Page 1" in every language, and only the number is shown. */
export function givenPageTitle(title = ''): string {
  return /^Page( \d+)?$/.test(title) ? '' : title;
}

function boundText(object: LooseRecord, texts: PageTexts): { text?: string } {
  switch (object.sornMasterBinding) {
    case 'document-title':
      return { text: texts.documentTitle };
    case 'page-title':
      return { text: texts.pageTitle };
    case 'page-total':
      return { text: String(texts.pageCount) };
    case 'page-number': {
      const hasTotal = object.sornMasterPageNumberFormat === 'number-total';
      return { text: hasTotal ? `${texts.pageNumber} / ${texts.pageCount}` : String(texts.pageNumber) };
    }
    default:
      return {};
  }
}

function objectsIn(overlay: unknown, frame: DrawingPageCoordinateFrame): LooseRecord[] {
  const { objects, background } = recordOf(overlay);
  const from = effectiveFrame(background);
  const isSame = !from || (['left', 'top', 'width', 'height'] as const).every((side) => from[side] === frame[side]);
  const list = Array.isArray(objects) ? objects.filter(isRecord) : [];
  return isSame ? list : list.map((object) => remapOverlayObjectToBackground(object, from, effectiveFrame(frame)));
}

function effectiveFrame(value: unknown): Frame | null {
  const { left, top, width, height, scaleX, scaleY } = recordOf(value);
  const frame = {
    left: finiteNumberOf(left) ?? 0,
    top: finiteNumberOf(top) ?? 0,
    width: (finiteNumberOf(width) ?? 0) * (finiteNumberOf(scaleX) ?? 1),
    height: (finiteNumberOf(height) ?? 0) * (finiteNumberOf(scaleY) ?? 1),
  };
  return frame.width > 0 && frame.height > 0 ? frame : null;
}

/** `stored` is the previous overlay of the page. It can contain the page size before a change (`withContentSize`). */
export function overlayOf(objects: readonly LooseRecord[], pageSetup: unknown, stored?: unknown): LooseRecord {
  const background = createPageCoordinateFrame(pageSetup);
  const { contentSize } = recordOf(stored);
  return {
    schemaVersion: 1,
    objects: objects.map((object) => withNormalizedPlace(object, background)),
    background,
    ...(isRecord(contentSize) && { contentSize }),
  };
}
