/** The copied part of a board: nodes with their content, the edges between them, and strokes. */

import { splitAssetIds } from '../../../shared/board/assets/splitAssetIds.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import { readingRows } from '../../../shared/board/geometry/readingOrder.ts';
import type { BoardEdge, BoardNode, FlowStroke, Point } from '../../../shared/board/model.ts';
import type { TableModel } from '../../../shared/board/table/tableModel.ts';
import { tableToHtml, tableToText } from '../../../shared/board/table/tableTransfer.ts';
import { escapeHtml } from '../../../shared/board/text/html.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { ownTitle } from '../../../shared/records/untitled.ts';
import { currentAccount } from '../../bridge/index.ts';
import { textOf as translated } from '../../locales/index.ts';
import type { BoardCanvasCore, Selection } from '../canvas/canvas.ts';
import { sizeOf } from '../canvas/scene.ts';
import { copyableIds, selectedItems } from '../canvas/selection.ts';
import { strokesOfSelection } from '../gestures/frameMembers.ts';
import { shiftedBy } from '../gestures/gesture.ts';
import { pictureOf } from '../nodes/picture/pictureOf.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import { strokePoints } from '../strokes/flowStrokes.ts';
import { plainTextOf, withListMarkers } from '../text/sanitizeBoardHtml.ts';
import type { AssetImportScope } from './assetImportScope.ts';
import { prepareNodeForClipboard } from './prepareNodes.ts';

export interface BoardClip {
  /**
   * The account that copied the clip. Other accounts can't paste it, because the system clipboard keeps its content
   * after a sign-out.
   */
  userId: string | null;
  boardId: ProjectId;
  /** Describes who owns the images of the nodes, so that a paste can check whether the target board may show them. */
  scope: AssetImportScope | null;
  nodes: readonly BoardNode[];
  edges: readonly BoardEdge[];
  strokes: readonly FlowStroke[];
}

export function clipSelection(
  canvas: BoardCanvasCore,
  selection: Selection = canvas.state.getState().selection,
): BoardClip | null {
  const scene = canvas.storedScene();
  const { nodes, edges, flowStrokes } = canvas.content();
  const ids = copyableIds(scene, selection);
  // Locked frames can be copied, too.
  const strokes = strokesOfSelection(scene, selection, flowStrokes, selectedItems(scene, selection));
  if (!ids.size && !strokes.length) return null;
  const copied = nodes
    .filter(({ id }) => ids.has(id))
    .map(({ parentId, ...node }): BoardNode => {
      if (parentId && ids.has(parentId)) return { ...node, parentId };
      const { x = 0, y = 0 } = scene.byId.get(node.id) ?? {};
      return { ...node, position: { x, y } };
    });
  return {
    userId: currentAccount().userId,
    boardId: canvas.board.boardId,
    scope: canvas.assetScope(),
    nodes: copied.map((node) => prepareNodeForClipboard(withCurrentTitle(canvas, node))),
    edges: edges.filter(({ source, target }) => ids.has(source) && ids.has(target)),
    strokes,
  };
}

function withCurrentTitle(canvas: BoardCanvasCore, node: BoardNode): BoardNode {
  const view = canvas.features.viewOf(node);
  const title = splitAssetIds(view.documentTitle?.(canvas, node) ?? '');
  return title ? { ...node, data: { ...node.data, title, label: title } } : node;
}

const MARK = 'data-board-clip';

/**
 * Other programs paste the readable text of this HTML. A board finds the complete clip in a data attribute.
 */
export function clipToHtml(clip: BoardClip): string {
  const bytes = new TextEncoder().encode(JSON.stringify(clip));
  const content = inReadingOrder(clip.nodes).map(nodeToHtml);
  return `<div ${MARK}="${bytes.toBase64()}"></div>${content.join('')}`;
}

/** Returns an empty text for images. */
export function nodeToHtml(node: BoardNode): string {
  const table = clippedTable(node);
  if (table) return tableToHtml(table);
  const text = wordsOf(node);
  const lines = text ? text.split('\n').map((line) => `<p>${escapeHtml(line) || '<br>'}</p>`) : [];
  return lines.join('');
}

export function clipToText({ nodes }: Pick<BoardClip, 'nodes'>): string {
  return inReadingOrder(nodes)
    .flatMap((node) => {
      const table = clippedTable(node);
      return (table ? tableToText(table) : wordsOf(node)) || [];
    })
    .join('\n');
}

/** Images have no text: the label of an AI image is the name of the feature that created it. */
function wordsOf(node: BoardNode): string {
  if (isImage(node)) return '';
  const label = plainTextOf(node.data.label);
  return (
    plainTextOf(withListMarkers(textOf(node.data.textHtml))) ||
    ownTitle(label) ||
    (label && translated('canvas:planning.untitled'))
  );
}

/** The content of a frame comes right after the frame. */
export function inReadingOrder(nodes: readonly BoardNode[]): BoardNode[] {
  const ids = new Set(nodes.map(({ id }) => id));
  const children = Map.groupBy(nodes, ({ parentId }) => (parentId && ids.has(parentId) ? parentId : ''));
  const inFrame = (id: string) => {
    const items = (children.get(id) ?? []).map((node) => {
      return { id: node.id, node, ...node.position, ...sizeOf(node) };
    });
    return readingRows(items).flat();
  };
  const ordered: BoardNode[] = [];
  const waiting = inFrame('').toReversed();
  // This is not recursive, because somebody else can nest frames thousands of levels deep.
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    ordered.push(next.node);
    for (const item of inFrame(next.id).toReversed()) waiting.push(item);
  }
  return ordered;
}

/** Also returns true for videos and 3D models, because other programs get the preview image of these. */
export function isImage(node: BoardNode): boolean {
  return pictureOf(node).assetId !== null && node.type !== 'documentFileNode';
}

function clippedTable(node: BoardNode): TableModel | null {
  return node.type === 'tableNode' ? tableOfNode(node) : null;
}

/** Returns null if the HTML does not come from a board or was changed on the way. */
export function clipFromHtml(html: string): BoardClip | null {
  const encoded = new RegExp(`${MARK}="([A-Za-z0-9+/=]+)"`).exec(html)?.[1];
  if (!encoded) return null;
  try {
    const clip = recordOf(JSON.parse(new TextDecoder().decode(Uint8Array.fromBase64(encoded))));
    const { nodes, edges, flowStrokes } = toBoardContent({ ...clip, flowStrokes: clip.strokes });
    const scope = clip.scope ? (clip.scope as AssetImportScope) : null;
    const userId = textOf(clip.userId) || null;
    return { userId, boardId: String(clip.boardId ?? ''), scope, nodes, edges, strokes: flowStrokes };
  } catch {
    return null;
  }
}

export function movedClip(clip: BoardClip, travel: Point): BoardClip {
  const move = (place: Point): Point => shiftedBy(place, travel);
  return {
    ...clip,
    nodes: clip.nodes.map((node) => (node.parentId ? node : { ...node, position: move(node.position) })),
    strokes: clip.strokes.map((stroke) => ({ ...stroke, points: strokePoints(stroke).map(move) })),
  };
}
