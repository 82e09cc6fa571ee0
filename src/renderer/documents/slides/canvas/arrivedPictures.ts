/**
 * Shows images that were still being downloaded when their page was opened. Until then, an outline takes their place.
 */
import type { Canvas, FabricObject } from 'fabric';
import { collectNestedOverlayMediaIds } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import { createStoredObjects, type MediaAddress, storedObject } from './storedObjects.ts';

export interface ArrivedPicturePorts {
  mediaAddress: MediaAddress;
  applyAccess: (object: FabricObject) => void;
  /** Called after an outline was replaced, with the JSON of its stored form before and after. */
  onReplaced: (texts: ReadonlyMap<string, string>) => void;
}

/**
 * Returns a function that replaces the outlines of images that have arrived. This does not count as a change of the
 * page.
 */
export function createArrivedPictures(canvas: Canvas, ports: ArrivedPicturePorts): () => Promise<void> {
  let hasSelected = false;
  // The user may be dragging a selected outline, so it is replaced after it is deselected.
  const isSelected = (object: FabricObject) => canvas.getActiveObjects().includes(object);

  async function drawArrived(): Promise<void> {
    const outlines = canvas.getObjects().filter(isOutlineOfPicture);
    hasSelected = outlines.some(isSelected);
    for (const outline of outlines.filter((object) => !isSelected(object))) {
      const record = storedObject(outline.toObject());
      const [picture] = record ? await createStoredObjects([record], ports.mediaAddress) : [];
      const index = canvas.getObjects().indexOf(outline);
      if (!picture || picture.sornKept || index < 0 || isSelected(outline)) continue;
      const { sornMasterObject, excludeFromExport } = outline;
      picture.set({ sornMasterObject, excludeFromExport });
      canvas.remove(outline);
      canvas.insertAt(index, picture);
      ports.applyAccess(picture);
      ports.onReplaced(new Map([[JSON.stringify(record), JSON.stringify(storedObject(picture.toObject()))]]));
    }
    canvas.requestRenderAll();
  }

  function drawLeft(): void {
    if (hasSelected) void drawArrived();
  }
  canvas.on('selection:updated', drawLeft);
  canvas.on('selection:cleared', drawLeft);
  return drawArrived;
}

/** Returns whether the object takes the place of an image that is still loading, or whose file is missing. */
export function isOutlineOfPicture({ sornKept }: FabricObject): boolean {
  return collectNestedOverlayMediaIds({ objects: [sornKept] }).size > 0;
}
