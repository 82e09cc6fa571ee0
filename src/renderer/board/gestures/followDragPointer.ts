/**
 * Follows a drag that began outside the canvas, in the document in which it began. Returns the function that the end of
 * the drag has to call.
 */
export function followDragPointer(start: Event, onMove: (event: MouseEvent | TouchEvent) => void): () => void {
  const home = (start.target as Partial<Node> | null)?.ownerDocument ?? document;
  home.addEventListener('mousemove', onMove);
  home.addEventListener('touchmove', onMove);
  return () => {
    home.removeEventListener('mousemove', onMove);
    home.removeEventListener('touchmove', onMove);
  };
}
