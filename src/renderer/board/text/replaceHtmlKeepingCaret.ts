/** Changes the text in an open editor without moving the caret to another place in the words. */
import { changesOf } from '../../../shared/board/text/mergeTexts.ts';
import { selectedWhileAway } from '../../ui/workArea.ts';

const BLOCKS: ReadonlySet<string> = new Set(['DIV', 'P', 'UL', 'OL', 'LI']);

/** Shows changes of other users. */
export function replaceHtmlKeepingCaret(element: HTMLElement, html: string): void {
  const replace = () => {
    element.innerHTML = html;
  };
  changeKeepingCaret(element, replace, { isOwn: false });
}

/** Turns the selected lines into a list or back. The browser would move the caret to the start of the line. */
export function toggleList(element: HTMLElement, command: string): void {
  const toggle = () => document.execCommand(command);
  // An empty line has no words that could keep the caret.
  if (getSelection()?.focusNode instanceof Text) changeKeepingCaret(element, toggle, { isOwn: true });
  else toggle();
}

function changeKeepingCaret(element: HTMLElement, change: () => void, { isOwn }: { isOwn: boolean }): void {
  const selection = getSelection();
  const away = selectedWhileAway(element);
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = away ? endsOf(away) : (selection ?? {});
  const isInside = element.contains(anchorNode ?? null) && element.contains(focusNode ?? null);
  const before = lettersIn(element);
  const places =
    anchorNode && focusNode && isInside
      ? [placeOf(element, anchorNode, anchorOffset), placeOf(element, focusNode, focusOffset)]
      : [];
  change();
  const after = lettersIn(element);
  const [anchor, focus] = selectionAfterChanges(places, { before, after, isOwn }).map((place) =>
    pointAt(element, place),
  );
  if (!anchor || !focus) return;
  if (away) {
    away.setStart(...anchor);
    away.setEnd(...focus);
  } else selection?.setBaseAndExtent(...anchor, ...focus);
}

const endsOf = ({ startContainer, startOffset, endContainer, endOffset }: Range) => ({
  anchorNode: startContainer,
  anchorOffset: startOffset,
  focusNode: endContainer,
  focusOffset: endOffset,
});

interface ChangedText {
  before: string;
  after: string;
  /** The change is the user's own, for example because of redo. */
  isOwn?: boolean;
}

/**
 * Returns the new ends of the selection. What others add to a selected word belongs to it, and if everything was selected,
 * it still is. Otherwise, the next letter would replace only a part of a changed price.
 */
export function selectionAfterChanges(places: readonly number[], change: ChangedText): number[] {
  const [start, end] = [Math.min(...places), Math.max(...places)];
  const continuation = start === 0 && end === change.before.length ? /^/ : /^\S/;
  return places.map((place) => caretAfterChanges(place, change, start < place ? continuation : undefined));
}

/**
 * Returns the new caret position. Text that others insert exactly at the caret goes after it. The user's own text that redo
 * restores goes before it, so that the next letter continues this text.
 */
function caretAfterChanges(
  place: number,
  { before, after, isOwn = false }: ChangedText,
  continuation?: RegExp,
): number {
  let moved = place;
  for (const { start, end, text } of changesOf(before, after)) {
    // "oak" and a space were added either before or after the space at the caret. Words of the other person would be torn
    // apart if the next letter were added right before them.
    const isBefore = isOwn || continuation?.test(text) || (/^\S.*\s$/s.test(text) && text.at(-1) === before[place - 1]);
    if (start < place || (isBefore && start === place)) moved += text.length - (Math.min(end, place) - start);
  }
  return moved;
}

function placeOf(element: Element, node: Node, offset: number): number {
  const range = document.createRange();
  range.setStart(element, 0);
  range.setEnd(node, offset);
  return lettersIn(range.cloneContents()).length;
}

function lettersIn(root: Node): string {
  return [...root.childNodes]
    .map((node) => (startsLine(node) ? '\n' : '') + (node instanceof Text ? node.data : lettersIn(node)))
    .join('');
}

/**
 * Line breaks count as one character, so that a caret in an empty line can be restored. Text after a block, such as a list,
 * also starts a line. Otherwise, a caret before this text would move to the end of the list.
 */
function startsLine({ nodeName, previousSibling }: Node): boolean {
  return nodeName === 'BR' || BLOCKS.has(nodeName) || BLOCKS.has(previousSibling?.nodeName ?? '');
}

function pointAt(element: Element, place: number): [Node, number] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  let left = place;
  let last: [Node, number] = [element, 0];
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (startsLine(node)) {
      const parent = node.parentNode ?? element;
      const index = [...parent.childNodes].indexOf(node as ChildNode);
      if (left === 0) return [parent, index];
      left -= 1;
      last = node.nodeName === 'BR' ? [parent, index + 1] : [node, 0];
    }
    if (node instanceof Text) {
      if (left <= node.length) return [node, left];
      left -= node.length;
      last = [node, node.length];
    }
  }
  return last;
}
