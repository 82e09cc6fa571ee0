/**
 * The style of the text that is typed next. Ctrl+B without selected characters only applies to it, as in other programs.
 * The canvas library has no such style. Without this, the shortcut would change the whole text.
 */
import { IText, type TextStyleDeclaration } from 'fabric';

/** It only applies where the caret was when the user chose it. */
const chosenStyles = new WeakMap<IText, { position: number; style: TextStyleDeclaration }>();

export const isCaretInText = (text: IText): boolean =>
  text.isEditing && text.selectionStart === text.selectionEnd && text.text !== '';

export function setTypingStyle(text: IText, style: TextStyleDeclaration): void {
  const position = text.selectionStart;
  chosenStyles.set(text, { position, style: { ...chosenStyleAt(text, position), ...style } });
}

/** Returns the complete style that the next letter gets. */
export function typingStyleOf(text: IText): TextStyleDeclaration {
  const position = text.selectionStart;
  return { ...text.getStyleAtPosition(Math.max(0, position - 1), true), ...chosenStyleAt(text, position) };
}

function chosenStyleAt(text: IText, position: number): TextStyleDeclaration | null {
  const chosen = chosenStyles.get(text);
  return chosen?.position === position ? chosen.style : null;
}

const { insertNewStyleBlock } = IText.prototype;

IText.prototype.insertNewStyleBlock = function (inserted, start, copiedStyle) {
  const chosen = copiedStyle ? null : chosenStyleAt(this, start);
  chosenStyles.delete(this);
  if (!chosen) return insertNewStyleBlock.call(this, inserted, start, copiedStyle);
  const style = { ...this.getStyleAtPosition(Math.max(0, start - 1), false), ...chosen };
  const styles = inserted.map(() => style);
  insertNewStyleBlock.call(this, inserted, start, styles);
  // A line break has no style, so the text after it gets the chosen one.
  if (inserted.at(-1) === '\n') chosenStyles.set(this, { position: start + inserted.length, style: chosen });
};
