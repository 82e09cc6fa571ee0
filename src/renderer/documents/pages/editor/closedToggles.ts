/** Toggle lists hide the lines in them while they are closed. Edits of the visible lines must not lose or hide text. */
import type { ResolvedPos } from 'prosemirror-model';
import { TextSelection } from 'prosemirror-state';
import type { EditorView } from 'prosemirror-view';
import type { PageEditorCore } from './pageSchema.tsx';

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

/** Opens the closed toggle lists that hide the cursor. Otherwise, the next letters would go into their visible title. */
export function showCursor({ prosemirrorView: view }: PageEditorCore): void {
  openToggles(view?.domAtPos(view.state.selection.head).node);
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
