/**
 * Drops a dragged block above the line under the mouse if the mouse is in its upper half, otherwise below it. The editor
 * would compare the letter under the mouse with the middle of the text.
 */
import { createExtension } from '@blocknote/core';
import type { EditorView } from 'prosemirror-view';
import { isInClosedTitle } from '../closedToggles.ts';

export const dropBetweenLines = createExtension(({ editor }) => ({
  key: 'dropBetweenLines',
  mount() {
    const view = editor.prosemirrorView;
    const posAtCoords = view.posAtCoords.bind(view);
    // The drop and the preview of its place both use this method.
    view.posAtCoords = (mouse) => {
      const found = posAtCoords(mouse);
      const slice = view.dragging?.slice;
      const isBlock = slice?.openStart === 0 && slice.content.firstChild?.isBlock;
      return found && isBlock ? { ...found, pos: placeBesideLine(view, found, mouse.top) } : found;
    };
  },
}));

function placeBesideLine(view: EditorView, { pos, inside }: { pos: number; inside: number }, y: number): number {
  const { doc } = view.state;
  const $pos = doc.resolve(pos);
  const start = $pos.parent.isTextblock ? $pos.before() : inside;
  const line = start < 0 ? null : doc.nodeAt(start);
  const element = view.nodeDOM(start);
  // Images in a row are beside each other.
  if (!line?.type.isInGroup('blockContent') || !(element instanceof Element) || element.closest('.sorn-image-row'))
    return pos;
  const { top, bottom } = element.getBoundingClientRect();
  const $line = doc.resolve(start);
  if (y < (top + bottom) / 2) return $line.before();
  const hasLinesBelow = $line.parent.childCount > 1 && !isInClosedTitle(view, doc.resolve(start + 1));
  return hasLinesBelow ? start + line.nodeSize + 1 : $line.after();
}
