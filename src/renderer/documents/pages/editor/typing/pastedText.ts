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
    editor.pasteMarkdown(text.replace(/(?<=\d)\*(?=\d)/g, '\\*'));
    return true;
  }
  return pasteDefault({ prioritizeMarkdownOverHTML: false, plainTextAsMarkdown: false });
}

/**
 * Keeps empty lines between paragraphs, which the editor would leave out. In an empty list item or heading, the first line
 * gets its type, because the editor replaces the whole empty line.
 */
export const emptyPastedLines = createExtension(() => ({
  key: 'emptyPastedLines',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        clipboardTextParser(text, { parent }, _isPlain, { state }) {
          const { blockContainer, paragraph } = state.schema.nodes;
          if (!blockContainer || !paragraph || isInTable(state)) return null as never;
          const lines = text.replace(/[\r\n]+$/, '').split(/\r\n?|\n/);
          const blocks = lines.map((line, index) => {
            const words = line ? state.schema.text(line) : null;
            const isFirst = index === 0 && parent.isTextblock;
            return blockContainer.create(
              null,
              isFirst ? parent.type.create(parent.attrs, words) : paragraph.create(null, words),
            );
          });
          return new Slice(Fragment.from(blocks), 0, 0);
        },
      },
    }),
  ],
}));
