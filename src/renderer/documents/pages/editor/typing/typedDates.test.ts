// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test, vi } from 'vitest';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { typedDates } from './typedDates.ts';

/**
 * With two items above, 3 is the number that continues the list.
 */
const LIST = [
  { type: 'numberedListItem', content: '철거' },
  { type: 'numberedListItem', content: '목공' },
] as const;

// Whether a number starts a list depends on the lines above: "12." does on an empty page, but not
// below two items, where only 3 would continue and 1 would start again. A year stays text in both
// cases.
test.each([
  ['2027.', [], 'paragraph'],
  ['2027.', LIST, 'paragraph'],
  ['12.', LIST, 'paragraph'],
  ['12.', [], 'numberedListItem'],
  ['3.', LIST, 'numberedListItem'],
  ['1.', LIST, 'numberedListItem'],
  ['+', [], 'paragraph'],
  ['-', [], 'bulletListItem'],
])('"%s" and a space below %j become a %s', (typed, above, type) => {
  expect(typeBelow(above, `${typed} `)).toMatchObject({ type });
});

// A minus before an amount stays as typed, unless a bullet above shows that the user is writing a
// list. A quantity or a measure such as "2,380mm" still becomes a bullet.
test.each([
  ['- 500,000', [], 'paragraph', '- 500,000'],
  ['- ₩1,500,000', [], 'paragraph', '- ₩1,500,000'],
  ['- 1,500,000', [], 'paragraph', '- 1,500,000'],
  ['- 2 chairs', [], 'bulletListItem', '2 chairs'],
  ['- 2,380mm', [], 'bulletListItem', '2,380mm'],
  ['- 500,000', [{ type: 'bulletListItem', content: '목공' }], 'bulletListItem', '500,000'],
] as const)('"%s" below %j becomes a %s', (typed, above, type, text) => {
  expect(typeBelow(above, typed)).toMatchObject({ type, content: [{ text }] });
});

// Each row has the typed text, the type of the block it is typed into, and the resulting type and
// text. "1. 11." is kept as a date, even where "1. " alone would have become a list number. After
// a checkbox or bullet, only that first marker is removed.
test.each([
  ['1. 11. 철거', 'paragraph', 'paragraph', '1. 11. 철거'],
  ['1. 11.(월) 철거', 'paragraph', 'paragraph', '1. 11.(월) 철거'],
  ['1. 철거', 'paragraph', 'numberedListItem', '철거'],
  ['1. 2.5m 합판', 'paragraph', 'numberedListItem', '2.5m 합판'],
  ['1. 2. 철거', 'numberedListItem', 'paragraph', '1. 2. 철거'],
  ['1. 철거', 'numberedListItem', 'numberedListItem', '철거'],
  ['11. 철거', 'numberedListItem', 'numberedListItem', '11. 철거'],
  ['[] 1. 11. 철거', 'paragraph', 'checkListItem', '1. 11. 철거'],
  ['- 1. 11. 철거', 'paragraph', 'bulletListItem', '1. 11. 철거'],
  ['1. 5. 까지 회신', 'callout', 'callout', '1. 5. 까지 회신'],
  ['- 회신', 'callout', 'callout', '- 회신'],
] as const)('"%s" in a %s becomes a %s with "%s"', (typed, into, type, text) => {
  expect(typeBelow([], typed, into)).toMatchObject({ type, content: [{ text }] });
});

test.each([
  ['1. 5.\n1. 12.\n2. 3.\n준공', ['1. 5.', '1. 12.', '2. 3.', '준공']],
  ['12. 31.\n송년회\n2027.\n+\n10%', ['12. 31.', '송년회', '2027.', '+', '10%']],
  ['600 * 1200 * 18T\n원 *부가세 별도 *설치비', ['600 * 1200 * 18T', '원 *부가세 별도 *설치비']],
])('keeps the lines of %j as typed', (typed, lines) => {
  const editor = openEditor([], 'paragraph');
  type(editor, typed);
  // Each line must remain a single piece of text that includes its asterisks. Italics would remove
  // them and split the line into several pieces.
  expect(editor.document).toMatchObject(lines.map((text) => ({ type: 'paragraph', content: [{ text, styles: {} }] })));
});

test('still makes a typed *word* italic', () => {
  expect(typeBelow([], 'Oak *veneer*')).toMatchObject({ content: [{}, { text: 'veneer', styles: { italic: true } }] });
});

test('keeps the year if the first syllable after it is deleted', async () => {
  const editor = openEditor([], 'paragraph');
  type(editor, '2027. ');
  // Input rules can run in a timer after a composition ends. The fake timers must be active before
  // the event, so that runAllTimers runs that check before the text is compared.
  vi.useFakeTimers();
  editor.prosemirrorView.dom.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true }));
  vi.runAllTimers();
  vi.useRealTimers();
  expect(editor.document[0]).toMatchObject({ type: 'paragraph', content: [{ text: '2027. ' }] });
});

/**
 * Returns the last block, which is the one typed into as long as the text has no line break.
 */
function typeBelow(above: readonly PagePartialBlock[], typed: string, into: PagePartialBlock['type'] = 'paragraph') {
  const editor = openEditor(above, into);
  type(editor, typed);
  return editor.document.at(-1);
}

function openEditor(above: readonly PagePartialBlock[], into: PagePartialBlock['type']): PageEditorCore {
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [...above, { type: into } as PagePartialBlock],
    extensions: [typedDates()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition(editor.document.at(-1)?.id ?? '', 'end');
  return editor;
}

/**
 * Imitates typing one letter at a time, because shortcuts such as "- " react to single letters.
 * Inserting the whole text at once would skip them.
 */
function type(editor: PageEditorCore, typed: string): void {
  const view = editor.prosemirrorView;
  for (const letter of typed) {
    if (letter === '\n') {
      // Enter is a key press and not a letter, so the key handlers must split the line.
      view.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key: 'Enter' })));
      continue;
    }
    // Read again for each letter, because the previous one may have changed the block and moved
    // the cursor.
    const { from, to } = editor.prosemirrorState.selection;
    const insert = () => view.state.tr.insertText(letter, from, to);
    // A handler that returns true has already changed the page. Inserting the letter as well would
    // add it twice.
    if (!view.someProp('handleTextInput', (handle) => handle(view, from, to, letter, insert))) view.dispatch(insert());
  }
}
