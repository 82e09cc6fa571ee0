/** Returns the name of a node for lists, cards and file names. */

import type { BoardNode } from '../../../shared/board/model.ts';
import { isMotionOrModelNode } from '../../../shared/board/nodes/mediaKinds.ts';
import { isBoardNodeType } from '../../../shared/board/nodes/nodeKinds.ts';
import { ownTitle } from '../../../shared/records/untitled.ts';
import { textOf } from '../../locales/index.ts';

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

export function nodeDisplayTitle(node: BoardNode): string {
  const [fileName, label, modelLabel] = [node.data.fileName, node.data.label, node.data.modelLabel].map(wordsOf);
  if (fileName) return fileName;
  if (label && !GENERIC_LABELS.has(label.toLowerCase())) return label;
  return modelLabel || textOf('common:nodeKinds.untitled', { kind: kindNameOf(node) });
}

/** The same in the user's language, also for a document that has no title yet. */
export function shownNodeTitle(node: BoardNode): string {
  return ownTitle(nodeDisplayTitle(node)) || textOf('canvas:planning.untitled');
}

function kindNameOf(node: BoardNode): string {
  if (node.type === 'mediaNode' && isMotionOrModelNode(node)) return textOf('common:nodeKinds.media');
  return textOf(isBoardNodeType(node.type) ? `common:nodeKinds.${node.type}` : 'common:nodeKinds.item');
}

function wordsOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
