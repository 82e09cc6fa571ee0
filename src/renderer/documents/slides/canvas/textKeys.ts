/**
 * Changes how the keys move the caret in the texts of the canvas library. Home and End only ended a selection. The next
 * words were then written into the middle of the line. Ctrl moves by words and to the ends of the text, as everywhere.
 * Page Up and Page Down turn the page. They only moved the caret, and the next text was then written on the same page.
 */
import { IText } from 'fabric';

const { _move, onKeyDown, moveCursorLeftWithoutShift, moveCursorRightWithoutShift } = IText.prototype;

export const isPageKey = ({ key }: Pick<KeyboardEvent, 'key'>): boolean => key === 'PageUp' || key === 'PageDown';

IText.prototype.onKeyDown = function (event) {
  if (!isPageKey(event)) onKeyDown.call(this, event);
};

IText.prototype._move = function (event, edge, direction) {
  if (!event.ctrlKey) return _move.call(this, event, edge, direction);
  const before = this[edge];
  const end = direction === 'Left' ? 0 : this._text.length;
  this[edge] = event.key.startsWith('Arrow') ? this[`findWordBoundary${direction}`](before) : end;
  return this[edge] !== before;
};

IText.prototype.moveCursorLeftWithoutShift = function (event) {
  return leaveSelection(this, event) || moveCursorLeftWithoutShift.call(this, event);
};

IText.prototype.moveCursorRightWithoutShift = function (event) {
  return leaveSelection(this, event) || moveCursorRightWithoutShift.call(this, event);
};

/** Handles Home and End while text is selected. Returns false for all other keys. */
function leaveSelection(text: IText, event: KeyboardEvent): boolean {
  const isHome = event.key === 'Home';
  if (text.selectionStart === text.selectionEnd || !(isHome || event.key === 'End')) return false;
  const edge = isHome ? 'selectionStart' : 'selectionEnd';
  text._move(event, edge, isHome ? 'Left' : 'Right');
  text.selectionStart = text[edge];
  text.selectionEnd = text[edge];
  return true;
}
