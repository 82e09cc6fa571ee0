/** Returns the DOM element of a node, or null if the node is not mounted. */
export function findNodeElement(nodeId: string): Element | null {
  return document.querySelector(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`);
}

/** New nodes are mounted within a few frames, or not at all while the board is zoomed far out. */
const MAX_FRAMES = 30;

/** Calls `measure` when the latest change of the node is rendered. Does nothing if the node is not mounted in time. */
export function whenNodeRendered(nodeId: string, measure: (element: Element) => void): void {
  whenNodesRendered([nodeId], () => {
    const element = findNodeElement(nodeId);
    if (element) measure(element);
  });
}

/**
 * Does the same for many nodes, and calls `measure` with those that were rendered in the same frame. Measuring and editing
 * them one by one would make the browser calculate its layout again for each of them.
 */
export function whenNodesRendered(
  nodeIds: readonly string[],
  measure: (renderedIds: readonly string[]) => void,
  frames = MAX_FRAMES,
): void {
  if (!nodeIds.length || frames === 0) return;
  requestAnimationFrame(() => {
    // Read the page once. Searching it for each of thousands of unmounted nodes would freeze the window.
    const elements = document.querySelectorAll<HTMLElement>('.react-flow__node');
    const mounted = new Set([...elements].map(({ dataset }) => dataset.id));
    const rendered = nodeIds.filter((id) => mounted.has(id));
    if (rendered.length) measure(rendered);
    const others = nodeIds.filter((id) => !mounted.has(id));
    whenNodesRendered(others, measure, frames - 1);
  });
}
