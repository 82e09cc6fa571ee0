/**
 * A virtualized list whose rows can be opened, selected, dragged and renamed. It only renders rows near the visible
 * part.
 */
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { matchesShortcut } from '../../board/keyboard/shortcuts.ts';
import type { MenuAnchor } from '../../ui/index.ts';
import { useUnchangedWhileRenaming } from '../../ui/renaming.ts';
import { contextMenuHandlers, MoreButton } from '../../ui/rowControls.tsx';
import { useDeleteKey } from '../../ui/useDeleteKey.ts';
import { useListWindow } from '../../ui/windowing.ts';
import styles from './LibraryRows.module.css';
import type { FileSelection } from './useFileSelection.ts';

const SHAPE = { height: 52, gap: 0 };

export interface LibraryRow {
  id: string;
  name: string;
}

export interface LibraryRowsProps<Row extends LibraryRow> {
  label: string;
  rows: readonly Row[];
  scroller: HTMLElement | null;
  selection: FileSelection<Row>;
  pictureOf: (row: Row) => ReactNode;
  /** The tooltip of a row. Defaults to its name. */
  titleOf?: (row: Row) => string;
  detailsOf: (row: Row) => readonly (string | false)[];
  /** Replaces the name of a row while it is being renamed. */
  nameFieldOf?: (row: Row) => ReactNode;
  menuLabelOf: (row: Row) => string;
  menuOf: string | null;
  onMenu: (menu: { file: Row; anchor: MenuAnchor } | null) => void;
  onOpen: (row: Row) => void;
  onDrag: (dragged: readonly Row[], transfer: DataTransfer) => void;
  onRename?: ((row: Row) => void) | undefined;
  onRemove?: ((rows: readonly Row[]) => void) | undefined;
  /** Called with the rows that are rendered. */
  onDrawn?: (rows: readonly Row[]) => void;
}

export function LibraryRows<Row extends LibraryRow>(props: LibraryRowsProps<Row>) {
  const { scroller, selection, menuOf, onDrawn } = props;
  const rows = useUnchangedWhileRenaming(props.rows);
  const list = useRef<HTMLUListElement>(null);
  const drawn = useListWindow(scroller, list, SHAPE, rows.length);
  const visible = rows.slice(drawn.from, drawn.to);
  const [focused, setFocused] = useState<number | null>(null);
  const focusedId = useRef<string | null>(null);
  const previousRows = useRef(rows);
  const deleteKey = useDeleteKey();
  /** A removed row loses the focus without an event. Without this, the next arrow key or Delete would do nothing. */
  useLayoutEffect(() => {
    const before = previousRows.current;
    if (before === rows) return;
    previousRows.current = rows;
    const position = before.findIndex(({ id }) => id === focusedId.current);
    if (position < 0 || document.activeElement !== document.body) return;
    const left = new Map(rows.map(({ id }, index) => [id, index]));
    const nearest = [...before.slice(position), ...before.slice(0, position).reverse()].find(({ id }) => left.has(id));
    // The row can also be scrolled out of the rendered part.
    if (!nearest || nearest.id === focusedId.current) return;
    focusedId.current = null;
    deleteKey.block();
    focusRow(left.get(nearest.id) ?? 0, false);
  });
  useLayoutEffect(() => {
    onDrawn?.(visible);
    // A row that is not rendered yet is scrolled into view first and focused afterwards.
    const row = focused === null ? null : list.current?.querySelector<HTMLElement>(`[data-entry="${focused}"]`);
    row?.focus({ preventScroll: true });
    if (row) setFocused(null);
  });

  function focusRow(position: number, isRange: boolean): void {
    // The selection moves with the focus. Otherwise, Delete would remove another file than the highlighted one.
    if (rows[position]) selection.press(rows[position], { isRange, isToggle: false });
    drawn.showEntry(position);
    setFocused(position);
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const position = Number((event.target as HTMLElement).dataset.entry ?? Number.NaN);
    const row = rows[position];
    if (row && matchesShortcut(event.nativeEvent, 'Mod+A')) {
      selection.selectAll();
      event.preventDefault();
      // Otherwise, the board beside the list selects all of its items.
      event.stopPropagation();
      return;
    }
    if (!row || event.ctrlKey || event.metaKey || event.altKey) return;
    // A row that the user has just deselected still has the focus.
    const chosen = selection.files.length > 0 ? selection.files : [row];
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      focusRow(Math.min(Math.max(position + step, 0), rows.length - 1), event.shiftKey);
    } else if (event.key === ' ') selection.press(row, { isRange: event.shiftKey, isToggle: true });
    else if (event.key === 'Enter') {
      // A held key is repeated, and other programs would open the file again each time.
      if (!event.repeat) props.onOpen(row);
    } else if (event.key === 'F2' && props.onRename && chosen.length === 1) props.onRename(chosen[0] ?? row);
    else if (event.key === 'Delete' && props.onRemove) {
      if (!deleteKey.isBlocked(event)) props.onRemove(chosen);
    } else if (event.key === 'Escape' && selection.files.length) selection.clear();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <ul
      ref={list}
      className={styles.list}
      aria-label={props.label}
      style={{ height: drawn.height, paddingTop: drawn.offset }}
      onKeyDown={onKeyDown}
      onFocus={({ target }) => {
        const entry = target.closest('li')?.querySelector<HTMLElement>('[data-entry]');
        focusedId.current = rows[Number(entry?.dataset.entry)]?.id ?? null;
      }}
      onBlur={() => {
        focusedId.current = null;
      }}
    >
      {visible.map((row, index) => {
        const isSelected = selection.has(row.id);
        const openMenu = (anchor: MenuAnchor) => {
          // The next key after the menu is for its row.
          if (!isSelected && selection.files.length > 0) selection.press(row, { isRange: false, isToggle: false });
          props.onMenu({ file: row, anchor });
        };
        const nameField = props.nameFieldOf?.(row);
        const title = props.titleOf?.(row) ?? row.name;
        return (
          <li
            key={row.id}
            className={styles.row}
            data-selected={isSelected || undefined}
            {...(!nameField && contextMenuHandlers(openMenu))}
          >
            {nameField || (
              <button
                type="button"
                className={styles.file}
                data-entry={drawn.from + index}
                aria-pressed={isSelected}
                draggable
                onDragStart={({ dataTransfer }) => props.onDrag(isSelected ? selection.files : [row], dataTransfer)}
                onClick={(event) =>
                  selection.press(row, { isRange: event.shiftKey, isToggle: event.ctrlKey || event.metaKey })
                }
                onDoubleClick={() => props.onOpen(row)}
              >
                <span className={styles.picture}>{props.pictureOf(row)}</span>
                <span className={styles.facts}>
                  <span title={title}>{title}</span>
                  <span className={styles.details}>{props.detailsOf(row).filter(Boolean).join(' · ')}</span>
                </span>
              </button>
            )}
            <MoreButton
              label={props.menuLabelOf(row)}
              isOpen={menuOf === row.id}
              onOpen={openMenu}
              onClose={() => props.onMenu(null)}
            />
          </li>
        );
      })}
    </ul>
  );
}
