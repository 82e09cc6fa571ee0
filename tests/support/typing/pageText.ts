/** What the keys do in the text of a page, which consists of blocks such as headings, lists and check boxes. */

/** Such as "paragraph", "heading2", "checkListItem" and "checked". */
type Kind = string;

export interface PageText {
  /** The blocks are separated by "\n". Line breaks within a block are "\v". */
  text: string;
  /** The kind of each block. */
  kinds: readonly Kind[];
  /** The selected text. Without a selection, both are the caret. */
  from: number;
  to: number;
}

export const emptyPage: PageText = { text: '', kinds: ['paragraph'], from: 0, to: 0 };

export const isSelected = ({ from, to }: PageText): boolean => from !== to;
export const blockAt = ({ text }: PageText, place: number): number => text.slice(0, place).split('\n').length - 1;
export const withCaret = (page: PageText, caret: number): PageText => ({ ...page, from: caret, to: caret });
export const withKind = (page: PageText, block: number, kind: Kind): PageText => ({
  ...page,
  kinds: page.kinds.with(block, kind),
});

export interface Line {
  start: number;
  end: number;
}

export function linesOf({ text }: PageText): Line[] {
  let start = 0;
  return text.split(/[\n\v]/).map((line) => {
    const place = { start, end: start + line.length };
    start = place.end + 1;
    return place;
  });
}

/** Returns the index of the line with the caret. */
export const currentLine = (page: PageText): number => linesOf(page).findIndex(({ end }) => page.from <= end);

/** Replaces the selected text. The kinds are those of the blocks that begin in the added text. */
export function insert(page: PageText, added: string, kinds: readonly Kind[] = []): PageText {
  const [first, last] = [blockAt(page, page.from), blockAt(page, page.to)];
  const text = page.text.slice(0, page.from) + added + page.text.slice(page.to);
  return withCaret(
    { ...page, text, kinds: page.kinds.toSpliced(first + 1, last - first, ...kinds) },
    page.from + added.length,
  );
}

function remove(page: PageText, from: number, to: number): PageText {
  return insert({ ...page, from: Math.max(0, from), to: Math.min(to, page.text.length) }, '');
}

const isAtStart = ({ text, from }: PageText) => /(^|\n)$/.test(text.slice(0, from));
const isAtEnd = ({ text, to }: PageText) => /^($|\n)/.test(text.slice(to));
export const isOnEmptyLine = (page: PageText): boolean => !isSelected(page) && isAtStart(page) && isAtEnd(page);

/** Enter continues a list with an open check box, and a heading with a paragraph. */
export const kindBelow = (kind: Kind): Kind =>
  kind === 'checked' ? 'checkListItem' : kind.endsWith('Item') ? kind : 'paragraph';

/** Returns null if the run doesn't press the key in this situation. */
export const PAGE_KEYS = {
  Enter(page) {
    if (isSelected(page)) return null;
    const block = blockAt(page, page.from);
    const kind = page.kinds[block] ?? '';
    if (isOnEmptyLine(page) && kindBelow(kind) !== 'paragraph') return withKind(page, block, 'paragraph');
    // At the start of a line, the key adds an empty line above it.
    if (isAtStart(page) && !isAtEnd(page)) return withKind(insert(page, '\n', [kind]), block, kindBelow(kind));
    return insert(page, '\n', [kindBelow(kind)]);
  },
  'Shift+Enter': (page) => (isSelected(page) || isOnEmptyLine(page) ? null : insert(page, '\v')),
  Backspace(page) {
    if (isSelected(page)) return insert(page, '');
    const block = blockAt(page, page.from);
    if (isAtStart(page) && page.kinds[block] !== 'paragraph') return withKind(page, block, 'paragraph');
    return remove(page, page.from - 1, page.to);
  },
  Delete(page) {
    if (isSelected(page)) return insert(page, '');
    const block = blockAt(page, page.from);
    const removed = remove(page, page.from, page.to + 1);
    const next = page.kinds[block + 1];
    // An empty line disappears, and the next one keeps its look.
    return isOnEmptyLine(page) && next ? withKind(removed, block, next) : removed;
  },
  ArrowLeft: (page) => withCaret(page, isSelected(page) ? page.from : Math.max(0, page.from - 1)),
  ArrowRight: (page) => withCaret(page, isSelected(page) ? page.to : Math.min(page.text.length, page.to + 1)),
  Home: (page) => (isSelected(page) ? null : withCaret(page, linesOf(page)[currentLine(page)]?.start ?? 0)),
  End: (page) => (isSelected(page) ? null : withCaret(page, linesOf(page)[currentLine(page)]?.end ?? 0)),
  Escape: (page) => page,
} satisfies Record<string, (page: PageText) => PageText | null>;
