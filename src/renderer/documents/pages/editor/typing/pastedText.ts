/**
 * Pastes plain text as it was written. The editor reads it as Markdown, which loses characters: "600*1200*18" becomes
 * "600120018", "- 500,000" loses its minus, and in a cell "2027. 1. 5." becomes "1. 5.". It also prefers such text to
 * the table or the formatted text that was copied with it.
 */
import { createExtension } from '@blocknote/core';
import { Fragment, Slice } from 'prosemirror-model';
import { Plugin } from 'prosemirror-state';
import { isInTable } from 'prosemirror-tables';
import type { PageEditorCore } from '../pageSchema.tsx';

/** Marks that nobody writes by accident: bold text, headings, links, code blocks and the second row of a table. */
const MARKDOWN = /\*\*[^\s*][^*\n]*\*\*|^#{2,6} \S|\[[^\]\n]+\]\(https?:|^```|^\|(\s*:?-{3,}:?\s*\|)+\s*$/m;
const FORMATTED_TYPES = ['text/html', 'text/markdown', 'vscode-editor-data'];

export function pasteAsWritten(
  { clipboardData }: ClipboardEvent,
  editor: PageEditorCore,
  pasteDefault: (options: { prioritizeMarkdownOverHTML: boolean; plainTextAsMarkdown: boolean }) => boolean | undefined,
): boolean | undefined {
  const text = clipboardData?.getData('text/plain') ?? '';
  const isPlain = !clipboardData?.types.some((type) => FORMATTED_TYPES.includes(type));
  const { $from } = editor.prosemirrorState.selection;
  if (isPlain && MARKDOWN.test(text) && !isInTable(editor.prosemirrorState) && !$from.parent.type.spec.code) {
    editor.pasteMarkdown(markdownAsWritten(text));
    return true;
  }
  return pasteDefault({ prioritizeMarkdownOverHTML: false, plainTextAsMarkdown: false });
}

const CODE_BLOCK = /(^ *```[\s\S]*?^ *```|^ *~~~[\s\S]*?^ *~~~)/m;
/** The indent, the number and the sign after it. */
const NUMBERED_LINE = /^( *)(\d+)([.)])(?=\s)/;
const DATE = /^ *\d+\. \d+\.(?!\d)/;
/** Other text only ends a list if there is an empty line above. */
const END_OF_LIST = /^(?:[-*+|]|#{1,6}) |^---/;

/** Returns Markdown that keeps sizes such as "600*1200", and the numbers of all lines. */
export function markdownAsWritten(text: string): string {
  const parts = text.replace(/\r\n?/g, '\n').split(CODE_BLOCK);
  const isCode = (index: number) => index % 2 === 1;
  return parts
    .map((part, index) => (isCode(index) ? part : withWrittenNumbers(part.replace(/(?<=\d)\*(?=\d)/g, '\\*'))))
    .join('');
}

interface NumberedList {
  indent: number;
  lines: number[];
  latest: number;
  isCounted: boolean;
}

/**
 * Converts lists to text if their numbers would change. Markdown counts the items itself, so the clause "7." would become
 * "6.", and the date "1. 15." would become "2. 15.".
 */
function withWrittenNumbers(markdown: string): string {
  const lines = markdown.split('\n');
  const lists: NumberedList[] = [];
  let open: NumberedList[] = [];
  for (const [index, line] of lines.entries()) {
    const [, { length: indent } = '', digits, sign] = NUMBERED_LINE.exec(line) ?? [];
    if (!digits) {
      const isNewText = /^\S/.test(line) && !lines[index - 1]?.trim();
      if (isNewText || END_OF_LIST.test(line)) open = [];
      continue;
    }
    const number = Number(digits);
    open = open.filter((list) => list.indent <= indent);
    let list = open.find((outer) => outer.indent === indent);
    if (!list) {
      list = { indent, lines: [], latest: number - 1, isCounted: true };
      lists.push(list);
      open.push(list);
    }
    if (number !== list.latest + 1 || sign === ')' || DATE.test(line)) list.isCounted = false;
    list.latest = number;
    list.lines.push(index);
  }
  const changed = new Set(lists.flatMap((list) => (list.isCounted ? [] : list.lines)));
  // The empty line starts a new paragraph.
  return lines.map((line, index) => (changed.has(index) ? line.replace(NUMBERED_LINE, '\n$1$2\\$3') : line)).join('\n');
}

const LIST_ITEMS = ['bulletListItem', 'numberedListItem', 'checkListItem'];
/** Not the minus of a discount such as "- 500,000". */
const BULLET = /^\s*(?:[•◦▪▫·*]|[-–](?!\s+₩?[\d,]+(?:원|\s*$)))\s+/;
const CHECK = /^\s*([☐☑☒])\s*/;

/**
 * Keeps empty lines between paragraphs, which the editor would leave out. In an empty list item or heading, the first line
 * gets its type, because the editor replaces the whole empty line. A list also continues with the other lines, and shows
 * its own marks instead of the written ones.
 */
export const emptyPastedLines = createExtension(() => ({
  key: 'emptyPastedLines',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        clipboardTextParser(text, { parent, parentOffset }, _isPlain, { state }) {
          const { blockContainer, paragraph } = state.schema.nodes;
          if (!blockContainer || !paragraph || isInTable(state)) return null as never;
          const lines = text.replace(/[\r\n]+$/, '').split(/\r\n?|\n/);
          // A single line continues the text before it, so its mark is not at the start of an item.
          const isWithinText = parentOffset > 0 && lines.length === 1;
          const shownLines = isWithinText ? lines : withoutListMarks(lines, parent.type.name);
          const blocks = shownLines.map((line, index) => {
            const words = line ? state.schema.text(line) : null;
            const isFirst = index === 0 && parent.isTextblock;
            const type = isFirst || LIST_ITEMS.includes(parent.type.name) ? parent.type : paragraph;
            const check = parent.type.name === 'checkListItem' && CHECK.exec(lines[index] ?? '')?.[1];
            const attributes = { ...(isFirst && parent.attrs), ...(check && { checked: check !== '☐' }) };
            return blockContainer.create(null, type.create(attributes, words));
          });
          return new Slice(Fragment.from(blocks), 0, 0);
        },
      },
    }),
  ],
}));

function withoutListMarks(lines: readonly string[], type: string): readonly string[] {
  if (!LIST_ITEMS.includes(type)) return lines;
  if (type === 'checkListItem' && lines.some((line) => CHECK.test(line)))
    return lines.map((line) => line.replace(CHECK, ''));
  // Other numbers, for example those of clauses, would change.
  const isCounted = lines.every((line, index) => NUMBERED_LINE.exec(line)?.[2] === `${index + 1}` && !DATE.test(line));
  if (type === 'numberedListItem' && isCounted) return lines.map((line) => line.replace(NUMBERED_LINE, '').trimStart());
  return lines.map((line) => line.replace(BULLET, ''));
}
