/** Writing in a text of the board. Every change ends with the element's own "input", so that one place saves it. */

/** Markers that turn the line they begin into something, with the editing command that does it. */
const TYPED_SHORTCUTS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    '-': 'insertUnorderedList',
    '*': 'insertUnorderedList',
    '1.': 'insertOrderedList',
    '1)': 'insertOrderedList',
  }),
);

export function insertHtmlAtCaret(element: HTMLElement | null, html: string): void {
  if (!element || !html) return;
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  const fragment = document.createRange().createContextualFragment(html);
  const last = fragment.lastChild;
  if (!range || !element.contains(range.commonAncestorContainer)) {
    element.append(fragment);
  } else {
    range.deleteContents();
    range.insertNode(fragment);
    if (last) selection?.collapse(last.parentNode, [...(last.parentNode?.childNodes ?? [])].indexOf(last) + 1);
  }
  notifyChange(element);
}

/** True when the words before the caret were a marker, which is then gone. */
export function applyTypedShortcut(element: HTMLElement): boolean {
  const selection = getSelection();
  if (!selection?.isCollapsed || !selection.anchorNode || !element.contains(selection.anchorNode)) return false;
  const text = textBeforeCaret(element, selection.anchorNode, selection.anchorOffset);
  const command = text && TYPED_SHORTCUTS.get(text.data.slice(0, text.end));
  if (!text || !command) return false;
  text.node.deleteData(0, text.end);
  document.execCommand(command);
  notifyChange(element);
  return true;
}

/** True when the key is dealt with and must not reach the element. */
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
  if (shiftKey) {
    breakLine(element);
    return true;
  }
  return caretBlock(element, 'li') !== null && run(element, 'insertParagraph');
}

function breakLine(element: HTMLElement): void {
  insertHtmlAtCaret(element, '<br>');
  const selection = getSelection();
  if (!selection?.rangeCount || !element.contains(selection.anchorNode)) return;
  const caret = selection.getRangeAt(0);
  const rest = caret.cloneRange();
  rest.setEndAfter((caretBlock(element, 'li, p, div') ?? element).lastChild ?? element);
  const behind = rest.cloneContents();
  if (behind.textContent || behind.querySelector('br')) return;
  // The last break of a block begins no line that could be written in; the one before it does.
  caret.insertNode(document.createElement('br'));
  caret.collapse(true);
  notifyChange(element);
}

export function run(element: HTMLElement, command: string): boolean {
  document.execCommand(command);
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

/** The caret stands in a text, or between elements behind one. */
function textBeforeCaret(element: HTMLElement, place: Node, offset: number) {
  if (place instanceof Text) return { node: place, data: place.data, end: offset };
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const behind = place.childNodes[offset] ?? null;
  let last: Text | null = null;
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    const isBefore = place.contains(text) && (!behind || text.compareDocumentPosition(behind) & 4);
    if (isBefore) last = text;
  }
  return last && { node: last, data: last.data, end: last.length };
}
