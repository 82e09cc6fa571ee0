// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { TextSelection } from 'prosemirror-state';
import { expect, test, vi } from 'vitest';
import { cursorInToggles } from './closedToggles.ts';
import { type PagePartialBlock, pageSchema } from './pageSchema.tsx';
import { copyWithPictures } from './pictures/copyWithPictures.ts';
import { keepCursor } from './typing/keepCursor.ts';

/**
 * The last hidden block is a divider, so a selection that covers all hidden lines has to end
 * behind a block without text.
 */
const HIDDEN = [{ type: 'paragraph', content: 'Oak doors' }, { type: 'divider' }];
const LINES = [
  { id: 'notice', type: 'paragraph', content: 'Notice' },
  { id: 'toggle', type: 'toggleListItem', content: 'Clauses', children: HIDDEN },
  { id: 'end', type: 'paragraph', content: 'End' },
] as PagePartialBlock[];

// The last column lists the outer blocks that remain. The toggle disappears as a whole, since its
// hidden lines are its children.
test.each<[name: string, event: Event, left: string[]]>([
  ['copied', new Event('copy', { cancelable: true }), ['notice', 'toggle', 'end']],
  ['cut', new Event('cut', { cancelable: true }), ['notice', 'end']],
  ['deleted', new KeyboardEvent('keydown', { key: 'Delete', cancelable: true }), ['notice', 'end']],
  ['replaced with an input method', new Event('compositionstart'), ['notice', 'end']],
])('the hidden lines of a closed toggle are %s together with its title', (name, event, left) => {
  const extensions = [copyWithPictures(), keepCursor()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: LINES, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('toggle', 'end');
  // The selection runs from position 3, the start of "Notice" (inside the group, the block and its
  // paragraph), to the end of "Clauses". The hidden lines are not in it yet, so the extensions
  // have to add them.
  const { head } = editor.prosemirrorState.selection;
  editor.transact((change) => change.setSelection(TextSelection.create(change.doc, 3, head)));
  const copied = new Map<string, string>();
  // A plain event has no clipboard data, so this object is attached to it and records in the map
  // what the editor writes.
  const clipboardData = {
    types: [],
    clearData: () => copied.clear(),
    setData: (type: string, text: string) => copied.set(type, text),
  };
  editor.domElement?.dispatchEvent(Object.assign(event, { clipboardData }));
  expect(editor.document.map(({ id }) => id)).toEqual(left);
  // Copying must leave the selection as the user made it, although the hidden lines are copied
  // too. The other events delete the text and leave an empty selection at 3.
  expect(editor.prosemirrorState.selection).toMatchObject({ from: 3, to: name === 'copied' ? head : 3 });
  const isCopied = event.type === 'copy' || event.type === 'cut';
  // The s flag lets the dot match line breaks, so both hidden blocks must be in the copied HTML,
  // in their order. Deleting and composing must not touch the clipboard.
  expect(copied.get('blocknote/html') ?? '').toMatch(isCopied ? /Oak doors.*divider/s : /^$/);
});

test('the cursor leaves a toggle that is closed, and an undo in its lines opens it', () => {
  const extensions = [cursorInToggles()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: LINES, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const arrow = editor.domElement?.querySelector<HTMLElement>('.bn-toggle-button');
  // The hidden lines are created without ids, so the id is read from the editor.
  const line = editor.getBlock('toggle')?.children[0]?.id ?? '';
  // Placing the cursor in a hidden line updates the view, and the plugin then clicks the arrow to
  // open the list.
  editor.setTextCursorPosition(line, 'end');
  expect(arrow?.ariaExpanded).toBe('true');
  editor.insertInlineContent(' and windows');
  // This closes the list around the cursor. The click listener of the extension looks for closed
  // lists that hide the selection, so it moves the cursor to the title before the plugin could
  // open the list again.
  arrow?.click();
  expect(editor.getTextCursorPosition().block.id).toBe('toggle');
  // The cursor leaves the list first, so that the undo has to bring it back into a hidden line,
  // and the list has to open for it.
  editor.setTextCursorPosition('notice');
  expect(arrow?.ariaExpanded).toBe('false');
  editor.undo();
  expect(editor.getTextCursorPosition().block.id).toBe(line);
  expect(arrow?.ariaExpanded).toBe('true');
});

/**
 * Creates a page with one toggle list. Both parameters are block types: the hidden ones become its
 * children, and those below follow it with ids such as "paragraphBelow", which the tests use to
 * name a place.
 */
function openToggle(hidden: string[], below: string[]) {
  // The editor remembers which lists are open.
  localStorage.clear();
  const blockOf = (type: string) => ({ id: `${type}Below`, type });
  const children = hidden.map((type) => ({ type }));
  const blocks = [{ id: 'toggle', type: 'toggleListItem', content: 'Clauses', children }, ...below.map(blockOf)];
  const initialContent = blocks as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [cursorInToggles()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  // Without a layout, the browser can't find the edges of a line.
  view.endOfTextblock = () => true;
  // The state is the text of the aria-expanded attribute, so tests compare it with 'true' or
  // 'false' and not with booleans.
  return { editor, view, isOpen: () => view.dom.querySelector('.bn-toggle-button')?.ariaExpanded };
}

// Every case has an image on one side of the step, because skipHiddenLines leaves steps between
// texts to the browser. In the third case nothing is below the list: the key is still handled, and
// the cursor stays in the title.
test.each<[key: string, hidden: string[], below: string[], from: string, to: string]>([
  ['ArrowDown', ['image'], ['paragraph'], 'toggle', 'paragraphBelow'],
  ['ArrowRight', ['paragraph'], ['image'], 'toggle', 'imageBelow'],
  ['ArrowDown', ['image'], [], 'toggle', 'toggle'],
  ['ArrowUp', ['paragraph', 'image'], ['paragraph'], 'paragraphBelow', 'toggle'],
  ['ArrowLeft', ['paragraph'], ['image'], 'imageBelow', 'toggle'],
])('%s skips the hidden lines (%j) above %j', (key, hidden, below, from, to) => {
  const { editor, view, isOpen } = openToggle(hidden, below);
  editor.setTextCursorPosition(from, from === 'toggle' ? 'end' : 'start');
  const event = new KeyboardEvent('keydown', { key });
  // The key handlers are called directly, and true means that one of them has handled the key.
  // Otherwise the browser would move the cursor itself, which a test without a layout can't show.
  expect(view.someProp('handleKeyDown', (handle) => handle(view, event))).toBe(true);
  expect(editor.getTextCursorPosition().block.id).toBe(to);
  expect(isOpen()).toBe('false');
});

test('a closed list stays closed when it is dropped', () => {
  const { editor, view, isOpen } = openToggle(['paragraph'], []);
  // The editor selects what was dropped.
  editor.transact((change) =>
    change.setSelection(TextSelection.between(change.doc.resolve(3), change.doc.resolve(change.doc.content.size))),
  );
  // Without a place for the drop, the editor inserts nothing. The selection made above stands for
  // the result of the drop, and only the drop listener has to move the cursor.
  vi.spyOn(view, 'posAtCoords').mockReturnValue(null);
  view.dragging = { slice: view.state.selection.content(), move: true };
  view.dom.dispatchEvent(Object.assign(new Event('drop'), { dataTransfer: { types: [], getData: () => '' } }));
  const { $head, empty } = editor.prosemirrorState.selection;
  // "Clauses" has 7 letters, so offset 7 is the end of the title.
  expect([empty, $head.parent.textContent, $head.parentOffset, isOpen()]).toEqual([true, 'Clauses', 7, 'false']);
});

test('the cursor stays in the title of the last list when the browser moves it to the end of the page', () => {
  const { editor, view, isOpen } = openToggle(['paragraph'], []);
  editor.setTextCursorPosition('toggle', 'start');
  // The view only reads the selection of the browser while it has the focus, and the tabindex
  // makes its element focusable.
  view.dom.tabIndex = 0;
  view.focus();
  // The inner block group holds the hidden lines, so this puts the cursor of the browser where the
  // user can't see it.
  getSelection()?.collapse(view.dom.querySelector('.bn-block-group .bn-block-group p'), 0);
  document.dispatchEvent(new Event('selectionchange'));
  const { $head, empty } = editor.prosemirrorState.selection;
  // The cursor was at offset 0 before. Offset 7 shows that adjustSelectionFromDOM has replaced the
  // hidden place with the end of the title, and has not just kept the old cursor.
  expect([empty, $head.parent.textContent, $head.parentOffset]).toEqual([true, 'Clauses', 7]);
  expect(isOpen()).toBe('false');
});

test.each(['notice', 'toggle'])(
  'keeps several letters that are inserted at once in or above a closed list (%s)',
  (id) => {
    localStorage.clear();
    const editor = BlockNoteEditor.create({
      schema: pageSchema,
      initialContent: LINES,
      extensions: [cursorInToggles()],
    });
    editor.mount(document.body.appendChild(document.createElement('div')));
    const view = editor.prosemirrorView;
    // Without a layout, the editor can't scroll to the cursor.
    view.setProps({ handleScrollToSelection: () => true });
    view.dom.tabIndex = 0;
    view.focus();
    // Emojis, dictation and some input methods change the line like this, without a key for each letter.
    const line = view.dom.querySelector(`[data-id="${id}"] .bn-inline-content`);
    // The text is added to the page behind the editor's back. The selectionchange event below
    // makes the view read this change at once, together with the new place of the cursor.
    line?.append(' and windows');
    // The added text has 12 characters, so the cursor is behind its last letter.
    getSelection()?.collapse(line?.lastChild ?? null, 12);
    document.dispatchEvent(new Event('selectionchange'));
    const { $head } = editor.prosemirrorState.selection;
    // The pattern allows one word before the added text, so lost or doubled letters fail. The
    // cursor must be at the end of the longer line, a place that did not exist in the document
    // before the edit.
    expect([$head.parent.textContent, $head.pos]).toEqual([expect.stringMatching(/^\w+ and windows$/), $head.end()]);
  },
);

test('a selection from the middle of a title to the line below the list shows the hidden lines in between', () => {
  const { editor, isOpen } = openToggle(['paragraph'], ['paragraph']);
  // The selection ends 3 before the end of the document, which steps over the ends of the group,
  // the block and its paragraph, and so lies in the line below the list.
  const select = (from: number) =>
    editor.transact((change) =>
      change.setSelection(TextSelection.create(change.doc, from, change.doc.content.size - 3)),
    );
  // Position 3 is the start of the title, and 5 is behind its second letter. Only from there would
  // deleting keep a part of the title but remove the hidden lines unseen, so only then the list
  // has to open.
  select(3);
  expect(isOpen(), 'the whole list is selected').toBe('false');
  select(5);
  expect(isOpen()).toBe('true');
});
