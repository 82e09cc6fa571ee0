/** People and vehicles on a page. */
import { FabricImage, type FabricObject, type XY } from 'fabric';
import { type FigureLook, figureAddress, readFigureLook } from '../../../../shared/drawing/figures.ts';
import { finiteNumberOf, type LooseRecord } from '../../../../shared/records/looseValues.ts';

/** The scale of the first figure: a standing person is 260 units high on A4. */
const FIRST_SCALE = 0.38;

export function stampLookOf({
  stampType,
  sornStampFacing,
  sornStampOcclusion,
}: Pick<FabricObject, 'stampType' | 'sornStampFacing' | 'sornStampOcclusion'> | LooseRecord): FigureLook | null {
  return readFigureLook({ type: stampType, facing: sornStampFacing, occlusion: sornStampOcclusion });
}

/** Creates a figure that stands at this point, in the scale of the other figures on the page. */
export async function createStampImage(
  look: FigureLook,
  foot: XY,
  { others, markScale }: { others: readonly FabricObject[]; markScale: number },
): Promise<FabricImage> {
  const scale = others.findLast(({ stampType }) => stampType)?.scaleY ?? FIRST_SCALE * markScale;
  const stamp = await FabricImage.fromURL(figureAddress(look), {}, { ...fieldsOf(look), originX: 'center' });
  stamp.set({ originY: 'center', scaleX: scale, scaleY: scale, left: foot.x });
  stamp.set({ top: foot.y - (stamp.height * scale) / 2 });
  return stamp;
}

/** Draws the figure again with another look. It keeps its scale, and its feet stay in place. */
export async function changeStamp(stamp: FabricImage, changes: Partial<FigureLook>): Promise<void> {
  const look = stampLookOf(stamp);
  if (!look) return;
  const next = { ...look, ...changes };
  const feet = stamp.getPositionByOrigin('center', 'bottom');
  stamp.set(fieldsOf(next));
  await stamp.setSrc(figureAddress(next));
  stamp.setPositionByOrigin(feet, 'center', 'bottom');
  stamp.setCoords();
}

function fieldsOf({ type, facing, occlusion }: FigureLook) {
  return { stampType: type, sornStampFacing: facing, sornStampOcclusion: occlusion };
}

/** Adds the place of a figure in thousandths of the page, which other programs use instead of the page's units. */
export function withNormalizedPlace(object: LooseRecord, page: { width: number; height: number }): LooseRecord {
  if (!object.stampType) return object;
  const [left, top, width, height, scaleX, scaleY] = [
    object.left,
    object.top,
    object.width,
    object.height,
    object.scaleX,
    object.scaleY,
  ].map((value) => finiteNumberOf(value) ?? 0) as [number, number, number, number, number, number];
  const thousandths = (value: number, side: number) => Math.min(1000, Math.max(0, Math.round((value / side) * 1000)));
  return {
    ...object,
    sornNormalizedX: thousandths(left, page.width),
    sornNormalizedY: thousandths(top, page.height),
    sornStampWidthNorm: thousandths(width * scaleX, page.width),
    sornStampHeightNorm: thousandths(height * scaleY, page.height),
  };
}
