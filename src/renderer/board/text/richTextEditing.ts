/** Commands for rich text editing. Each change sends an "input" event, so that the text is saved in one place. */
import { flushSync } from 'react-dom';
import { undoOrRedo } from '../keyboard/shortcuts.ts';
import type { OpenBoard } from '../store/openBoard.ts';
import { toggleList } from './replaceHtmlKeepingCaret.ts';

/** Typing one of these at the start of a line and then a space runs the editing command. */
const TYPED_SHORTCUTS = Object.entries({
  '-': 'insertUnorderedList',
  '*': 'insertUnorderedList',
  '1.': 'insertOrderedList',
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
  run(element, command);
  typedItem = marker === '1.' ? caretBlock(element, 'li') : null;
  return true;
}

/** The latest list item that was created by typing "1." and a space. */
let typedItem: Element | null = null;

/** The item "5." of a new list is the date "1. 5.", whose month has created the list. Converts it back to text. */
function restoreTypedDate(element: HTMLElement, key: string): void {
  const item = caretBlock(element, 'li');
  const selection = getSelection();
  const endsDate = key === 'Enter' || /^[^\d.]$/.test(key);
  if (!endsDate || !item || item !== typedItem || !selection?.isCollapsed) return;
  if (!/^\d+\.$/.test(item.textContent)) return;
  toggleList(element, 'insertOrderedList');
  selection.modify('extend', 'backward', 'paragraphboundary');
  document.execCommand('insertText', false, `1. ${selection.toString()}`);
}

/** Returns true if the key was handled and the browser must not process it. */
export function handleRichTextKey(text: OpenText, event: KeyboardEvent): boolean {
  if (event.defaultPrevented || event.isComposing) return false;
  const handled = keyHandler(text, event);
  if (handled) event.preventDefault();
  return handled;
}

export interface OpenText {
  element: HTMLElement;
  board: OpenBoard;
  /** Returns whether the undo steps with this merge key have only changed this text. */
  isItsStep: (mergeKey: string) => boolean;
  /** The content after the letter that has opened the text. */
  firstLetter?: string | undefined;
}

/** Undoes or redoes the last input in the open text. Returns false for other keys. */
export function undoInText(text: OpenText, event: KeyboardEvent): boolean {
  const { element, firstLetter } = text;
  const command = undoOrRedo(event);
  if (!command) return false;
  const before = contentOf(element);
  // Rendering at once, because a table cell compares its text with the one that was rendered last.
  flushSync(() => undoInBrowser(element, command));
  // The first letter also changes the toolbar. The browser starts a new step when elements are removed from the page.
  if (contentOf(element) !== before && contentOf(element) === firstLetter) undoInBrowser(element, command);
  if (element.isConnected && contentOf(element) === before) undoOnBoard(text, command);
  return true;
}

/**
 * The browser has one undo history for all fields of the page. This skips what was typed into others, for example the font
 * size in the toolbar or an AI prompt: they keep their text and have their own history.
 */
function undoInBrowser(element: HTMLElement, command: 'undo' | 'redo'): void {
  const caret = rangeIn(element)?.cloneRange();
  const others = [...document.querySelectorAll<HTMLInputElement>('input, textarea')].flatMap((field) =>
    field === element ? [] : { field, text: field.value },
  );
  const ending = new AbortController();
  let changed: EventTarget | null = null;
  const hide = (event: Event) => event.stopImmediatePropagation();
  const listen = (type: string, handle: (event: Event) => void) =>
    addEventListener(type, handle, { capture: true, signal: ending.signal });
  listen('input', (event) => {
    changed = event.target;
    if (changed !== element) hide(event);
  });
  // Some fields close when they lose the focus, even for a moment.
  for (const type of ['focus', 'blur', 'focusin', 'focusout']) listen(type, hide);
  do {
    changed = null;
    document.execCommand(command);
  } while (changed && changed !== element);
  for (const { field, text } of others) if (field.value !== text) field.value = text;
  if (document.activeElement !== element) {
    element.focus({ preventScroll: true });
    if (caret)
      getSelection()?.setBaseAndExtent(caret.startContainer, caret.startOffset, caret.endContainer, caret.endOffset);
  }
  ending.abort();
}

/** The merge keys of the steps that were undone on the board. The board forgets them. */
const undoneSteps = new Map<symbol, string>();

/** The browser forgets its steps when the text is replaced, for example by the changes of others. The board has them. */
function undoOnBoard({ board, isItsStep }: OpenText, command: 'undo' | 'redo'): void {
  const { undoEntries, redoEntries } = board.history();
  const latest = (command === 'undo' ? undoEntries : redoEntries).at(-1);
  if (!latest) return;
  const key = undoneSteps.get(latest.id) ?? latest.mergeKey ?? '';
  // What the browser has undone is normally merged with its step. Otherwise, undoing it would bring the words back.
  const isSplit = undoEntries.filter(({ mergeKey }) => mergeKey === key).length > 1;
  if (!isItsStep(key) || isSplit) return;
  undoneSteps.set(latest.id, key);
  board[command]();
}

export function contentOf(element: HTMLElement): string {
  return element instanceof HTMLTextAreaElement ? element.value : element.innerHTML;
}

function keyHandler(text: OpenText, event: KeyboardEvent): boolean {
  const { element } = text;
  const { key, shiftKey } = event;
  if (undoInText(text, event)) return true;
  if (!event.ctrlKey && !event.metaKey) restoreTypedDate(element, key);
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
