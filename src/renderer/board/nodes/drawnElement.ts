/** Returns the DOM element of a node, or null if the node is not mounted. */
export function drawnElement(nodeId: string): Element | null {
  return document.querySelector(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`);
}

/** New nodes are mounted within a few frames, or not at all while the board is zoomed far out. */
const MAX_FRAMES = 30;

/** Calls `measure` when the latest change of the node is rendered. Does nothing if the node is not mounted in time. */
export function onceDrawn(nodeId: string, measure: (element: Element) => void, frames = MAX_FRAMES): void {
  requestAnimationFrame(() => {
    const element = drawnElement(nodeId);
    if (element) measure(element);
    else if (frames > 1) onceDrawn(nodeId, measure, frames - 1);
  });
}
