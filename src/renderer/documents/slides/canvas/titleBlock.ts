/**
 * The texts that the master page shows on every page: the title of the slides, the title of the page, and the page
 * number.
 */

import { createMasterBindingDescriptor, type MasterBinding } from '../../../../shared/drawing/defaultMasterPage.ts';
import type { PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import { isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';

export function isShownOnEveryPage({ masterPage }: PublicDrawingDocument, binding: MasterBinding): boolean {
  return objectsOf(masterPage.overlayJson).some(
    (object) => object.sornMasterBinding === binding && object.visible !== false,
  );
}

/**
 * Returns the objects of the master page with the text shown or hidden. If the user has deleted the text, it is created
 * again.
 */
export function withBinding(document: PublicDrawingDocument, binding: MasterBinding, isShown: boolean): LooseRecord {
  const overlay = recordOf(document.masterPage.overlayJson);
  const objects = objectsOf(overlay);
  const isThere = objects.some((object) => object.sornMasterBinding === binding);
  return {
    ...overlay,
    objects: isThere
      ? objects.map((object) => (object.sornMasterBinding === binding ? { ...object, visible: isShown } : object))
      : [...objects, newBinding(document, binding)],
  };
}

function newBinding({ pageChrome, pageSetup }: PublicDrawingDocument, binding: MasterBinding): LooseRecord {
  const { title, pageNumber } = pageChrome;
  if (binding !== 'page-number') {
    const top = title.marginY + (binding === 'page-title' ? title.fontSize * 1.5 : 0);
    return createMasterBindingDescriptor(binding, { ...title, enabled: true }, { left: title.marginX, top });
  }
  const place = { left: pageSetup.width - pageNumber.marginX, top: pageSetup.height - pageNumber.marginY };
  const corner = { originX: 'right', originY: 'bottom' } as const;
  return createMasterBindingDescriptor(binding, { ...pageNumber, enabled: true }, { ...place, ...corner });
}

function objectsOf(overlay: unknown): LooseRecord[] {
  const { objects } = recordOf(overlay);
  return Array.isArray(objects) ? objects.filter(isRecord) : [];
}
