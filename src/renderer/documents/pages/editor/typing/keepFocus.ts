/** Keeps the focus and the cursor where the user expects the next letters. */
import { type BlockNoteEditor, createExtension } from '@blocknote/core';
import { NodeSelection, Plugin, PluginKey } from 'prosemirror-state';
import { blockIdAt } from '../currentBlock.ts';
import { cursorAt, placeBelow } from '../cursorBetweenBlocks.ts';

/** A part of the view that its types don't declare. */
interface ViewWithInput {
  input: { lastFocus: number };
}

const TEXT_FIELDS = 'input:not([type=checkbox], [type=file], [type=radio]), textarea';
const CONTROLS_IN_LINES = '[data-content-type=checkListItem] input, [data-content-type=callout] button';
/** They can move the cursor to the start of the page. */
const MOVING_KEYS = /^(Home|PageUp|ArrowLeft|ArrowUp)$/;

/** Whether the user has chosen what is selected, and not the editor. */
const isChosen = new PluginKey<boolean>('isChosen');

export const keepFocus = createExtension(({ editor }) => ({
  key: 'keepFocus',
  prosemirrorPlugins: [
    new Plugin({
      key: isChosen,
      state: {
        init: () => false,
        // Edits also set the selection. For example, undo in an estimate selects all of it.
        apply: (change, wasChosen) =>
          change.getMeta(isChosen) ?? ((change.selectionSet && !change.docChanged) || wasChosen),
      },
    }),
  ],
  mount({ dom, signal }) {
    // The editor would move the cursor to the start of the line whose check box or callout icon is clicked. It ignores
    // the click if its default action is prevented before it receives the event.
    const onMouseDown = (event: MouseEvent) => {
      const isControl = event.target instanceof Element && event.target.closest(CONTROLS_IN_LINES) !== null;
      if (isControl && document.activeElement === dom) event.preventDefault();
    };
    dom.addEventListener('mousedown', onMouseDown, { capture: true, signal });
    // If a part of a block has the focus, for example the total of an estimate, the editor keeps its earlier selection. The
    // next copy, paste or click in the ribbon would then use another block, which may be out of view.
    const selectFocusedBlock = () => {
      const { activeElement: focused } = document;
      if (!focused || focused === dom || !dom.contains(focused) || !editor.isEditable) return;
      const id = focused.closest('[data-id]')?.getAttribute('data-id');
      const { $from, $to } = editor.prosemirrorState.selection;
      editor.transact((change) => {
        if (id && [$from, $to].some((place) => blockIdAt(place) !== id)) editor.setTextCursorPosition(id, 'end');
        change.setMeta(isChosen, false);
      });
      // The browser would send copy, cut and paste to the selected text instead of the element with the focus.
      if (!focused.matches(TEXT_FIELDS)) getSelection()?.removeAllRanges();
    };
    for (const type of ['focusin', 'copy', 'cut', 'paste'])
      dom.addEventListener(type, selectFocusedBlock, { capture: true, signal });
    // When the editor gets the focus, the browser remembers a cursor at the start as "before the first line". If Enter
    // then adds a line above, the next letters would go there.
    const onFocus = () => {
      leaveUnchosenBlock(editor);
      const cursor = getSelection();
      if (cursor?.isCollapsed && dom.contains(cursor.anchorNode))
        cursor.collapse(cursor.anchorNode, cursor.anchorOffset);
    };
    dom.addEventListener('focus', onFocus, { signal });
    // Shortly after the focus, the editor moves a cursor back that jumps to the start, because browsers may reset it. But
    // after a key such as Home, the user has moved it, and would type at the old place.
    const onKeyDown = ({ key }: KeyboardEvent) => {
      if (MOVING_KEYS.test(key)) (editor.prosemirrorView as unknown as ViewWithInput).input.lastFocus = 0;
    };
    dom.addEventListener('keydown', onKeyDown, { capture: true, signal });
  },
}));

/**
 * After a click on a button of the window, for example, the focus returns to the page. If the user was writing in an estimate
 * before, the next paste or Backspace would replace all of it.
 */
function leaveUnchosenBlock(editor: BlockNoteEditor): void {
  const { selection } = editor.prosemirrorState;
  if (!(selection instanceof NodeSelection) || selection.node.isInline || isChosen.getState(editor.prosemirrorState))
    return;
  editor.transact((change) => change.setSelection(cursorAt(placeBelow(selection))));
}
