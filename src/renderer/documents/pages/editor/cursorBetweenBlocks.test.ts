// @vitest-environment jsdom
import { BlockNoteEditor, selectedFragmentToHTML } from '@blocknote/core';
import { NodeSelection, Selection } from 'prosemirror-state';
import { expect, test, vi } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../tests/support/seededRandom.ts';
import { cursorInToggles } from './closedToggles.ts';
import { cursorBetweenBlocks } from './cursorBetweenBlocks.ts';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from './pageSchema.tsx';
import { imagesInRows } from './pictures/imagesInRows.ts';
import { emptyLines } from './typing/emptyLines.ts';
import { indentedLines } from './typing/indentedLines.ts';
import { keepCursor } from './typing/keepCursor.ts';
import { leavePastedCells, pasteBelowText } from './typing/pastedBlocks.ts';
import { pasteIntoCells } from './typing/pastedCells.ts';

/**
 * The name is also the id, so a test can select a block by the same word that names() returns for
 * it.
 */
const image = (name: string) => ({ id: name, type: 'image', props: { name } });
/**
 * Only the first cell holds the name, and namesIn reads the first word it finds. One cell is empty
 * on purpose.
 */
const table = (name: string) => ({
  id: name,
  type: 'table',
  content: { type: 'tableContent', rows: [{ cells: [name, '1'] }, { cells: ['', '2'] }] },
});
const line = (content: string, children: object[] = [], type = 'paragraph') => ({
  id: content,
  type,
  content,
  children,
});

function openPage(blocks: readonly object[]) {
  // Pasting HTML creates a ClipboardEvent, which jsdom doesn't have.
  vi.stubGlobal('ClipboardEvent', Event);
  const extensions = [
    imagesInRows(),
    pasteBelowText(),
    pasteIntoCells(),
    keepCursor(),
    cursorInToggles(),
    emptyLines(),
    cursorBetweenBlocks(),
    indentedLines(),
  ];
  const initialContent = blocks as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  // Without a layout, the browser can't tell whether the cursor is at the edge of a line, so the
  // arrow and delete keys treat every place as an edge.
  view.endOfTextblock = () => true;
  const core = editor as unknown as PageEditorCore;
  const copy = () => selectedFragmentToHTML(view, editor).clipboardHTML;
  return {
    core,
    view,
    copy,
    // The HTML is taken first, because it is made from the selection that is then deleted.
    cut() {
      const html = copy();
      view.dispatch(view.state.tr.deleteSelection());
      return html;
    },
    paste: (html: string) => leavePastedCells(core, () => core.pasteHTML(html, true)),
    press(key: string) {
      view.dom.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true, bubbles: true }));
    },
    /** The names of all photos, estimates, tables and lines, in their order. Photos side by side are in brackets. */
    names: () => namesIn(core.document),
  };
}

/**
 * A row with "a" and "b" gives "[", "a", "b", "]". A line gives its text and then the names of its
 * children, so an empty line adds nothing. A block without any content, such as an estimate, gives
 * its type.
 */
function namesIn(blocks: PageEditorCore['document']): string[] {
  return blocks.flatMap((block) => {
    const inner = namesIn(block.children);
    if (block.type === 'imageRow') return ['[', ...inner, ']'];
    if (block.type === 'image') return [String(block.props.name)];
    if (block.type === 'table') return [JSON.stringify(block.content).match(/"text":"(\w+)"/)?.[1] ?? 'table'];
    if (Array.isArray(block.content))
      return [...block.content.map((part) => ('text' in part ? String(part.text) : '')), ...inner];
    return [block.type];
  });
}

/**
 * The row has no id, because tests select the photos in it and not the row.
 */
const ROW = { type: 'imageRow', children: ['a', 'b', 'c'].map(image) };

test.each([
  ['the first photo', [image('a'), image('b'), image('c')], 'a'],
  ['a photo between others', [image('a'), image('b'), image('c')], 'b'],
  ['the last photo', [image('a'), image('b'), image('c')], 'c'],
  ['a photo above an estimate', [line('x'), image('a'), { type: 'estimate' }], 'a'],
  ['a photo above a table', [line('x'), image('a'), table('t')], 'a'],
  ['a table above a table', [line('x'), table('s'), table('t')], 's'],
  ['the first photo of a row', [ROW, image('d')], 'a'],
  ['the second photo of a row', [ROW, image('d')], 'b'],
  ['the last photo of a row', [ROW, line('x')], 'c'],
  ['a photo above a row', [image('d'), ROW], 'd'],
  ['a photo in a toggle', [line('x', [image('a'), image('b')], 'toggleListItem')], 'a'],
])('pastes %s where it was cut, and the next one below it', (_, blocks, id) => {
  const page = openPage(blocks);
  const before = page.names();
  select(page.core, id);
  const html = page.cut();
  page.paste(html);
  // The first paste must restore the old order, which fails if the cursor has moved past a
  // neighbour or if the neighbour was selected and replaced.
  expect(page.names().filter(Boolean)).toEqual(before);
  page.paste(html);
  const place = before.indexOf(id);
  // The second copy belongs directly beside the first. For "b" in the row, "[", "a", "b", "c", "]"
  // becomes "[", "a", "b", "b", "c", "]", so it must also stay inside the brackets.
  expect(page.names().filter(Boolean)).toEqual(before.toSpliced(place, 0, id));
});

test('keeps a copied estimate when an image is pasted', () => {
  const page = openPage([image('a'), { id: 'e', type: 'estimate' }, line('x')]);
  select(page.core, 'a');
  const html = page.copy();
  // The estimate is selected as a whole during the paste, and yet the photo has to be added below
  // it instead of replacing it.
  select(page.core, 'e');
  page.paste(html);
  expect(page.names()).toEqual(['a', 'estimate', 'a', 'x']);
});

// The last column lists what remains of the block. In a row, only the last photo is selected and
// removed, so "a" stays.
test.each([
  ['a photo', image('a'), []],
  ['a photo in a row', { type: 'imageRow', children: [image('a'), image('b')] }, ['[', 'a', ']']],
  ['a table', table('t'), []],
  ['an estimate', { type: 'estimate' }, []],
])('Backspace in the last line selects %s above it, and then removes it', (_, block, left) => {
  const page = openPage([line('x'), block, { id: 'last', type: 'paragraph' }]);
  const before = page.names();
  page.core.setTextCursorPosition('last');
  page.press('Backspace');
  // The first Backspace may only select the block, so that the user sees what the second one will
  // remove.
  expect(page.names()).toEqual(before);
  page.press('Backspace');
  expect(page.names().filter(Boolean)).toEqual(['x', ...left]);
});

// The letter typed after the drop shows where the cursor is. In the list item it belongs behind
// the item's own text and not behind its child. A table gets a new line below it, so "1" is a
// separate entry.
test.each([
  ['a line', line('Oak'), ['x', 'y', 'Oak1'], ['Oak2', 'x', 'y']],
  [
    'a list item with a line below it',
    line('Oak', [line('Ash')], 'checkListItem'),
    ['x', 'y', 'Oak1', 'Ash'],
    ['Oak2', 'Ash', 'x', 'y'],
  ],
  ['a table', table('Oak'), ['x', 'y', 'Oak', '1'], ['Oak', '2x', 'y']],
])('continues at %s after it was dragged, and after undo', (_, dragged, afterDrop, afterUndo) => {
  const { core, view, names } = openPage([dragged, line('x'), line('y')]);
  const { doc } = view.state;
  // Position 1 is inside the outermost group, directly before the first block.
  const block = doc.nodeAt(1);
  if (!block) throw new Error('empty page');
  // The editor also selects a single dragged block like this.
  const selection = Selection.fromJSON(doc, { type: 'multiple-node', anchor: 1, head: 1 + block.nodeSize });
  view.dispatch(view.state.tr.setSelection(selection));
  const change = view.state.tr.deleteSelection();
  // One before the end of the document is still inside the outermost group, behind the last block.
  const place = change.doc.content.size - 1;
  // Rebuilding the block from JSON gives a new object. The plugin recognizes untouched blocks by
  // their identity, so the old object would look like a block that was there all along.
  change.insert(place, doc.type.schema.nodeFromJSON(block.toJSON()));
  change.setSelection(NodeSelection.create(change.doc, place));
  // Removal, insertion and selection are one transaction, so the plugin sees the drop as a single
  // edit.
  view.dispatch(change.setMeta('uiEvent', 'drop'));
  core.insertInlineContent('1');
  expect(names()).toEqual(afterDrop);
  // The letter can be an undo step of its own.
  while (names()[0] !== 'Oak' && core.undo());
  // After undo, a line has the cursor at the end of its text, "Oak2". Below a table begins the
  // text "x", so no line is added and the letter lands in it, "2x".
  core.insertInlineContent('2');
  expect(names()).toEqual(afterUndo);
});

const PASTED = {
  text: '<p>chat</p>',
  lines: '<p>chat</p><p>message</p>',
  table: '<table><tr><td>Oak</td><td>12</td></tr></table>',
  divider: '<hr>',
};

function randomBlocks(random: () => number, count: number): object[] {
  // All ids come from the index, such as "b3", "b3r" and "b3s", so each block can be followed by
  // its id through the whole run.
  return Array.from({ length: count }, (_, index) => {
    const name = `b${index}`;
    return pickFrom<object>(
      [
        image(name),
        image(name),
        table(name),
        { id: name, type: 'divider' },
        { type: 'imageRow', children: [image(name), image(`${name}r`), image(`${name}s`)] },
        line(name, [image(`${name}i`), table(`${name}t`)], 'bulletListItem'),
        line(name),
        { id: name, type: 'paragraph' },
      ],
      random,
    );
  });
}

// The seed fixes both the page and the steps, so a failing run can be repeated. Each run makes 25
// random steps, and its log becomes the message of a failure.
test.each(Array.from({ length: 40 }, (_, seed) => seed))('only removes what the user has selected: run %i', (seed) => {
  const random = seededRandom(`blocks ${seed}`);
  const page = openPage([line('start'), ...randomBlocks(random, 8)]);
  const { core, view } = page;
  /** Maps the blocks without text to the words in them. */
  const contents = () => {
    const found = new Map<string, string>();
    view.state.doc.descendants((node) => {
      // Such blocks are images, tables and dividers: the editor selects them as a whole, so the
      // next edit could replace them. Lines of text are left out.
      if (node.type.name === 'blockContainer' && !node.firstChild?.isTextblock)
        found.set(node.attrs.id, node.textContent);
    });
    return found;
  };
  const click = () => {
    // The first line stays in this list even if it is no longer in the page, which is why getBlock
    // is asked before the cursor is placed.
    const id = pickFrom(['start', ...contents().keys(), ...core.document.map((block) => block.id)], random);
    if (contents().has(id)) select(core, id);
    else if (core.getBlock(id)) core.setTextCursorPosition(id, pickFrom(['start', 'end'], random));
    log.push(`click ${id}`);
  };
  const log: string[] = [];
  let copied = PASTED.text;
  // The id of the block that the user has selected. It is the only block that the next edit may
  // remove, except for the action that removes a block by its id.
  let selected: string | null = null;
  for (let step = 0; step < 25; step += 1) {
    const { doc, selection } = view.state;
    const before = contents();
    const isInWords = selection.$from.parent.isTextblock && selection.$from.parentOffset > 0;
    const action = pickFrom(
      ['click', 'click', 'cut', 'copy', 'paste', 'paste', 'Backspace', 'Delete', 'Enter', 'x', 'undo', 'remove'],
      random,
    );
    let removed = selected;
    log.push(action);
    if (action === 'click') click();
    else if (action === 'cut' && selected) copied = page.cut();
    else if (action === 'copy' && selected) copied = page.copy();
    else if (action === 'paste') {
      const html = pickFrom([copied, copied, ...Object.values(PASTED)], random);
      log.push(html);
      page.paste(html);
    } else if (action === 'remove') {
      // The blocks are removed by id, whatever is selected, so this id replaces the selected one
      // as the permitted loss. "none" matches no block.
      removed = pickFrom(['none', ...before.keys()], random);
      if (core.getBlock(removed)) core.removeBlocks([removed]);
    } else if (action === 'x') {
      // A simulated key types no text, so the letter is inserted separately after the key handlers
      // have run.
      page.press('x');
      core.insertInlineContent('x');
    } else if (['Backspace', 'Delete', 'Enter'].includes(action) && !isInWords) page.press(action);
    else if (action === 'undo') core.undo();
    // Throws if an edit has left a document that the schema doesn't allow.
    view.state.doc.check();
    const after = contents();
    // A missing block counts as lost, and so does one whose words have changed. Text may be added
    // at the end: a table with "b212" may become "b212x".
    const lost = [...before].filter(([id, text]) => id !== removed && !after.get(id)?.startsWith(text));
    if (action !== 'undo') expect(lost, log.join(', ')).toEqual([]);
    else {
      // Undo may rightly remove blocks that an earlier step has added, so only the selection is
      // checked: it must be empty of blocks or still hold the former one.
      expect([null, selected], log.join(', ')).toContain(selectedId(view.state.selection));
      click();
    }
    // After an edit, only a click or a key may select another block.
    const id = selectedId(view.state.selection);
    // If a cut makes the editor select the next photo, this becomes null. A paste that then
    // replaces that photo is reported as a loss in the next step.
    selected = view.state.doc === doc || action === 'undo' || id === selected ? id : null;
  }
});

function selectedId(selection: Selection): string | null {
  if (!(selection instanceof NodeSelection)) return null;
  const { node, $from } = selection;
  // The selection can hold the block itself or only its content. The content has no id of its own
  // here, so the id comes from the block around it.
  return node.type.isInGroup('bnBlock') ? node.attrs.id : $from.parent.attrs.id;
}

/** Selects a whole block, like a click on a photo or the handle beside a table. */
function select(core: PageEditorCore, id: string): void {
  core.transact((change) => {
    // The position is directly before the block, so the selection covers the whole block and not
    // just its content.
    change.doc.descendants((node, position) => {
      if (node.attrs.id === id) change.setSelection(NodeSelection.create(change.doc, position));
    });
  });
}
