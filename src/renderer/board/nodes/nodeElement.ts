/** Returns the DOM element of a node, or null if the node is not mounted. */
export function findNodeElement(nodeId: string): Element | null {
  return document.querySelector(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`);
}

/** New nodes are mounted within a few frames, or not at all while the board is zoomed far out. */
const MAX_FRAMES = 30;

/** Calls `measure` when the latest change of the node is rendered. Does nothing if the node is not mounted in time. */
export function whenNodeRendered(nodeId: string, measure: (element: Element) => void, frames = MAX_FRAMES): void {
  requestAnimationFrame(() => {
    const element = findNodeElement(nodeId);
    if (element) measure(element);
    else if (frames > 1) whenNodeRendered(nodeId, measure, frames - 1);
  });
}
