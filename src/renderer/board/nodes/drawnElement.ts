/** Null while the node is not drawn whole. */
export function drawnElement(nodeId: string): Element | null {
  return document.querySelector(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`);
}

/** A new node is built within a few frames, unless the board is seen from afar. */
const MOST_FRAMES = 30;

/** For measuring what a change has just brought about. */
export function onceDrawn(nodeId: string, measure: (element: Element) => void, frames = MOST_FRAMES): void {
  requestAnimationFrame(() => {
    const element = drawnElement(nodeId);
    if (element) measure(element);
    else if (frames > 1) onceDrawn(nodeId, measure, frames - 1);
  });
}
