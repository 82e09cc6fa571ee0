/** Files that are chosen or dropped: each goes to the board as what it is. */
import { documentKindOf } from '../../../shared/board/assets/boardDocuments.ts';
import type { Point } from '../../../shared/board/model.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import { chooseFiles } from '../../bridge/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { tellBoard } from '../canvas/notices.ts';
import { addPictures, PICTURE_FILES } from './pictures.ts';

const CHOSEN_FILES = `${PICTURE_FILES},.pdf,.ppt,.pptx,.dwg`;

export async function addFiles(canvas: BoardCanvasCore, files: readonly File[], at: Point): Promise<void> {
  const { documents } = canvas.assets;
  const isDocument = ({ name }: File) => documents !== undefined && documentKindOf(name) !== null;
  const [sent, pictures] = [files.filter(isDocument), files.filter((file) => !isDocument(file))];
  if (sent.length && documents?.bring(sent, at)) tellBoard('canvas:boardDocument.dropInstead', { type: 'warning' });
  const below = sent.length ? at.y + BOARD_NODE_KINDS.documentFileNode.size.height / 2 : undefined;
  if (pictures.length) await addPictures(canvas, pictures, at, below);
}

export async function bringChosenFiles(canvas: BoardCanvasCore): Promise<void> {
  const chosen = await chooseFiles(CHOSEN_FILES);
  const { x, y, width, height } = canvas.viewport.visible();
  if (chosen.length) await addFiles(canvas, chosen, { x: x + width / 2, y: y + height / 2 });
}
