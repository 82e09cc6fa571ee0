import { ChartGantt, ChevronDown, Download, Ellipsis, LayoutList, PencilLine, Plus, UserRoundPlus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { openFrameExport } from '../../board/frames/frameExportState.ts';
import { BoardParticipants } from '../../board/people/BoardParticipants.tsx';
import { HelpTip } from '../../home/help/HelpTip.tsx';
import { ProjectNameField } from '../../home/ProjectNameField.tsx';
import { createBoard } from '../../home/project/boardCommands.ts';
import { useBoardCopies } from '../../home/project/useBoardCopies.tsx';
import { openPage, pageLink } from '../../platform/pages/navigation.ts';
import { projectRightsOf, useCanEditProjectItems } from '../../project/access/editRights.ts';
import { projects } from '../../project/index.ts';
import { kindOf } from '../../project/projectItems.ts';
import { isConflict } from '../../project/saving/privateBody.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { canvasLists } from '../../project/state/canvasLists.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import type { BoardReview } from '../../sharing/reviews/boardReview.ts';
import { ReviewsButton } from '../../sharing/reviews/ReviewsButton.tsx';
import { openShareDialog } from '../../sharing/shareDialogState.ts';
import { ActionMenu, Button, IconButton, useIsPhone } from '../../ui/index.ts';
import styles from './BoardBar.module.css';
import { SaveConflict } from './SaveConflict.tsx';
import { SaveState } from './SaveState.tsx';
import { SharingEnded } from './SharingEnded.tsx';

interface BoardBarProps {
  session: BoardSession;
  canvas: BoardCanvasCore;
  review: BoardReview | null;
}

/** The bar above a board: its name, save state and people, and the buttons for planning, export and sharing. */
export function BoardBar({ session, canvas, review }: BoardBarProps) {
  const { t } = useTranslation(['common', 'project', 'canvas', 'phone']);
  const { boardId, canvasId } = session;
  const canvases = useStore(canvasLists, (lists) => memberOf(lists, boardId)) ?? [];
  const project = useStore(projects.store, (state) => findBoard(state.projects, boardId)?.board);
  const name = project?.name ?? session.projectName();
  const kind = useStore(projects.store, (state) => {
    const place = findBoard(state.projects, boardId);
    return place && kindOf({ board: place.board, folder: place.project });
  });
  const canRename = useStore(projects.store, (state) => {
    const place = findBoard(state.projects, boardId);
    return place !== null && projectRightsOf({ board: place.board, folder: place.project }).rename;
  });
  const canEditItems = useCanEditProjectItems(boardId);
  const isInConflict = useStore(session.saving, isConflict);
  const current = canvases.find(({ id }) => id === canvasId);
  const shownName = canvases.length > 1 ? current?.name : name;
  const [isRenaming, setRenaming] = useState(false);
  const { copiesOf, copyDialog } = useBoardCopies(boardId);
  const isPhone = useIsPhone();
  const share = () => openShareDialog({ kind: 'project', boardId });
  const canShare = kind !== null && kind !== 'local';

  return (
    <div className={styles.bar}>
      <div className={styles.place}>
        {isRenaming && project && <ProjectNameField board={project} onDone={() => setRenaming(false)} />}
        {canvases.length > 1 && !isRenaming && (
          <a href={pageLink('project', { id: boardId })} className={styles.project} title={name}>
            {name}
          </a>
        )}
        <ActionMenu
          align="start"
          groups={() => [
            {
              entries: canvases.map(({ id, name: label }) => ({
                label,
                checked: id === canvasId,
                run: () => openPage('board', { id: boardId, canvas: id }),
              })),
            },
            {
              entries: [
                canEditItems && {
                  label: t('project:boards.create'),
                  icon: Plus,
                  run: () => void createBoard(boardId),
                },
                kind !== null &&
                  kind !== 'local' && {
                    label: t('project:boards.overview'),
                    icon: LayoutList,
                    run: () => openPage('project', { id: boardId }),
                  },
                canRename && {
                  label: t('project:boards.renameProject'),
                  icon: PencilLine,
                  // Wait until the menu has closed, because it then moves the focus back to its button.
                  run: () => setTimeout(() => setRenaming(true)),
                },
              ],
            },
            { entries: current ? copiesOf(current) : [] },
          ]}
        >
          <button
            data-covered={(isRenaming && canvases.length <= 1) || undefined}
            type="button"
            className={styles.board}
            aria-label={t('project:boards.choose')}
          >
            <span title={shownName}>{shownName}</span>
            <ChevronDown size={14} strokeWidth={1.6} aria-hidden />
          </button>
        </ActionMenu>
        <SaveState session={session} />
        {copyDialog}
      </div>
      {!isInConflict && !isPhone && <HelpTip surface="board" />}
      <SaveConflict session={session} />
      {session.people && kind !== 'own' && !isInConflict && <SharingEnded people={session.people} session={session} />}
      <div className={styles.together}>
        {session.people && <BoardParticipants people={session.people} />}
        {review && <ReviewsButton review={review} />}
        {isPhone ? (
          <ActionMenu
            groups={() => [
              {
                entries: [
                  canShare && { label: t('actions.share'), icon: UserRoundPlus, run: share },
                  {
                    label: t('common:pages.planning'),
                    icon: ChartGantt,
                    run: () => openPage('planning', { id: boardId, canvas: canvasId }),
                  },
                  { label: t('canvas:frameExport.export'), icon: Download, run: () => openFrameExport(canvas) },
                ],
              },
            ]}
          >
            <IconButton icon={Ellipsis} label={t('phone:board.more')} />
          </ActionMenu>
        ) : (
          <>
            <IconButton
              icon={ChartGantt}
              label={t('common:pages.planning')}
              onClick={() => openPage('planning', { id: boardId, canvas: canvasId })}
            />
            <Button icon={Download} onClick={() => openFrameExport(canvas)}>
              {t('canvas:frameExport.export')}
            </Button>
            {canShare && (
              <Button icon={UserRoundPlus} onClick={share}>
                {t('actions.share')}
              </Button>
            )}
          </>
        )}
      </div>
    </div>
  );
}
