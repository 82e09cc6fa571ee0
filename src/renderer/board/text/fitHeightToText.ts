/** Adapts the height of nodes to their text. Text nodes always fit exactly; notes and shapes only grow. */
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { sizeOf } from '../canvas/scene.ts';
import { findNodeElement, whenNodesRendered } from '../nodes/nodeElement.ts';
import { resizingOf, traitsOf } from '../nodes/nodeTraits.ts';
import { fitRows } from '../nodes/table/fitRows.ts';

/** Returns the height that the text needs, or null if the height stays the same or the node is not mounted. */
export function heightForText(node: BoardNode): number | null {
  const { followsContent } = resizingOf(node);
  const { growsWith, heightAroundText } = traitsOf(node);
  const box = findNodeElement(node.id);
  const words = box?.querySelector<HTMLElement>('[data-node-content]');
  if (!words || !(followsContent || growsWith === 'text')) return null;
  const needed = heightAroundText?.(node, words.offsetHeight) ?? words.offsetHeight + edgesAround(words, box);
  const { height } = sizeOf(node);
  const wanted = Math.max(nodeKindOf(node.type)?.minSize.height ?? 0, Math.ceil(needed));
  return wanted === height || (!followsContent && wanted < height) ? null : wanted;
}

function edgesAround(words: Element, box: Element | null): number {
  let edges = 0;
  for (let around = words.parentElement; around && around !== box; around = around.parentElement) {
    const { paddingTop, paddingBottom, borderTopWidth, borderBottomWidth } = getComputedStyle(around);
    for (const edge of [paddingTop, paddingBottom, borderTopWidth, borderBottomWidth]) edges += Number.parseFloat(edge);
  }
  return edges;
}

/** Grows nodes that were resized below the height of their text. */
export function growToContent(canvas: BoardCanvasCore, nodeIds: readonly string[], merge: string): void {
  const { byId } = canvas.state.getState().scene;
  const growing = Map.groupBy(nodeIds, (id) => {
    const node = byId.get(id)?.node;
    return node && traitsOf(node).growsWith;
  });
  for (const id of growing.get('rows') ?? []) fitRows(canvas, id, merge);
  fitHeightsToText(canvas, growing.get('text') ?? [], merge);
}

/** Smaller differences are ignored, because they are not worth an edit. */
const TOLERANCE = 4;

/**
 * Fits selected texts again after somebody else has changed them. If two people style or write the same text at the same
 * time, the stored height is that of only one change, and the text would overflow its box.
 */
export function refitTextsOfOthers(canvas: BoardCanvasCore): () => void {
  return canvas.state.subscribe(({ scene, selection }, before) => {
    if (scene === before.scene || canvas.board.isOwnChange()) return;
    const changed = [...selection.nodes].filter((id) => {
      const [data, earlier] = [scene, before.scene].map(({ byId }) => byId.get(id)?.node.data);
      if (!data || !earlier) return false;
      // Compare the values, because every change of the node creates new objects. Otherwise, two computers that render the
      // text differently would answer each other's new height forever.
      return data.textHtml !== earlier.textHtml || !isSameValue(data.textStyle, earlier.textStyle);
    });
    fitHeightsToText(canvas, changed, null);
  });
}

/**
 * Adapts the heights when the latest change is rendered, within the undo step `merge`. With null, the change has no undo
 * step.
 */
export function fitHeightsToText(canvas: BoardCanvasCore, nodeIds: readonly string[], merge: string | null): void {
  whenNodesRendered(nodeIds, (renderedIds) => {
    if (!canvas.isEditable()) return;
    const { byId } = canvas.state.getState().scene;
    const patches = renderedIds.flatMap((id) => {
      const node = byId.get(id)?.node;
      const height = node && heightForText(node);
      if (!height || Math.abs(height - sizeOf(node).height) < TOLERANCE) return [];
      return [{ id, set: { style: { width: sizeOf(node).width, height } } }];
    });
    if (patches.length) canvas.edit([{ type: 'nodes.patch', patches }], merge === null ? 'none' : { merge });
  });
}
