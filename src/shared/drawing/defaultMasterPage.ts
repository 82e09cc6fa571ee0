/**
 * Creates the master page of a new document. It contains a hidden title and page number, which the user can turn on.
 */
import { type DrawingMasterPage, normalizeMasterPage } from './drawingPages.ts';
import { type ChromePageNumber, type ChromeTitle, normalizePageChrome } from './pageChrome.ts';
import { createPageCoordinateFrame, normalizePageSetup } from './pageSetup.ts';

export type MasterBinding = 'document-title' | 'page-title' | 'page-number';

interface BindingPosition {
  left: number;
  top: number;
  originX?: 'left' | 'right';
  originY?: 'top' | 'bottom';
}

export function createDefaultMasterPage({
  documentId,
  pageSetup,
  pageChrome,
  now = new Date().toISOString(),
}: {
  documentId: string;
  pageSetup?: unknown;
  pageChrome?: unknown;
  now?: string;
}): DrawingMasterPage {
  const { width, height } = normalizePageSetup(pageSetup, pageSetup);
  const { title, pageNumber } = normalizePageChrome(pageChrome);
  const overlayJson = {
    schemaVersion: 1,
    objects: [
      createMasterBindingDescriptor(
        title.source === 'page' ? 'page-title' : 'document-title',
        { ...title, enabled: false },
        { left: title.marginX, top: title.marginY },
      ),
      createMasterBindingDescriptor(
        'page-number',
        { ...pageNumber, enabled: false },
        { left: width - pageNumber.marginX, top: height - pageNumber.marginY, originX: 'right', originY: 'bottom' },
      ),
    ],
    background: createPageCoordinateFrame(pageSetup),
  };
  const page = { documentId, overlayJson, revision: 1, createdAt: now, updatedAt: now };
  return normalizeMasterPage(page, { pageSetup, now });
}

/** Creates a text object that the canvas fills with the title or page number. */
export function createMasterBindingDescriptor(
  binding: MasterBinding,
  style: ChromeTitle | ChromePageNumber,
  { left, top, originX = 'left', originY = 'top' }: BindingPosition,
) {
  return {
    type: 'i-text',
    id: `master_${binding}`,
    sornRole: 'master-binding',
    sornMasterBinding: binding,
    text: binding,
    left,
    top,
    originX,
    originY,
    fontFamily: style.fontFamily,
    fontSize: style.fontSize,
    fontWeight: style.fontWeight,
    fill: style.color,
    opacity: 1,
    visible: style.enabled,
    angle: 0,
    scaleX: 1,
    scaleY: 1,
    ...('format' in style && { sornMasterPageNumberFormat: style.format }),
  };
}
