/**
 * Extends the selection from a photo or another block without text to further blocks, with Shift and a click or an arrow key. The
 * editor would select only the other block.
 */
import { createExtension } from '@blocknote/core';
import type { ResolvedPos } from 'prosemirror-model';
import { NodeSelection, Plugin, Selection } from 'prosemirror-state';
import { Decoration, DecorationSet, type EditorView } from 'prosemirror-view';
import { isBetweenBlocks } from '../cursorBetweenBlocks.ts';

export const selectSeveralBlocks = createExtension(() => {
  /** The block where the selection began, and the last one that was added to it. Only valid for `selection`. */
  let extended: { selection: Selection; anchor: number; head: number } | null = null;

  function ends({ state: { selection } }: EditorView): { anchor: number; head: number } | null {
    if (extended && selection.eq(extended.selection)) return extended;
    if (!(selection instanceof NodeSelection) || selection.node.isInline) return null;
    return { anchor: selection.from, head: startOfBlock(selection.$from) };
  }

  /** Selects everything between two blocks, whose positions are given. */
  function select(view: EditorView, anchor: number, head: number): void {
    const { doc, tr: change } = view.state;
    const [first, last] = [Math.min(anchor, head), Math.max(anchor, head)];
    const range = doc
      .resolve(first + 1)
      .blockRange(doc.resolve(last + 1), (node) => node.type.isInGroup('childContainer'));
    if (!range) return;
    // Don't check whether the range has only one block: an image can be indented below the other one.
    const isFirst = startOfBlock(doc.resolve(anchor)) === head;
    const selection = isFirst
      ? NodeSelection.create(doc, anchor)
      : Selection.fromJSON(doc, { type: 'multiple-node', anchor: range.start, head: range.end });
    extended = { selection, anchor, head };
    view.dispatch(change.setSelection(selection).scrollIntoView());
  }

  return {
    key: 'selectSeveralBlocks',
    prosemirrorPlugins: [
      new Plugin({
        props: {
          decorations: ({ selection, doc }) => {
            if (!hasSeveralBlocks(selection)) return null;
            const marks: Decoration[] = [];
            doc.nodesBetween(selection.from, selection.to, (node, start, parent) => {
              if (parent !== selection.$from.parent) return true;
              marks.push(Decoration.node(start, start + node.nodeSize, { class: 'sorn-selected-block' }));
              return false;
            });
            return DecorationSet.create(doc, marks);
          },
          handleKeyDown(view, { key, shiftKey, ctrlKey, metaKey, altKey }) {
            const isForward = key === 'ArrowDown' || key === 'ArrowRight';
            if (!shiftKey || ctrlKey || metaKey || altKey || !(isForward || /^Arrow(Up|Left)$/.test(key))) return false;
            const { anchor, head } = ends(view) ?? {};
            if (anchor === undefined || head === undefined) return false;
            const next = neighborOf(view.state.doc.resolve(head), isForward);
            if (next !== null) select(view, anchor, next);
            return true;
          },
          handleDOMEvents: {
            mousedown(view, event) {
              const from = event.shiftKey && event.button === 0 && ends(view);
              const image = event.target instanceof Element && event.target.closest('[data-content-type=image]');
              if (!from || !image) return false;
              event.preventDefault();
              select(view, from.anchor, startOfBlock(view.state.doc.resolve(view.posAtDOM(image, 0))));
              return true;
            },
          },
        },
      }),
    ],
  };
});

/** The editor selects either a block or its content. */
const startOfBlock = (place: ResolvedPos): number => (isBetweenBlocks(place) ? place.pos : place.before());

/** Returns whether whole blocks are selected. The editor has a type for this, but doesn't export it. */
export function hasSeveralBlocks(selection: Selection): boolean {
  return !selection.empty && !(selection instanceof NodeSelection) && isBetweenBlocks(selection.$from);
}

/** Returns the position of the next or previous block in the same list. */
function neighborOf(place: ResolvedPos, isForward: boolean): number | null {
  const { nodeAfter, nodeBefore, pos } = place;
  if (!isForward) return nodeBefore && pos - nodeBefore.nodeSize;
  const next = pos + (nodeAfter?.nodeSize ?? 0);
  return place.doc.resolve(next).nodeAfter && next;
}
