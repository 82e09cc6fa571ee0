/** Toggle lists hide the lines in them while they are closed. Edits of the visible lines must not lose or hide text. */
import { createExtension } from '@blocknote/core';
import type { ResolvedPos } from 'prosemirror-model';
import { Plugin, TextSelection } from 'prosemirror-state';
import type { EditorView } from 'prosemirror-view';
import type { PageEditorCore } from './pageSchema.tsx';

/**
 * Keeps the cursor out of hidden lines, where the user would not see what is typed, pasted or undone. An edit in a hidden line
 * opens its toggle list. If the user closes the list, the cursor moves to its title.
 */
export const cursorInToggles = createExtension(({ editor }) => ({
  key: 'cursorInToggles',
  prosemirrorPlugins: [
    new Plugin({
      view: () => ({
        update(view) {
          if (view.editable) for (const button of togglesOfSelection(view)) button.click();
        },
      }),
    }),
  ],
  mount({ dom, signal }) {
    const onClick = ({ target }: MouseEvent) => {
      const button = target instanceof Element && target.closest<HTMLElement>('.bn-toggle-button');
      if (!button || !togglesOfSelection(editor.prosemirrorView).includes(button)) return;
      editor.setTextCursorPosition(button.closest('[data-id]')?.getAttribute('data-id') ?? '', 'end');
    };
    dom.addEventListener('click', onClick, { signal });
  },
}));

/** Returns the buttons of the closed toggle lists that hide the whole selection. */
function togglesOfSelection(view: EditorView): HTMLElement[] {
  const { $from, to } = view.state.selection;
  return closedToggles(view.domAtPos($from.start($from.sharedDepth(to))).node);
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
