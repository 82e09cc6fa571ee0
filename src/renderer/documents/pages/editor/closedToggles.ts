/** Toggle lists hide the lines in them while they are closed. Edits of the visible lines must not lose or hide text. */
import { createExtension } from '@blocknote/core';
import type { ResolvedPos } from 'prosemirror-model';
import { NodeSelection, Plugin, Selection, TextSelection } from 'prosemirror-state';
import type { EditorView } from 'prosemirror-view';
import type { PageEditorCore } from './pageSchema.tsx';

/**
 * Keeps the cursor out of hidden lines, where the user would not see what is typed, pasted or undone. An edit in a hidden line
 * opens its toggle list, and so does a selection that would delete hidden lines unseen. If the user closes the list, the
 * cursor moves to its title.
 */
export const cursorInToggles = createExtension(({ editor }) => ({
  key: 'cursorInToggles',
  keyboardShortcuts: {
    ArrowUp: () => skipHiddenLines(editor.prosemirrorView, 'up'),
    ArrowDown: () => skipHiddenLines(editor.prosemirrorView, 'down'),
    ArrowLeft: () => skipHiddenLines(editor.prosemirrorView, 'left'),
    ArrowRight: () => skipHiddenLines(editor.prosemirrorView, 'right'),
  },
  prosemirrorPlugins: [
    new Plugin({
      view: () => ({
        update(view) {
          if (view.editable) for (const button of togglesOfSelection(view)) button.click();
        },
      }),
      props: {
        // If no text is below a closed list, the browser moves the cursor to the last hidden line.
        adjustSelectionFromDOM(view, selection) {
          // The editor also asks about text that is not inserted yet. The view only knows the places before that.
          if (selection.$head.doc !== view.state.doc) return selection;
          const [button] = closedToggles(view.domAtPos(selection.head).node);
          if (!button) return selection;
          const { pos, doc } = endOfTitle(view, button);
          return TextSelection.create(doc, selection.empty ? pos : selection.anchor, pos);
        },
      },
    }),
  ],
  mount({ dom, signal }) {
    const onClick = ({ target }: MouseEvent) => {
      const button = target instanceof Element && target.closest<HTMLElement>('.bn-toggle-button');
      if (!button || !togglesOfSelection(editor.prosemirrorView).includes(button)) return;
      editor.setTextCursorPosition(button.closest('[data-id]')?.getAttribute('data-id') ?? '', 'end');
    };
    // After a drop, the whole list is selected, and the editor then moves the cursor to the end of the selection.
    const onDrop = () => {
      const view = editor.prosemirrorView;
      const end = Selection.near(view.state.selection.$to, -1);
      const [button] = closedToggles(view.domAtPos(end.to).node);
      if (button) view.dispatch(view.state.tr.setSelection(new TextSelection(endOfTitle(view, button))));
    };
    dom.addEventListener('click', onClick, { signal });
    dom.addEventListener('drop', onDrop, { signal });
  },
}));

/**
 * Returns the buttons of the closed toggle lists that hide the start of the selection. If it contains only a part of the title
 * and goes on below, its start is visible, but the hidden lines are selected, too.
 */
function togglesOfSelection(view: EditorView): HTMLElement[] {
  const { $from, to } = view.state.selection;
  const isPastTitle = $from.parentOffset > 0 && to > $from.end() && isInClosedTitle(view, $from);
  return closedToggles(isPastTitle ? view.nodeDOM($from.after()) : view.domAtPos($from.pos).node);
}

/**
 * Moves the cursor past hidden lines beside images, where the editor or the browser would stop at a hidden line. Returns false
 * between texts: there, the browser skips hidden lines, and keeps the column of the cursor.
 */
function skipHiddenLines(view: EditorView, side: 'up' | 'down' | 'left' | 'right'): boolean {
  const { selection, doc, tr } = view.state;
  const { $from, $to, empty } = selection;
  if (!empty && !(selection instanceof NodeSelection)) return false;
  if ($from.parent.isTextblock && !view.endOfTextblock(side)) return false;
  const isForward = side === 'down' || side === 'right';
  const next = Selection.findFrom(doc.resolve(isForward ? $to.after() : $from.before()), isForward ? 1 : -1);
  const [button] = closedToggles(next && view.domAtPos(next.from).node);
  if (!button) return false;
  const $title = endOfTitle(view, button);
  const visible = isForward ? Selection.findFrom(doc.resolve($title.after(-1)), 1) : new TextSelection($title);
  if ([selection, next, visible].every((place) => place instanceof TextSelection)) return false;
  if (visible) view.dispatch(tr.setSelection(visible).scrollIntoView());
  return true;
}

/** Returns the end of the title beside the button of a toggle list. */
function endOfTitle(view: EditorView, button: HTMLElement): ResolvedPos {
  const { doc } = view.state;
  const title = button.parentElement?.querySelector('.bn-inline-content');
  return doc.resolve(title ? doc.resolve(view.posAtDOM(title, 0)).end() : 0);
}

/** Opens the closed toggle lists that hide this node. */
export function openToggles(hidden: Node | null | undefined): void {
  for (const button of closedToggles(hidden)) button.click();
}

/** Returns the buttons of the closed toggle lists that hide this node. */
export function closedToggles(hidden: Node | null | undefined): HTMLElement[] {
  if (!hidden) return [];
  const buttons = document.querySelectorAll<HTMLElement>('.bn-toggle-button[aria-expanded="false"]');
  return [...buttons].filter(({ parentElement }) => parentElement?.querySelector('.bn-block-group')?.contains(hidden));
}

/** Returns whether the place is in the title of a closed toggle list that hides other lines. */
export function isInClosedTitle(view: EditorView, place: ResolvedPos): boolean {
  if (!place.parent.isTextblock || !place.parent.type.isInGroup('blockContent') || place.node(-1).childCount < 2)
    return false;
  const lines = view.nodeDOM(place.after());
  return lines instanceof Element && closedToggles(lines).length > 0;
}

/**
 * Extends a selection of several lines that ends with the title of a closed toggle list. Otherwise, cutting or deleting them
 * would leave the hidden lines behind, and copies would lack them. Returns false if no line was added.
 */
export function selectHiddenLines(editor: PageEditorCore): boolean {
  const { prosemirrorState: state, prosemirrorView: view } = editor;
  const { $from, $to } = state.selection;
  if (!view || !(state.selection instanceof TextSelection) || $from.sameParent($to) || $to.nodeAfter) return false;
  if (!isInClosedTitle(view, $to)) return false;
  // The selection ends behind the last hidden block, which can be an image or a table.
  editor.transact((change) => change.setSelection(TextSelection.create(change.doc, $to.end(-1), $from.pos)));
  return true;
}
