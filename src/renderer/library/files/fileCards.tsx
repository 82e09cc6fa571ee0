/**
 * Shows files of the library as cards on a board. A card only stores a reference to its file; the content stays in the
 * library.
 */

import { splitAssetIds } from '../../../shared/board/assets/splitAssetIds.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { buildNodeId } from '../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import { libraryFileFormat } from '../../../shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { type Brush, drawText } from '../../board/canvas/far/brush.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { sizeText } from '../../board/files/documentNode.ts';
import { cardView } from '../../board/nodes/card/CardNode.tsx';
import type { NodeView, NodeViewProps } from '../../board/nodes/nodeView.ts';
import { type CardDocument, createCards } from '../../documents/items/cards/documentCards.ts';
import { KIND_ICONS } from './FileRows.tsx';
import styles from './fileCards.module.css';
import { kindOfFile } from './fileList.ts';
import { openLibraryFile } from './openLibraryFile.ts';
import type { DownloadableFile } from './transfers.ts';

interface CardFile extends CardDocument {
  sizeBytes: number;
}

export const fileCards = createCards('fileLinkNode', ({ id, title, sizeBytes }: CardFile, { position, boardId }) => ({
  id: buildNodeId({}, 'file'),
  type: 'fileLinkNode',
  position,
  style: { ...BOARD_NODE_KINDS.fileLinkNode.size },
  data: {
    v: 1,
    libraryItemId: id,
    libraryBoardId: boardId,
    label: title,
    fileName: title,
    ...formatOf(title),
    sizeBytes: Number.isSafeInteger(sizeBytes) && sizeBytes > 0 ? sizeBytes : 0,
    droppedAt: Date.now(),
  },
}));

/** Updates the names of the cards after their files were renamed. */
export function renameFileCards(canvas: BoardCanvasCore, files: readonly LibraryFile[]): void {
  const names = new Map(files.map(({ id, name }) => [id, splitAssetIds(name)]));
  const patches = canvas.content().nodes.flatMap(({ id, type, data }) => {
    const name = type === 'fileLinkNode' && names.get(textOf(data.libraryItemId));
    if (!name || name === data.fileName) return [];
    return {
      id,
      set: { data: { fileName: name, ...formatOf(name), ...(data.label === data.fileName && { label: name }) } },
    };
  });
  if (patches.length) canvas.edit([{ type: 'nodes.patch', patches }], 'with-addition');
}

function formatOf(name: string): { fileGroup: string; fileExtension: string } {
  try {
    const { group, extension } = libraryFileFormat(name);
    return { fileGroup: group, fileExtension: extension };
  } catch {
    return { fileGroup: '', fileExtension: '' }; // A newer version of the program may have created the file with a format that this version doesn't know.
  }
}

/** Returns null for a card without a file. */
export function libraryFileOf({ data }: BoardNode): (DownloadableFile & { sizeBytes: number }) | null {
  const [id, boardId, name] = [data.libraryItemId, data.libraryBoardId, data.fileName].map(textOf);
  if (!id || !boardId || !name) return null;
  return { id, boardId, name, sizeBytes: typeof data.sizeBytes === 'number' ? data.sizeBytes : 0 };
}

function FileCard(props: NodeViewProps) {
  const file = libraryFileOf(props.node);
  if (!file) return <cardView.View {...props} />;
  const Icon = KIND_ICONS[kindOfFile(file.name)];
  const extension = textOf(props.node.data.fileExtension).slice(1).toUpperCase();
  return (
    <div className={styles.card}>
      <Icon size={28} strokeWidth={1.2} aria-hidden />
      <span className={styles.facts}>
        <span title={file.name}>{file.name}</span>
        <span className={styles.details}>
          {[extension, file.sizeBytes > 0 && sizeText(file.sizeBytes)].filter(Boolean).join(' · ')}
        </span>
      </span>
    </div>
  );
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors } = brush;
  const { x, y, width, height, node } = item;
  surface.fillStyle = colors.surface;
  surface.fillRect(x, y, width, height);
  const words = { x: x + 60, y: y + height / 2 - 9, width: Math.max(1, width - 72), height: 18 };
  drawText(brush, { text: textOf(node.data.fileName), fontSize: 13, color: colors.ink }, words);
}

export const fileCardView: NodeView = {
  View: FileCard,
  paint,
  open(_canvas, { node }) {
    const file = libraryFileOf(node);
    if (file) openLibraryFile(file);
  },
};
