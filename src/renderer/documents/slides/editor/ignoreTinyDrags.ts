import { type Canvas, IText } from 'fabric';

/** In screen pixels. A shorter drag counts as a click. */
const SMALLEST_DRAG = 4;

/**
 * The mouse often moves a little during a click. Without this, a click that selects an object would also move it, and
 * snap it to its neighbors. A link or a locked plan would ignore the click.
 */
export function ignoreTinyDrags(
  canvas: Pick<Canvas, 'upperCanvasEl' | 'getActiveObject'>,
  isActive: () => boolean,
): void {
  let pressed: MouseEvent | null = null;
  const element = canvas.upperCanvasEl;
  element.addEventListener('mousedown', (event) => {
    const object = canvas.getActiveObject();
    // Single letters can be narrower than this.
    const isInText = object instanceof IText && object.isEditing;
    pressed = isActive() && !isInText ? event : null;
  });
  element.addEventListener('mousemove', (event) => {
    if (!pressed || event.buttons === 0) return;
    const distance = Math.hypot(event.clientX - pressed.clientX, event.clientY - pressed.clientY);
    // During a drag, the canvas listens on the document.
    if (distance < SMALLEST_DRAG) event.stopPropagation();
    else pressed = null;
  });
}
