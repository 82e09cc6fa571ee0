import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import type { ProjectId } from '../../shared/ids.ts';
import { projectRightsOf } from '../project/access/editRights.ts';
import { trashProject } from '../project/commands/projectCommands.ts';
import type { ProjectItem } from '../project/projectItems.ts';
import { type MenuAnchor, PointMenu } from '../ui/index.ts';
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
  const [focused, setFocused] = useState<number | null>(null);
  /** The projects whose deletion hasn't finished yet. */
  const trashing = useRef(new Set<ProjectId>());
  const { groupsFor, dialogs } = useProjectMenu({ rename: setRenaming });
  const menuItem = menu && items.find(({ board }) => board.id === menu.boardId);
  const Entry = ENTRIES[layout];

  /** Entries outside the visible part are rendered first and then focused. */
  useLayoutEffect(() => {
    if (focused === null) return;
    const entry = list.current?.querySelector<HTMLElement>(`[data-entry="${focused}"]`);
    entry?.focus({ preventScroll: true });
    if (entry) setFocused(null);
  });

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const position = Number((event.target as HTMLElement).dataset.entry ?? Number.NaN);
    const item = items[position];
    if (!item || event.ctrlKey || event.metaKey || event.altKey) return;
    const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: drawn.columns, ArrowUp: -drawn.columns }[event.key];
    const rights = projectRightsOf(item);
    if (step) {
      const next = Math.min(Math.max(position + step, 0), items.length - 1);
      drawn.showEntry(next);
      setFocused(next);
    } else if (event.key === 'F2' && rights.rename) setRenaming(item.board.id);
    else if (event.key === 'Delete' && rights.trash) {
      const { id } = item.board;
      // A held key would also trash the next project, which gets the focus afterwards.
      if (event.repeat || trashing.current.has(id)) return;
      trashing.current.add(id);
      void trashProject(id).then(() => {
        trashing.current.delete(id);
        // The user may be typing in a field by now, for example to search.
        const active = document.activeElement;
        if (active === document.body || active?.matches('[data-entry]'))
          setFocused(Math.min(position, items.length - 2));
      });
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
          <Entry
            key={item.board.id}
            item={item}
            position={drawn.from + offset}
            count={items.length}
            menuIsOpen={menu?.boardId === item.board.id}
            isRenaming={renaming === item.board.id}
            onMenu={(anchor) => setMenu(anchor && { boardId: item.board.id, anchor })}
            onRenamed={() => setRenaming(null)}
          />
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
