import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import type { ProjectId } from '../../shared/ids.ts';
import { EntryBoundary } from '../platform/errors/ErrorBoundary.tsx';
import { projectRightsOf } from '../project/access/editRights.ts';
import { trashProject } from '../project/commands/projectCommands.ts';
import type { ProjectItem } from '../project/projectItems.ts';
import { type MenuAnchor, PointMenu } from '../ui/index.ts';
import { useDeleteKey } from '../ui/useDeleteKey.ts';
import { gridStyle, useListWindow } from '../ui/windowing.ts';
import { ProjectCard, type ProjectEntryProps } from './ProjectCard.tsx';
import styles from './ProjectList.module.css';
import { ProjectRow } from './ProjectRow.tsx';
import { useProjectMenu } from './projectMenu.tsx';

export type ListLayout = 'grid' | 'rows';

export const CARD_SHAPE = { height: 218, minWidth: 208 } as const;
const SHAPES = {
  grid: { ...CARD_SHAPE, gap: 20 },
  rows: { height: 52, gap: 2 },
} as const;
const ENTRIES = { grid: ProjectCard, rows: ProjectRow } as const satisfies Record<
  ListLayout,
  (props: ProjectEntryProps) => React.JSX.Element
>;

export interface ProjectListProps {
  items: readonly ProjectItem[];
  layout: ListLayout;
  label: string;
  /** The scroll container. The list itself has the full height of all entries. */
  scroller: HTMLElement | null;
}

export function ProjectList({ items, layout, label, scroller }: ProjectListProps) {
  const list = useRef<HTMLUListElement>(null);
  const drawn = useListWindow(scroller, list, SHAPES[layout], items.length);
  const [menu, setMenu] = useState<{ boardId: ProjectId; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  /** The project that gets the focus as soon as its entry is rendered. Its position can change until then. */
  const [wanted, setWanted] = useState<ProjectId | null>(null);
  const deleteKey = useDeleteKey();
  const latestItems = useRef(items);
  latestItems.current = items;
  /** The projects whose deletion hasn't finished yet. */
  const trashing = useRef(new Set<ProjectId>());
  const { groupsFor, dialogs } = useProjectMenu({ rename: setRenaming, onCopied: focusCopy });
  const menuItem = menu && items.find(({ board }) => board.id === menu.boardId);
  const Entry = ENTRIES[layout];

  /** Entries outside the visible part are rendered first and then focused. */
  useLayoutEffect(() => {
    if (wanted === null) return;
    const position = items.findIndex(({ board }) => board.id === wanted);
    if (position >= 0) drawn.showEntry(position);
    const entry = list.current?.querySelector<HTMLElement>(`[data-entry="${position}"]`);
    entry?.focus({ preventScroll: true });
    if (entry || position < 0) setWanted(null);
  });

  /** Otherwise, F2 after "Duplicate" would rename the original. */
  function focusCopy(boardId: ProjectId, copyId: ProjectId): void {
    const { activeElement: active } = document;
    const entry = active?.matches('a, button') && active.closest('li')?.querySelector<HTMLElement>('[data-entry]');
    const isOnOriginal = entry && latestItems.current[Number(entry.dataset.entry)]?.board.id === boardId;
    if (active === document.body || isOnOriginal) setWanted(copyId);
  }

  async function trash({ board: { id } }: ProjectItem, position: number): Promise<void> {
    const neighbors = [...items.slice(position + 1), ...items.slice(0, position).reverse()];
    trashing.current.add(id);
    await trashProject(id);
    trashing.current.delete(id);
    // The focus is lost with the entry. If it is elsewhere, the user has moved it, and the next key is meant for that.
    if (document.activeElement !== document.body) return;
    const isListed = (item: ProjectItem) => latestItems.current.some(({ board }) => board.id === item.board.id);
    deleteKey.block();
    setWanted(neighbors.find(isListed)?.board.id ?? null);
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const position = Number((event.target as HTMLElement).dataset.entry ?? Number.NaN);
    const item = items[position];
    if (!item || event.ctrlKey || event.metaKey || event.altKey) return;
    const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: drawn.columns, ArrowUp: -drawn.columns }[event.key];
    const rights = projectRightsOf(item);
    if (step) {
      const next = items[Math.min(Math.max(position + step, 0), items.length - 1)];
      setWanted(next?.board.id ?? null);
    } else if (event.key === 'F2' && rights.rename) setRenaming(item.board.id);
    else if (event.key === 'Delete' && rights.trash) {
      if (deleteKey.isBlocked(event) || trashing.current.has(item.board.id)) return;
      void trash(item, position);
    } else return;
    event.preventDefault();
  }

  return (
    <>
      <ul
        ref={list}
        className={styles.list}
        data-layout={layout}
        aria-label={label}
        style={gridStyle(drawn, SHAPES[layout])}
        onKeyDown={onKeyDown}
      >
        {items.slice(drawn.from, drawn.to).map((item, offset) => (
          <EntryBoundary key={item.board.id} name={item.board.name}>
            <Entry
              item={item}
              position={drawn.from + offset}
              count={items.length}
              menuIsOpen={menu?.boardId === item.board.id}
              isRenaming={renaming === item.board.id}
              onMenu={(anchor) => setMenu(anchor && { boardId: item.board.id, anchor })}
              onRenamed={() => setRenaming(null)}
            />
          </EntryBoundary>
        ))}
      </ul>
      <PointMenu
        anchor={menuItem ? (menu?.anchor ?? null) : null}
        groups={() => (menuItem ? groupsFor(menuItem) : [])}
        onClose={() => setMenu(null)}
      />
      {dialogs}
    </>
  );
}
