/** Commands for rich text editing. Each change sends an "input" event, so that the text is saved in one place. */
import { toggleList } from './replaceHtmlKeepingCaret.ts';

/** Typing one of these at the start of a line and then a space runs the editing command. */
const TYPED_SHORTCUTS = Object.entries({
  '-': 'insertUnorderedList',
  '*': 'insertUnorderedList',
  '1)': 'insertOrderedList',
});

const WORDS = new Intl.Segmenter(undefined, { granularity: 'word' });

/**
 * Selects the clicked word in the open editor, or sets the caret beside the words. An editor opens with its whole text
 * selected, and the first letter that is typed to correct a word would replace everything.
 */
export function selectWordAt(x: number, y: number): void {
  const editor = document.activeElement;
  if (!(editor instanceof HTMLElement && editor.isContentEditable && editor.textContent)) return;
  const { offsetNode: node, offset = 0 } = document.caretPositionFromPoint(x, y) ?? {};
  if (!(node instanceof Text && editor.contains(node))) {
    getSelection()?.selectAllChildren(editor);
    getSelection()?.collapseToEnd();
    return;
  }
  const word = WORDS.segment(node.data).containing(offset);
  const [start, end] = word?.isWordLike ? [word.index, word.index + word.segment.length] : [offset, offset];
  getSelection()?.setBaseAndExtent(node, start, node, end);
}

/** Uses `execCommand`, because changes made directly to the DOM would break the browser's undo history. */
export function insertHtmlAtCaret(element: HTMLElement | null, html: string): void {
  if (!element || !html) return;
  if (rangeIn(element)) document.execCommand('insertHTML', false, html);
  else element.insertAdjacentHTML('beforeend', html);
  notifyChange(element);
}

/** Converts the line to a list if it starts with a marker. Returns true if the marker was found and removed. */
export function applyTypedShortcut(element: HTMLElement): boolean {
  const selection = getSelection();
  const before = rangeIn(element)?.cloneRange();
  if (!selection || !before?.collapsed || caretBlock(element, 'li')) return false;
  before.setStart(element, 0);
  const words = before.toString();
  const [marker, command] = TYPED_SHORTCUTS.find(([typed]) => words.endsWith(typed)) ?? [];
  if (!command) return false;
  // Let the browser find the start of the line, which depends on line breaks, blocks and inline formatting.
  selection.modify('extend', 'backward', 'paragraphboundary');
  if (selection.toString() !== marker) {
    selection.collapseToEnd();
    return false;
  }
  document.execCommand('delete');
  return run(element, command);
}

/** Returns true if the key was handled and the browser must not process it. */
export function handleRichTextKey(element: HTMLElement, event: KeyboardEvent): boolean {
  if (event.defaultPrevented || event.isComposing) return false;
  const handled = keyHandler(element, event);
  if (handled) event.preventDefault();
  return handled;
}

function keyHandler(element: HTMLElement, { key, shiftKey }: KeyboardEvent): boolean {
  if (key === ' ') return applyTypedShortcut(element);
  if (key === 'Tab') return caretBlock(element, 'li') !== null && run(element, shiftKey ? 'outdent' : 'indent');
  if (key !== 'Enter') return false;
  if (shiftKey) return run(element, 'insertLineBreak');
  return caretBlock(element, 'li') !== null && run(element, 'insertParagraph');
}

export function run(element: HTMLElement, command: string): boolean {
  if (command.endsWith('List')) toggleList(element, command);
  else document.execCommand(command);
  notifyChange(element);
  return true;
}

function notifyChange(element: HTMLElement): void {
  element.dispatchEvent(new Event('input', { bubbles: true }));
}

function caretBlock(element: HTMLElement, selector: string): Element | null {
  const place = getSelection()?.anchorNode;
  const block = (place instanceof Element ? place : place?.parentElement)?.closest(selector) ?? null;
  return block && element.contains(block) ? block : null;
}

function rangeIn(element: HTMLElement): Range | null {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  return range && element.contains(range.commonAncestorContainer) ? range : null;
}
