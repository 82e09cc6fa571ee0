/** Lets the user change the height of a table row by dragging its lower edge. */
import { createExtension } from '@blocknote/core';
import { Plugin, PluginKey } from 'prosemirror-state';
import { Decoration, DecorationSet, type EditorView } from 'prosemirror-view';
import {
  clampRowHeight,
  PAGE_ROW_HEIGHTS_PROP,
  parseRowHeights,
  serializeRowHeights,
} from '../../../../../shared/pages/pageRowHeights.ts';

/** The distance from an edge within which it can be dragged, in pixels. */
const HIT_MARGIN = 4;

export interface TableRowPlace {
  /** The document position before the table. */
  tablePosition: number;
  rowIndex: number;
}

interface Resizing extends TableRowPlace {
  /** The new height while the edge is dragged. */
  height: number | null;
}

const resizingKey = new PluginKey<Resizing | null>('rowResizing');

export const rowResizing = createExtension(() => ({
  key: 'rowResizing',
  prosemirrorPlugins: [
    new Plugin<Resizing | null>({
      key: resizingKey,
      state: {
        init: () => null,
        apply: (change, before) => (change.getMeta(resizingKey) !== undefined ? change.getMeta(resizingKey) : before),
      },
      props: {
        attributes: (state): Record<string, string> =>
          resizingKey.getState(state) ? { class: 'sorn-resizes-row' } : {},
        decorations(state) {
          const resizing = resizingKey.getState(state);
          const table = resizing && state.doc.nodeAt(resizing.tablePosition);
          if (!resizing || table?.type.name !== 'table' || resizing.rowIndex >= table.childCount) return null;
          const from = state.doc.resolve(resizing.tablePosition + 1).posAtIndex(resizing.rowIndex);
          const style = resizing.height === null ? '' : `height: ${resizing.height}px`;
          const to = from + table.child(resizing.rowIndex).nodeSize;
          return DecorationSet.create(state.doc, [Decoration.node(from, to, { class: 'sorn-resized-row', style })]);
        },
        handleDOMEvents: {
          mousemove(view, event) {
            const before = resizingKey.getState(view.state) ?? null;
            if (event.buttons !== 0 || before?.height) return false;
            const target = view.editable ? rowResizeTarget(view, event) : null;
            const isSame = before?.tablePosition === target?.tablePosition && before?.rowIndex === target?.rowIndex;
            if (!isSame) show(view, target && { ...target, height: null });
            return false;
          },
          mouseleave(view) {
            const resizing = resizingKey.getState(view.state);
            if (resizing && resizing.height === null) show(view, null);
            return false;
          },
          mousedown(view, event) {
            const target = resizingKey.getState(view.state);
            if (!target || event.button !== 0) return false;
            event.preventDefault();
            dragEdge(view, target, event.clientY);
            return true;
          },
        },
      },
    }),
  ],
}));

function show(view: EditorView, resizing: Resizing | null): void {
  view.dispatch(view.state.tr.setMeta(resizingKey, resizing));
}

function dragEdge(view: EditorView, target: TableRowPlace, startY: number): void {
  const row = rowElement(view, target);
  if (!row) return;
  const start = row.offsetHeight;
  // The zoom of the page: window pixels for each page pixel.
  const zoom = row.getBoundingClientRect().height / start || 1;
  const heightAt = ({ clientY }: MouseEvent) => clampRowHeight(start + (clientY - startY) / zoom);
  const onMove = (event: MouseEvent) => show(view, { ...target, height: heightAt(event) });
  const onUp = (event: MouseEvent) => {
    removeEventListener('mousemove', onMove);
    const { tablePosition, rowIndex } = target;
    const table = view.state.doc.nodeAt(tablePosition);
    const change = view.state.tr.setMeta(resizingKey, null);
    if (table?.type.name === 'table' && event.clientY !== startY) {
      const heights = parseRowHeights(table.attrs[PAGE_ROW_HEIGHTS_PROP]);
      while (heights.length <= rowIndex) heights.push(null);
      heights[rowIndex] = heightAt(event);
      change.setNodeAttribute(tablePosition, PAGE_ROW_HEIGHTS_PROP, serializeRowHeights(heights));
    }
    view.dispatch(change);
  };
  addEventListener('mousemove', onMove);
  addEventListener('mouseup', onUp, { once: true });
}

function rowElement(view: EditorView, { tablePosition, rowIndex }: TableRowPlace): HTMLElement | null {
  const row = view.nodeDOM(view.state.doc.resolve(tablePosition + 1).posAtIndex(rowIndex));
  return row instanceof HTMLElement ? row : null;
}

/** Returns the first row of a cell and the number of rows that it covers. */
export function cellRowInfo(view: EditorView, cell: Element): (TableRowPlace & { rowSpan: number }) | null {
  try {
    const place = view.state.doc.resolve(view.posAtDOM(cell, 0));
    for (let depth = place.depth; depth > 1; depth -= 1) {
      if (place.node(depth).type.spec.tableRole !== 'row') continue;
      if (place.node(depth - 1).type.name !== 'table') return null;
      const rowSpan = Math.max(1, Number(place.node(depth + 1).attrs.rowspan) || 1);
      return { tablePosition: place.before(depth - 1), rowIndex: place.index(depth - 1), rowSpan };
    }
    return null;
  } catch {
    return null; // The cell is no longer part of the document.
  }
}

/** Returns the row whose lower edge is under the pointer. */
export function rowResizeTarget(view: EditorView, { target, clientY }: MouseEvent): TableRowPlace | null {
  const cell = target instanceof Element ? target.closest('td, th') : null;
  const info = cell && view.dom.contains(cell) ? cellRowInfo(view, cell) : null;
  if (!cell || !info) return null;
  const { tablePosition, rowIndex, rowSpan } = info;
  const { top, bottom } = cell.getBoundingClientRect();
  if (Math.abs(clientY - bottom) <= HIT_MARGIN) return { tablePosition, rowIndex: rowIndex + rowSpan - 1 };
  const isBelowTop = clientY - top <= HIT_MARGIN;
  return isBelowTop && rowIndex > 0 ? { tablePosition, rowIndex: rowIndex - 1 } : null;
}
