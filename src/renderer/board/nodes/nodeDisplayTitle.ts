/** Returns the name of a node for lists, cards and file names. */

import type { BoardNode } from '../../../shared/board/model.ts';
import { isMotionOrModelNode } from '../../../shared/board/nodes/mediaKinds.ts';
import type { BoardNodeType } from '../../../shared/board/nodes/nodeKinds.ts';

/** Default labels that tools give to every node. They are ignored because they identify nothing. */
const GENERIC_LABELS: ReadonlySet<string> = new Set([
  'image',
  'reference',
  'result',
  'upload',
  'source',
  '이미지',
  '결과',
]);

const KIND_NAMES: Partial<Record<BoardNodeType, string>> = {
  mediaNode: 'Image',
  referenceNode: 'Image',
  sourceNode: 'Image',
  renderNode: 'Render',
  imageDocNode: 'Image document',
  textNode: 'Text',
  stickerNode: 'Sticker',
  shapeNode: 'Shape',
  drawNode: 'Drawing',
  tableNode: 'Table',
  frameNode: 'Frame',
  linkNode: 'Link',
  documentFileNode: 'Document',
  fileLinkNode: 'File',
  officeFileNode: 'Office file',
  slideDocumentNode: 'Slides',
  noteNode: 'Page',
  sheetNode: 'Sheet',
};

export function nodeDisplayTitle(node: BoardNode): string {
  const [fileName, label, modelLabel] = [node.data.fileName, node.data.label, node.data.modelLabel].map(wordsOf);
  if (fileName) return fileName;
  if (label && !GENERIC_LABELS.has(label.toLowerCase())) return label;
  return modelLabel || `Untitled ${kindNameOf(node) ?? 'Item'}`;
}

function kindNameOf(node: BoardNode): string | undefined {
  const isVideo = node.type === 'mediaNode' && isMotionOrModelNode(node);
  return isVideo ? 'Media' : KIND_NAMES[node.type as BoardNodeType];
}

function wordsOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
