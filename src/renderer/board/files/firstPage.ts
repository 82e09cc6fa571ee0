/** Document cards show an image of their first page, so that other users see it without rendering the document. */
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../assets/boardAssets.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { OpenBoard } from '../store/openBoard.ts';
import { documentOf, fittedCard } from './documentNode.ts';
import type { FirstPage } from './documentPages.ts';

interface FirstPageTarget {
  id: string;
  board: OpenBoard;
  saveImage: BoardAssets['saveImage'];
}

export async function addFirstPage(
  { id, board, saveImage }: FirstPageTarget,
  { picture, pageCount, ratio }: FirstPage,
): Promise<void> {
  const node = findNode(board, id);
  if (!node) return;
  const saved = await saveImage(picture, { id, ...node.position, ...BOARD_NODE_KINDS.documentFileNode.size });
  const set = { data: { previewAssetId: saved.assetId, pageCount }, style: fittedCard(node, ratio) };
  board.edit([{ type: 'nodes.patch', patches: [{ id, set }] }], 'with-addition');
}

/** The image is missing if the card was copied, or the program was closed, right after the document had been added. */
export async function addMissingFirstPage(
  canvas: BoardCanvasCore,
  id: string,
  read: () => Promise<FirstPage>,
): Promise<void> {
  const { board, assets } = canvas;
  const node = findNode(board, id);
  if (!node || !canvas.isEditable() || documentOf(node)?.previewAssetId !== null) return;
  try {
    await addFirstPage({ id, board, saveImage: assets.saveImage }, await read());
  } catch (error) {
    // For example, the viewer was closed. It tries again when it is opened the next time.
    console.warn('[board] the first page of a document could not be added:', messageOf(error));
  }
}

const findNode = (board: OpenBoard, id: string) => board.store.getState().content.nodes.find((node) => node.id === id);
