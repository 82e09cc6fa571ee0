/** Describes the people and vehicles of a request in the fields of the server. */
import { stampPlacementFields } from '../../../../shared/ai/editVocabulary.ts';
import type { Size } from '../../../../shared/board/model.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import type { Box } from '../../../../shared/vision/boxGeometryHelper.ts';
import { type Figure, figureRect } from '../figures/figure.ts';
import type { StoredArea } from '../regionSettings.ts';

/**
 * The figure and the mask label are required here, so areas without a figure must be left out
 * before the call.
 */
type Placed = Pick<StoredArea, 'id' | 'label' | 'prompt'> & { figure: Figure; maskLabel: string };

export function peopleInsertOf(figures: readonly Placed[], picture: Size): LooseRecord {
  return {
    enabled: figures.length > 0,
    regions: figures.map(({ id, label, prompt, figure, maskLabel }) => {
      const { type, facing, occlusion, foot, height } = figure;
      const { width: targetWidth, height: targetHeight } = figureRect(figure, picture);
      const box = figureBox(figure, picture);
      // Foot and height are shares of the picture and are sent as whole thousandths.
      const stamp = {
        normalizedStampType: type,
        sornStampFacing: facing,
        sornStampOcclusion: occlusion,
        sornStampSizeSample: { footY: thousandths(foot.y), height: thousandths(height) },
      };
      // The order of the spreads matters: fields from the stamp replace those of the same name
      // above them, and are replaced by those below. Target width and height are in pixels, while
      // the fields ending in "Norm" and the box are in thousandths.
      return {
        id,
        label,
        sornRegionId: id,
        stampType: type,
        normalizedStampType: type,
        ...stampPlacementFields(stamp),
        sornStampPrompt: prompt.trim(),
        sornStampTargetWidth: Math.round(targetWidth),
        sornStampTargetHeight: Math.round(targetHeight),
        sornStampWidthNorm: thousandths(targetWidth / picture.width),
        sornStampHeightNorm: thousandths(height),
        ...centerOf(box),
        box_2d: box,
        placementMaskLabel: maskLabel,
        peoplePlacementMaskLabel: maskLabel,
        placementGuideMannequin: true,
      };
    }),
  };
}

/** Returns the place of the whole figure in thousandths of the picture. It may extend beyond the picture. */
export function figureBox(figure: Figure, picture: Size): Box {
  // A figure with its foot at y 0.92 and a height of 0.5 gets top 420 and bottom 920, whatever the
  // picture's size. The sides of the picture must not be zero, because the pixels are divided by
  // them.
  const { x, y, width, height } = figureRect(figure, picture);
  return [
    thousandths(y / picture.height),
    thousandths(x / picture.width),
    thousandths((y + height) / picture.height),
    thousandths((x + width) / picture.width),
  ];
}

/**
 * Gives the middle of the body, not the foot: [400, 200, 800, 400] becomes x 300 and y 600.
 */
export function centerOf([top, left, bottom, right]: Box): { x: number; y: number } {
  return { x: Math.round((left + right) / 2), y: Math.round((top + bottom) / 2) };
}

/**
 * Does not limit the result to 0 to 1000, so figures that extend beyond the picture keep their
 * true size.
 */
const thousandths = (share: number) => Math.round(share * 1000);
