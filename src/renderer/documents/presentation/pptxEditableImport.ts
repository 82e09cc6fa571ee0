/** Turns the slides of a presentation into pages of a drawing document, whose texts and shapes can be edited. */
import { type DrawingPageCoordinateFrame, PAGE_PRESETS } from '../../../shared/drawing/pageSetup.ts';
import { drawChart } from './editable/charts/drawChart.ts';
import { singleFillColor } from './editable/fillColors.ts';
import type { ImportedObject, OverlayPath, OverlayText } from './editable/overlayObjects.ts';
import { pictureFillObject, pictureObjects } from './editable/pictureObjects.ts';
import { elementPlacement, flattenGroups, type SlidePlacement } from './editable/placement.ts';
import { shapePaths } from './editable/shapeObjects.ts';
import { tableObject } from './editable/tableObjects.ts';
import { textObjects } from './editable/textObjects.ts';
import type { Fill } from './model/appearance.ts';
import type { PptxSlideModel, ShapeElement, SlideElement } from './model/elements.ts';

export { singleFillColor } from './editable/fillColors.ts';
export { placePicture } from './editable/pictureObjects.ts';
export { elementPlacement } from './editable/placement.ts';
export { parsePathCommands } from './editable/shapeObjects.ts';
export { textStyleRanges } from './editable/textObjects.ts';

export interface EditableSlide {
  /** In page pixels. */
  width: number;
  height: number;
  backgroundColor: string;
  /** In z-order. All objects can be stored as they are, except pictures (see `placePicture`) and groups. */
  objects: ImportedObject[];
  frame: DrawingPageCoordinateFrame;
  /** The slide is skipped in presentations. */
  hidden?: true;
}

/** `isPart` is set for the texts, arrowheads, frames and other parts that belong to the previous object without it. */
type Unnamed<Object> = Object extends unknown ? Omit<Object, 'id' | 'sornLabelOf'> & { isPart?: true } : never;

/** The long side of every imported page, whatever the slide size. */
const LONG_SIDE = PAGE_PRESETS.widescreen.width;
const POINT = 12_700;

export function importSlide(slide: PptxSlideModel, size: { cx: number; cy: number }): EditableSlide {
  const scale = LONG_SIDE / Math.max(size.cx, size.cy);
  const width = Math.round(size.cx * scale);
  const height = Math.round(size.cy * scale);
  const placement: SlidePlacement = { left: 0, top: 0, scale };
  const background = slide.background;
  const elements = [...(slide.decorations ?? []), ...slide.elements];
  const backgroundColor = singleFillColor(background).color ?? '#FFFFFF';
  const objects = [
    ...backgroundObjects(background, { width, height }, scale),
    ...flattenGroups(elements).flatMap((element) => elementObjects(element, placement, backgroundColor)),
  ];
  return {
    width,
    height,
    backgroundColor,
    objects: withIds(objects),
    ...(slide.isHidden && { hidden: true }),
    frame: { left: 0, top: 0, width, height, scaleX: 1, scaleY: 1 },
  };
}

function withIds(objects: readonly Unnamed<ImportedObject>[]): ImportedObject[] {
  let shapeId = '';
  return objects.map(({ isPart, ...object }, index) => {
    const id = `slide_object_${index + 1}`;
    if (!isPart) shapeId = id;
    return { ...object, id, ...(isPart && { sornLabelOf: shapeId }) } as ImportedObject;
  });
}

function backgroundObjects(
  fill: Fill | undefined,
  { width: w, height: h }: { width: number; height: number },
  scale: number,
) {
  const box = { x: 0, y: 0, w, h, angle: 0, flipH: false, flipV: false };
  if (fill?.type === 'gradient') return shapePaths({ fill }, box, scale);
  if (fill?.type !== 'image') return [];
  return [pictureFillObject(fill, box, scale)];
}

function elementObjects(
  element: SlideElement,
  placement: SlidePlacement,
  pageColor: string,
): Unnamed<ImportedObject>[] {
  const box = elementPlacement(element, placement);
  switch (element.type) {
    case 'text':
    case 'shape':
      return shapeObjects(element, placement);
    case 'picture':
      return element.mediaRef ? asOneShape(pictureObjects(element, box, placement.scale)) : [];
    case 'table':
      return [tableObject(element, box, { scale: placement.scale, pageColor }) ?? []].flat();
    case 'chart': {
      const shapes = (element.userShapes ?? []).map((shape) => shapeObjects(shape, placement));
      const grouped = shapes.flatMap((parts) => (parts.every(isGroupable) ? parts : []));
      const objects = [
        ...drawChart(element.chart, box, placement.scale * POINT),
        ...grouped.map(({ isPart: _isPart, ...object }) => object),
      ];
      // Keep the parts of a shape together. Otherwise, its picture would cover its text.
      const others = shapes.filter((parts) => !parts.every(isGroupable)).flat();
      return [...(objects.length > 0 ? [{ type: 'imported-group' as const, objects }] : []), ...others];
    }
    case 'passthrough': {
      const { x, y } = element.transform.offset;
      const inside = {
        ...placement,
        left: placement.left + x * placement.scale,
        top: placement.top + y * placement.scale,
      };
      const preview = element.previewPicture ? elementObjects(element.previewPicture, placement, pageColor) : [];
      return [...preview, ...(element.previewShapes ?? []).flatMap((shape) => shapeObjects(shape, inside))];
    }
    default:
      return [];
  }
}

/** Pictures can't be grouped yet, because their files have to be stored first. */
function isGroupable(object: Unnamed<ImportedObject>): object is Unnamed<OverlayPath> | Unnamed<OverlayText> {
  return ['path', 'textbox', 'i-text'].includes(object.type);
}

function shapeObjects(shape: ShapeElement, placement: SlidePlacement): Unnamed<ImportedObject>[] {
  const box = elementPlacement(shape, placement);
  const picture = shape.fill?.type === 'image' ? [pictureFillObject(shape.fill, box, placement.scale, shape)] : [];
  return asOneShape([
    ...picture,
    ...shapePaths(shape, box, placement.scale),
    ...textObjects(shape, box, placement.scale),
  ]);
}

function asOneShape(objects: readonly Unnamed<ImportedObject>[]): Unnamed<ImportedObject>[] {
  return objects.map((object, index) => (index > 0 ? { ...object, isPart: true } : object));
}
