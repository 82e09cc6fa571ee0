import { isPhoneLayout } from '../../ui/useIsPhone.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';

/** The smallest readable font size on the screen. */
const SMALLEST_READABLE = 11;
const COMFORTABLE_FONT_SIZE = 16;

/**
 * Call it when a text is opened. A phone shows a whole board so small that the user could not read what they type. Until
 * the returned function is called, the text also stays visible when the on-screen keyboard makes the window lower.
 */
export function zoomInOnText({ viewport }: BoardCanvasCore, editor: HTMLElement): () => void {
  // A tap opens the text and then sets the caret at its position in the window, so the text must not move before that.
  queueMicrotask(() => {
    const { zoom } = viewport.get();
    const fontSize = Number.parseFloat(getComputedStyle(editor).fontSize);
    if (!isPhoneLayout() || !(fontSize * zoom < SMALLEST_READABLE)) return;
    // The text can be much larger than the window, or centered in a wide shape.
    const { x, y, width, height } = selectedArea() ?? editor.getBoundingClientRect();
    // Show only the beginning of a large area. The whole area would be too small again.
    const room = fontSize * 20;
    const beginning = { width: Math.min(width / zoom, room), height: Math.min(height / zoom, room) };
    viewport.fit({ ...viewport.toBoard({ x, y }), ...beginning }, { maxZoom: COMFORTABLE_FONT_SIZE / fontSize });
  });
  let { height: windowHeight } = viewport.size();
  return viewport.subscribe(() => {
    if (viewport.size().height === windowHeight) return;
    windowHeight = viewport.size().height;
    const { x, y, width, height } = selectedArea() ?? editor.getBoundingClientRect();
    const { zoom } = viewport.get();
    viewport.reveal({ ...viewport.toBoard({ x, y }), width: width / zoom, height: height / zoom });
  });
}

/** Returns the place of the selected words or of the caret, or null in an empty text and in a table cell. */
export function selectedArea(): DOMRect | null {
  const selection = getSelection();
  const area = selection?.rangeCount ? selection.getRangeAt(0).getBoundingClientRect() : null;
  return area?.height ? area : null;
}
