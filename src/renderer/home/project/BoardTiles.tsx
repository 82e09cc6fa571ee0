/*
 * Draws a project's boards as a list of linked picture tiles and, for people who may edit, gives
 * each tile a menu. The context menu handlers and the more button both store a board id and an
 * anchor in one state, and a single PointMenu below the list builds its groups from it. Renaming
 * swaps the caption of one tile for a text field, while copying is left to useBoardCopies, whose
 * dialog is rendered last. Changes go out through commands and the component keeps no copy of the
 * list, so a new name or order appears once the boards prop brings it.
 */
import { ArrowLeft, ArrowRight, PencilLine, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { MAX_BOARD_NAME_LENGTH } from '../../../shared/limits.ts';
import { EntryBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { pageLink } from '../../platform/pages/navigation.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import { confirm, type MenuAnchor, type MenuGroup, PointMenu } from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../ui/rowControls.tsx';
import { ProjectPicture } from '../ProjectPicture.tsx';
import styles from './BoardTiles.module.css';
import { moveBoard, renameBoard, trashBoard } from './boardCommands.ts';
import { useBoardCopies } from './useBoardCopies.tsx';

export interface BoardTilesProps {
  /**
   * ProjectPicture takes this same id as boardId, while the ids inside boards are passed on as
   * seed or canvas. Mixing the two up would link to the wrong place.
   */
  projectId: ProjectId;
  boards: readonly BoardCanvasEntry[];
  /**
   * Keyed by board id, with the asset id of the picture as value. A board without an entry gets
   * null as its asset and still has its own id as seed.
   */
  pictures: ReadonlyMap<string, string>;
  canEdit: boolean;
}

export function BoardTiles({ projectId, boards, pictures, canEdit }: BoardTilesProps) {
  const { t } = useTranslation(['common', 'project']);
  // One menu serves all tiles, so opening it on another tile replaces id and anchor together. If
  // the board leaves the list meanwhile, the lookup below finds nothing and PointMenu gets a null
  // anchor and no groups.
  const [menu, setMenu] = useState<{ boardId: string; anchor: MenuAnchor } | null>(null);
  // Reloading the list replaces the board objects while the menu is open.
  const menuBoard = boards.find(({ id }) => id === menu?.boardId);
  // Holds a single board id, so starting to rename a second board ends the first field.
  const [renaming, setRenaming] = useState<string | null>(null);
  const { copiesOf, copyDialog } = useBoardCopies(projectId);

  async function remove({ id, name }: BoardCanvasEntry): Promise<void> {
    const isAgreed = await confirm({
      title: t('project:boards.removeQuestion', { name }),
      message: t('project:boards.removeDetail'),
      confirmLabel: t('project:boards.remove'),
      danger: true,
    });
    if (isAgreed) await trashBoard(projectId, id);
  }

  function groupsFor(board: BoardCanvasEntry): MenuGroup[] {
    // indexOf compares object identity, so the board must come from the current boards array, as
    // menuBoard does. With three boards, position 0 offers only the move by 1, position 1 offers
    // both and position 2 only the move by -1. A single board fails both tests and gets neither.
    const position = boards.indexOf(board);
    const moves = [
      position > 0 && {
        label: t('project:boards.forward'),
        icon: ArrowLeft,
        run: () => void moveBoard(projectId, board.id, -1),
      },
      position < boards.length - 1 && {
        label: t('project:boards.backward'),
        icon: ArrowRight,
        run: () => void moveBoard(projectId, board.id, 1),
      },
    ];
    // A condition that fails leaves false in the entries instead of an entry, here and in moves,
    // so the arrays need no filtering before they are returned.
    return [
      { entries: [{ label: t('boardList.rename'), icon: PencilLine, run: () => setRenaming(board.id) }, ...moves] },
      { entries: copiesOf(board) },
      {
        // The last board of a project cannot be deleted.
        entries: [
          boards.length > 1 && {
            label: t('project:boards.remove'),
            icon: Trash2,
            danger: true,
            run: () => void remove(board),
          },
        ],
      },
    ];
  }

  // Without canEdit the context menu spread receives false, which adds no props, and the more
  // button is left out, so a reader's tile is just a link with a caption.
  return (
    <>
      <ul className={styles.tiles}>
        {boards.map((board) => (
          <EntryBoundary key={board.id} name={board.name}>
            <li
              className={styles.tile}
              data-menu={menu?.boardId === board.id || undefined}
              {...(canEdit && contextMenuHandlers((anchor) => setMenu({ boardId: board.id, anchor })))}
            >
              <a
                className={styles.open}
                href={pageLink('board', { id: projectId, canvas: board.id })}
                aria-label={board.name}
                title={board.name}
                draggable={false}
              >
                <ProjectPicture seed={board.id} assetId={pictures.get(board.id) ?? null} boardId={projectId} />
              </a>
              <div className={styles.caption}>
                {renaming === board.id ? (
                  <InlineName
                    name={board.name}
                    maxLength={MAX_BOARD_NAME_LENGTH}
                    label={t('project:boards.newNameOf', { name: board.name })}
                    onDone={(name) => {
                      // The field closes first, whatever was entered. A null or empty name and an
                      // unchanged one then send no command, so leaving the field untouched costs
                      // nothing.
                      setRenaming(null);
                      if (name && name !== board.name) void renameBoard(projectId, board.id, name);
                    }}
                  />
                ) : (
                  <p>{board.name}</p>
                )}
                {canEdit && (
                  <MoreButton
                    label={t('project:boards.menu', { name: board.name })}
                    isOpen={menu?.boardId === board.id}
                    onOpen={(anchor) => setMenu({ boardId: board.id, anchor })}
                    onClose={() => setMenu(null)}
                  />
                )}
              </div>
            </li>
          </EntryBoundary>
        ))}
      </ul>
      <PointMenu
        anchor={menuBoard ? (menu?.anchor ?? null) : null}
        groups={() => (menuBoard ? groupsFor(menuBoard) : [])}
        onClose={() => setMenu(null)}
      />
      {copyDialog}
    </>
  );
}
