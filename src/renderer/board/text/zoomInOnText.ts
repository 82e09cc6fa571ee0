import { isPhoneLayout } from '../../ui/useIsPhone.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { SMALLEST_READABLE } from './textStyle.ts';

const COMFORTABLE_FONT_SIZE = 16;

/** A phone shows a whole board so small that the user could not read what they type. */
export function zoomInOnText({ viewport }: BoardCanvasCore, editor: HTMLElement): void {
  const { zoom } = viewport.get();
  const fontSize = Number.parseFloat(getComputedStyle(editor).fontSize);
  if (!isPhoneLayout() || !(fontSize * zoom < SMALLEST_READABLE)) return;
  const { x, y, width, height } = editor.getBoundingClientRect();
  // Show only the beginning of a large text. The whole text would be too small again.
  const room = fontSize * 20;
  const beginning = { width: Math.min(width / zoom, room), height: Math.min(height / zoom, room) };
  viewport.fit({ ...viewport.toBoard({ x, y }), ...beginning }, { maxZoom: COMFORTABLE_FONT_SIZE / fontSize });
}
