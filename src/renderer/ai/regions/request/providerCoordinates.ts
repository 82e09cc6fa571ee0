/**
 * Before a picture is sent to the image model, it may get a border or be cropped. Positions in the prompt must refer to
 * the picture that the model receives.
 */
import { finiteNumberOf, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { AnalysisItem } from '../analysis/analysisItems.ts';

type Axis = 'x' | 'y';

/** `transform` is the change that was made to the picture. Without it, the coordinate stays the same. */
export function moveNormalizedCoordinate(coordinate: number, transform: LooseRecord, axis: Axis): number {
  const side = axis === 'x' ? 'width' : 'height';
  const numberIn = (record: unknown, key: string) => finiteNumberOf(recordOf(record)[key]);
  const share = Math.min(1000, Math.max(0, coordinate)) / 1000;
  const { sourceCropRect, originalSize, cropRect, canvasSize } = transform;

  const [cutStart, cutLength, whole] = [
    numberIn(sourceCropRect, axis),
    numberIn(sourceCropRect, side),
    numberIn(originalSize, side),
  ];
  if (cutStart !== null && cutLength && whole) {
    return Math.round(Math.min(1000, Math.max(0, ((share * whole - cutStart) / cutLength) * 1000)));
  }
  const [start, length, canvas] = [numberIn(cropRect, axis), numberIn(cropRect, side), numberIn(canvasSize, side)];
  if (start === null || !length || !canvas) return coordinate;
  return Math.round(((start + share * length) / canvas) * 1000);
}

export function moveItem<Item extends Pick<AnalysisItem, 'x' | 'y' | 'box_2d'>>(
  item: Item,
  transform: LooseRecord,
): Item {
  const x = (value: number) => moveNormalizedCoordinate(value, transform, 'x');
  const y = (value: number) => moveNormalizedCoordinate(value, transform, 'y');
  const box = item.box_2d;
  return {
    ...item,
    x: x(item.x),
    y: y(item.y),
    box_2d: box && [y(box[0]), x(box[1]), y(box[2]), x(box[3])],
  };
}
