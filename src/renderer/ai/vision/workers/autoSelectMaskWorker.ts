/** Refines a rough selection with the photo, and traces its outline. */
import type { AlphaMask } from '../../../../shared/vision/masks.ts';
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { guidedFilterAlpha } from '../masks/guidedFilter.ts';
import { type MaskPolygonResult, maskAlphaToLoops } from '../masks/maskLoops.ts';
import { penOf } from './pixels.ts';

export interface AutoSelectMaskRequest {
  mask: AlphaMask;
  guide: ImageBitmap;
  guidedRefine: boolean;
}

export type AutoSelectMaskTasks = {
  refine: { argument: AutoSelectMaskRequest; answer: { mask: AlphaMask; outline: MaskPolygonResult } };
};

serveTasks<AutoSelectMaskTasks>({
  refine({ mask, guide, guidedRefine }) {
    const { width, height } = mask;
    let { alpha } = mask;
    // Without this step, the guide is not read and the outline follows the mask as it was passed
    // in.
    if (guidedRefine) {
      const pen = penOf(new OffscreenCanvas(width, height));
      // The photo is stretched to the size of the mask, so that a pixel of the guide and its alpha
      // value have the same position.
      pen.drawImage(guide, 0, 0, width, height);
      alpha = guidedFilterAlpha(pen.getImageData(0, 0, width, height).data, mask);
    }
    const refined = { width, height, alpha };
    // The outline is traced from the refined alpha, so both parts of the answer describe the same
    // edge.
    return { mask: refined, outline: maskAlphaToLoops(refined) };
  },
});
