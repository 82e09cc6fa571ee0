import { flushSync } from 'react-dom';
import { SELECT_TOOL } from '../canvas/canvas.ts';
import { editableTextAt } from '../canvas/mouseInput.ts';
import { type BeginGesture, CLICK_DISTANCE } from './gesture.ts';

/** With the text tool, a click on the words of a text edits them. Otherwise, a new text would cover them. */
export const editTextOr =
  (placeText: BeginGesture): BeginGesture =>
  (start) => {
    const { canvas, point, event } = start;
    const { clientX: x, clientY: y } = event;
    const placing = placeText(start);
    const text = placing && editableTextAt(canvas, { x, y });
    if (!text) return placing;
    let isDrag = false;
    return {
      move(next, keys) {
        isDrag ||= Math.hypot(next.x - point.x, next.y - point.y) * canvas.viewport.get().zoom > CLICK_DISTANCE;
        placing.move(next, keys);
      },
      end(keys) {
        if (isDrag) return placing.end(keys);
        placing.cancel();
        canvas.setTool(SELECT_TOOL);
        canvas.select({ nodes: [text.id] });
        // The editor opens with its whole text selected. Set the caret at once, or the next letter could replace the text.
        flushSync(() => canvas.editText(text.id));
        const caret = document.caretPositionFromPoint(x, y);
        if (caret && canvas.state.getState().editing === text.id) {
          getSelection()?.collapse(caret.offsetNode, caret.offset);
        }
      },
      cancel: placing.cancel,
    };
  };
