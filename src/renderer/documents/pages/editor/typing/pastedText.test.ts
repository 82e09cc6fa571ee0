// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test, vi } from 'vitest';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { emptyPastedLines, pasteAsWritten } from './pastedText.ts';

const TABLE = '<table><tr><td>Oak</td><td>600*1200*18</td></tr></table>';

test.each<[string, Record<string, string>, string[]]>([
  [
    'sizes, dates and discounts',
    { text: '600*1200*18\n2027. 1. 5.\n- 500,000' },
    ['600*1200*18', '2027. 1. 5.', '- 500,000'],
  ],
  ['paths', { text: '\\\\NAS\\_old' }, ['\\\\NAS\\_old']],
  ['empty lines', { text: 'a\r\n\r\nb\r\n' }, ['a', '', 'b']],
  ['Markdown', { text: '## Oak\n- **600*1200**' }, ['heading 2: Oak', 'bulletListItem: 600*1200']],
  [
    'headings of six levels',
    { text: '# a\n## b\n### c\n#### d\n##### e\n###### f' },
    ['heading 1: a', 'heading 2: b', 'heading 3: c', 'heading 3: d', 'heading 3: e', 'heading 3: f'],
  ],
  [
    'dates and clauses beside Markdown',
    { text: '**Oak**\n1. 11. a\n1. 15. b\n2. 5. c\n\n**Ash**\n5. d\n7. e\n\n**Elm**\n1) f\n2) g\n```\n1) 2*3\n```' },
    ['Oak', '1. 11. a', '1. 15. b', '2. 5. c', 'Ash', '5. d', '7. e', 'Elm', '1) f', '2) g', 'codeBlock: 1) 2*3'],
  ],
  [
    'the lists of Markdown',
    { text: '**Oak**\n1. a\n   - b\n2. c\n\n3. d\n\n**Ash**\n1. e\n2. f' },
    ['Oak', ...['a', 'c', 'd'].map((item) => `numberedListItem: ${item}`), 'Ash', 'numberedListItem: e'],
  ],
  ['text into an empty list item', { text: 'Oak', into: 'bulletListItem' }, ['bulletListItem: Oak']],
  [
    'lines into a numbered list',
    { text: 'Oak\nAsh', into: 'numberedListItem' },
    ['numberedListItem: Oak', 'numberedListItem: Ash'],
  ],
  [
    'numbered lines into a numbered list',
    { text: '1. Oak\n2. Ash', into: 'numberedListItem' },
    ['numberedListItem: Oak', 'numberedListItem: Ash'],
  ],
  [
    'clauses into a numbered list',
    { text: '5. Oak\n7. Ash', into: 'numberedListItem' },
    ['numberedListItem: 5. Oak', 'numberedListItem: 7. Ash'],
  ],
  [
    'dashes and discounts into a list',
    { text: '- Oak\n• 2 doors\n- 500,000', into: 'bulletListItem' },
    ['bulletListItem: Oak', 'bulletListItem: 2 doors', 'bulletListItem: - 500,000'],
  ],
  [
    'boxes into a checklist',
    { text: '☐ Oak\n☑ Ash', into: 'checkListItem' },
    ['checkListItem: Oak', 'checkListItem (checked): Ash'],
  ],
  ['a table', { text: 'Oak\t600*1200*18', html: TABLE }, ['table: Oak|600*1200*18']],
])('pastes %s', (_, { text = '', html, into = 'paragraph' }, expected) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ type: into } as PagePartialBlock],
    extensions: [emptyPastedLines()],
    pasteHandler: ({ event, editor: target, defaultPasteHandler }) =>
      pasteAsWritten(event, target as unknown as PageEditorCore, defaultPasteHandler),
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const data: Record<string, string> = { 'text/plain': text, ...(html && { 'text/html': html }) };
  const clipboardData = { types: Object.keys(data), getData: (type: string) => data[type] ?? '', files: [] };
  editor.domElement?.dispatchEvent(Object.assign(new Event('paste'), { clipboardData }));
  const shown: string[] = [];
  editor.prosemirrorState.doc.firstChild?.forEach(({ firstChild: block }) => {
    const texts: string[] = [];
    block?.descendants((node) => !node.isText || !texts.push(node.text ?? ''));
    const words = texts.join('|');
    const { checked, level } = block?.attrs ?? {};
    const type = [block?.type.name, ...(checked ? ['(checked)'] : []), ...(level ? [level] : [])].join(' ');
    if (block) shown.push(type === 'paragraph' ? words : `${type}: ${words}`);
  });
  expect(shown.slice(0, expected.length)).toEqual(expected);
});
