/** Images and texts that were copied on a board, for documents. The clipboard only has their names and positions. */
import type { BoardNode } from '../../../shared/board/model.ts';
import { escapeHtml } from '../../../shared/board/text/html.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isLayerImageOutdated } from '../../../shared/layers/layerStack.ts';
import { clipFromHtml, clipToText, inReadingOrder, isImage, nodeToHtml } from '../../board/clipboard/boardClip.ts';
import { documentIdOf } from '../../board/clipboard/prepareNodes.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import { drawPicture } from '../../board/nodes/picture/drawPicture.ts';
import { finalNodeOf } from '../../board/nodes/picture/finalPicture.ts';
import { type NodePicture, pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { currentAccount } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { openBoards } from '../index.ts';
import { createBoardAssets, type StoredAssets } from './accountAssets.ts';

export interface CopiedFromBoard {
  /** The texts and tables that were copied together with the images. */
  text: string;
  /** True if there are also cards of documents, shapes without text, connectors or strokes. */
  hasOthers: boolean;
  hasImages: boolean;
  /** Leaves out images that are not available now, and tells the user. Rejects if none is available. */
  readImages(): Promise<File[]>;
  /** Returns everything in reading order. `store` returns the new address of an image. Leaves out images that fail. */
  readHtml(store: (image: File) => Promise<string>): Promise<{ html: string; failedCount: number }>;
}

/**
 * `html` is the content of the clipboard. Returns null if it doesn't come from a board that the account may read, or if it is a
 * single table or texts only, which most documents can paste like those of other programs.
 */
export function readCopiedFromBoard(
  html: string,
  assetsOf: (boardId: string) => Pick<StoredAssets, 'readFile'> = createBoardAssets,
): CopiedFromBoard | null {
  const clip = clipFromHtml(html);
  if (!clip || clip.userId !== currentAccount().userId) return null;
  const nodes = inReadingOrder(clip.nodes);
  const images = nodes.filter(isImage);
  const others = nodes.filter((node) => !isImage(node));
  const hasText = (node: BoardNode) => clipToText({ ...clip, nodes: [node] }) !== '';
  const cards = others.filter((node) => isDocument(node) || (node.type !== 'frameNode' && !hasText(node)));
  const texts = others.filter((node) => !cards.includes(node) && hasText(node));
  const hasOthers = cards.length + clip.edges.length + clip.strokes.length > 0;
  const isPlain = images.length === 0 && !hasOthers && (texts.length < 2 || !texts.some(isTable));
  if (isPlain) return null;
  const read = async (node: BoardNode) => readImage(assetsOf(clip.boardId), await withFinalImage(clip.boardId, node));
  return {
    text: clipToText({ ...clip, nodes: others }),
    hasOthers,
    hasImages: images.length > 0,
    async readImages() {
      const results = await Promise.allSettled(images.map(read));
      const files = results.flatMap((result) => (result.status === 'fulfilled' ? result.value : []));
      const failure = results.find((result) => result.status === 'rejected');
      if (failure && files.length === 0) throw failure.reason;
      if (failure) void reportMissing(images.length - files.length);
      return files;
    },
    async readHtml(store) {
      const parts: string[] = [];
      let failedCount = 0;
      for (const node of nodes) {
        if (!isImage(node)) {
          parts.push(nodeToHtml(node));
          continue;
        }
        try {
          const image = await read(node);
          parts.push(`<img src="${escapeHtml(await store(image))}" alt="${escapeHtml(image.name)}">`);
        } catch (error) {
          console.warn('[board] a copied image could not be pasted:', error);
          failedCount += 1;
        }
      }
      return { html: parts.join(''), failedCount };
    },
  };
}

const isTable = ({ type }: BoardNode) => type === 'tableNode';
const isDocument = (node: BoardNode) => node.type === 'documentFileNode' || documentIdOf(node) !== null;

async function reportMissing(count: number): Promise<void> {
  await i18n.loadNamespaces('pages');
  addToast({ type: 'warning', message: i18n.t('pages:editor.picturesFailed', { count }), duration: 0 });
}

/** An image that was copied right after a change of its layers still has the image from before. */
async function withFinalImage(boardId: ProjectId, node: BoardNode): Promise<BoardNode> {
  const board = openBoards.get(boardId)?.board;
  return board && isLayerImageOutdated(node) ? finalNodeOf(board, node) : node;
}

async function readImage(assets: Pick<StoredAssets, 'readFile'>, node: BoardNode): Promise<File> {
  const { assetId, turns } = pictureOf(node);
  const stored = await assets.readFile(String(assetId));
  const image = turns ? await rotated(stored, turns) : stored;
  return new File([image], nodeDisplayTitle(node), { type: image.type });
}

async function rotated(stored: Blob, turns: NodePicture['turns']): Promise<Blob> {
  const surface = drawPicture(await createImageBitmap(stored), turns);
  // As PNG, a large photo would exceed the limit for uploads.
  return surface.convertToBlob({ type: stored.type, quality: 0.92 });
}
