import { DRAWING_IMAGE_TYPE } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import { finiteNumberOf, isRecord, type LooseRecord, listOf } from '../../../../shared/records/looseValues.ts';

/**
 * Adds the largest scale at which the objects draw each image, by the id of its file. With a scale of 0.25, four pixels
 * of the file share one pixel of the page.
 */
export function noteImageScales(objects: readonly LooseRecord[], scales: Map<string, number>, outerScale = 1): void {
  for (const object of objects) {
    const sides = [object.scaleX, object.scaleY].map((scale) => Math.abs(finiteNumberOf(scale) ?? 1));
    const scale = outerScale * Math.max(...sides);
    if (object.type === DRAWING_IMAGE_TYPE) {
      const id = String(object.sornDrawingMediaId);
      scales.set(id, Math.max(scales.get(id) ?? 0, scale));
    }
    noteImageScales(listOf(object.objects).filter(isRecord), scales, scale);
  }
}
