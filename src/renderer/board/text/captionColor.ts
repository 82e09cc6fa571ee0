/**
 * Texts without a color of their own use the theme's color, so that everybody can read them on the board itself. On a
 * photo, a colleague with the other theme would see dark letters on a dark photo. So a text that is written on or
 * moved to a photo or a colored shape keeps the color that this user sees, as long as it is there.
 */
import type { BoardNode, RecordPatch } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { type Scene, type SceneItem, sizeOf } from '../canvas/scene.ts';
import { backgroundIdOf } from '../frames/captionColors.ts';
import { plainColorOf } from '../nodes/colors.ts';
import { pictureOf } from '../nodes/picture/pictureOf.ts';

type CaptionData = { colorOnBackground: string };

const SAMPLE_SIDE = 8;

/** Returns the node with the color that a text on its background must keep. */
export function withCaptionColor({ state, pictures }: BoardCanvasCore, node: BoardNode): BoardNode {
  if (node.type !== 'textNode') return node;
  const { scene } = state.getState();
  const item: SceneItem = { id: node.id, node, ...node.position, ...sizeOf(node) };
  const background = scene.byId.get(backgroundIdOf(item, [...scene.items, item]) ?? '');
  if (!background || isTransparent(background.node, pictures)) return node;
  return { ...node, data: { ...node.data, ...visibleColor() } };
}

/** For pasted nodes. Texts that already keep a color, and those inside a pasted frame, stay as they are. */
export function withCaptionColors(canvas: BoardCanvasCore, nodes: readonly BoardNode[]): BoardNode[] {
  return nodes.map((node) => (node.parentId || node.data.colorOnBackground ? node : withCaptionColor(canvas, node)));
}

/** Returns the patches for moved texts that now have another background and don't keep a color yet. */
export function captionPatches(
  { pictures }: BoardCanvasCore,
  moved: readonly SceneItem[],
  before: Scene,
  after: Scene,
): RecordPatch[] {
  return moved.flatMap((item) => {
    if (item.node.data.colorOnBackground) return [];
    const background = after.byId.get(backgroundIdOf(item, after.items) ?? '');
    const former = before.byId.get(item.id);
    if (!background || (former && backgroundIdOf(former, before.items) === background.id)) return [];
    return isTransparent(background.node, pictures) ? [] : [{ id: item.id, set: { data: visibleColor() } }];
  });
}

function visibleColor(): CaptionData {
  return { colorOnBackground: getComputedStyle(document.documentElement).getPropertyValue('--sorn-ink').trim() };
}

/** Returns an empty string if the text is on the board itself. */
export function captionColorOf(scene: Scene, { id, data }: BoardNode): string {
  const color = plainColorOf(data.colorOnBackground);
  const item = color && scene.byId.get(id);
  return item && backgroundIdOf(item, scene.items) ? color : '';
}

/** Through a transparent image, such as a piece of furniture without its background, the text is on the board itself. */
function isTransparent(node: BoardNode, pictures: Pick<BoardCanvasCore['pictures'], 'get'>): boolean {
  const { assetId } = pictureOf(node);
  if (!assetId || node.data.mimeType === 'image/jpeg') return false;
  const picture = pictures.get(assetId);
  const pen = new OffscreenCanvas(SAMPLE_SIDE, SAMPLE_SIDE).getContext('2d');
  if (!picture || !pen) return true;
  pen.drawImage(picture, 0, 0, SAMPLE_SIDE, SAMPLE_SIDE);
  const { data } = pen.getImageData(0, 0, SAMPLE_SIDE, SAMPLE_SIDE);
  return data.some((value, index) => index % 4 === 3 && value < 255);
}
