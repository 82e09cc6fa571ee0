/** Parts that may extend beyond the bounds of the node. */
const INNER_PARTS = ['[data-node-content]', '[data-node-caption]'];

/** Returns the rendered height of a node in board units, or null if it is not mounted. */
export function measureRenderedNodeHeight(
  nodeId: string,
  { zoom, container = document }: { zoom: number; container?: ParentNode | null },
): number | null {
  const element = container?.querySelector(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`);
  if (!element) return null;
  const parts = INNER_PARTS.flatMap((selector) => element.querySelector(selector) ?? []);
  const boxes = [element, ...parts].map((part) => part.getBoundingClientRect());
  const height = Math.max(...boxes.map(({ bottom }) => bottom)) - Math.min(...boxes.map(({ top }) => top));
  const scaled = height / (zoom > 0 && Number.isFinite(zoom) ? zoom : 1);
  return scaled > 0 && Number.isFinite(scaled) ? scaled : null;
}
