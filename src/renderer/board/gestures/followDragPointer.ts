/**
 * Follows a drag that started outside the canvas, in the document where it started. Returns a function that removes the
 * listeners.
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
