/** Detects the surfaces and objects in an open document, so that the user can select them by name. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import type { Box } from '../../../shared/vision/boxGeometryHelper.ts';
import {
  type AnalysisItem,
  type AnalysisSnapshot,
  analysisItemCenter,
} from '../../ai/regions/analysis/analysisItems.ts';
import { analyzeScene } from '../../ai/regions/analysis/sceneAnalysis.ts';
import { outlineIn } from '../../ai/regions/selectItem.ts';
import { composeDocument } from '../document/compositing/composeDocument.ts';
import type { Selection } from '../document/selection.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { applyTo, boxAfter, changeSince, IDENTITY, multiply } from '../editor/transformLayer.ts';
import { selectPicture } from '../selection/selections.ts';

const FEATURE = 'image_edit_analysis';
/** The analysis and the segmentation both scale larger pictures down. */
const LONGEST_SIDE = 2048;

/** Detects whether the picture shows a room or a building, and analyzes it. Rejects if the server doesn't answer. */
export async function analyzeEditorPicture(canvas: OffscreenCanvas): Promise<AnalysisSnapshot> {
  const picture = await canvas.convertToBlob({ type: 'image/png' });
  return analyzeScene({ picture, sourceAssetId: null, sourceNodeId: null, feature: FEATURE });
}

export function pictureOf(editor: ImageEditor): OffscreenCanvas {
  const doc = editor.doc();
  const scale = Math.min(1, LONGEST_SIDE / Math.max(doc.width, doc.height));
  return composeDocument(doc, editor.document.surfaces, { scale });
}

/**
 * Returns the item with its position in the current document, which the user may have cropped or rotated since the
 * analysis. Returns null if the item was cropped off.
 */
export function itemInDocument(item: AnalysisItem, analyzed: ImageDocument, doc: ImageDocument): AnalysisItem | null {
  // Positions are thousandths of the picture.
  const toPixels = [analyzed.width / 1000, 0, 0, analyzed.height / 1000, 0, 0] as const;
  const fromPixels = [1000 / doc.width, 0, 0, 1000 / doc.height, 0, 0] as const;
  const change = multiply(fromPixels, multiply(changeSince(analyzed.matrix ?? IDENTITY, doc), toPixels));
  const within = (value: number) => Math.min(1000, Math.max(0, Math.round(value)));
  const boxNow = (box: Box | null): Box | null => {
    if (!box) return null;
    const [top, left, bottom, right] = box;
    const { x, y, width, height } = boxAfter(change, { x: left, y: top, width: right - left, height: bottom - top });
    return [within(y), within(x), within(y + height), within(x + width)];
  };
  // Some items only have a box.
  const { x, y } = applyTo(change, item.x || item.y ? item : analysisItemCenter(item));
  const isInside = within(x) === Math.round(x) && within(y) === Math.round(y);
  return isInside
    ? { ...item, x: within(x), y: within(y), box_2d: boxNow(item.box_2d), samBox_2d: boxNow(item.samBox_2d) }
    : null;
}

/** Returns the outline of the item, or its box if there is no outline. Returns null if it has neither. */
export async function areaOfItem(editor: ImageEditor, item: AnalysisItem): Promise<Selection | null> {
  const doc = editor.doc();
  const picture = await pictureOf(editor).convertToBlob({ type: 'image/jpeg', quality: 0.9 });
  const outline = await outlineIn(item, picture).catch((error) => {
    console.warn('[image editor] there is no outline for:', item.label, messageOf(error));
    return null;
  });
  if (outline?.kind === 'picture') {
    const area = await selectPicture(doc, outline.picture, { x: 0, y: 0, width: doc.width, height: doc.height });
    if (area) return area;
  }
  return item.box_2d && { kind: 'rect', ...normalizedBoxToPixels(item.box_2d, doc) };
}

/** Converts a box from thousandths of the picture to pixels. */
export function normalizedBoxToPixels(box: Box, { width, height }: Size): Rect {
  const shares = box.map((value) => Math.min(1000, Math.max(0, value)) / 1000);
  const [top = 0, left = 0, bottom = 0, right = 0] = shares;
  return {
    x: Math.round(Math.min(left, right) * width),
    y: Math.round(Math.min(top, bottom) * height),
    width: Math.max(1, Math.round(Math.abs(right - left) * width)),
    height: Math.max(1, Math.round(Math.abs(bottom - top) * height)),
  };
}
