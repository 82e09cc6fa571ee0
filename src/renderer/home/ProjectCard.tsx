import { useTranslation } from 'react-i18next';
import { pageLink } from '../platform/pages/navigation.ts';
import { projectRightsOf } from '../project/access/editRights.ts';
import { toggleStar } from '../project/commands/projectCommands.ts';
import { editedAt, kindOf, type ProjectItem } from '../project/projectItems.ts';
import { resolveBoardThumbnailAssetId } from '../project/records/boardRecord.ts';
import { VisitorMarks } from '../sharing/VisitorMarks.tsx';
import styles from '../ui/card.module.css';
import type { MenuAnchor } from '../ui/index.ts';
import { contextMenuHandlers, MoreButton, StarToggle } from '../ui/rowControls.tsx';
import { timeAgo } from '../ui/timeAgo.ts';
import { BoardKindBadge } from './BoardKindBadge.tsx';
import { ProjectFigures } from './figures/ProjectFigures.tsx';
import { ProjectNameField } from './ProjectNameField.tsx';
import { ProjectPicture } from './ProjectPicture.tsx';

export interface ProjectEntryProps {
  item: ProjectItem;
  /** The position in the whole list, for screen readers. */
  position: number;
  count: number;
  menuIsOpen: boolean;
  isRenaming: boolean;
  onMenu: (anchor: MenuAnchor | null) => void;
  onRenamed: () => void;
}

export function ProjectCard({ item, position, count, menuIsOpen, isRenaming, onMenu, onRenamed }: ProjectEntryProps) {
  const { t, i18n } = useTranslation();
  const { board } = item;
  const kind = kindOf(item);
  return (
    <li
      className={styles.card}
      data-menu={menuIsOpen || undefined}
      aria-posinset={position + 1}
      aria-setsize={count}
      {...contextMenuHandlers(onMenu)}
    >
      <a
        className={styles.open}
        href={pageLink('project', { id: board.id })}
        aria-label={board.name}
        title={board.name}
        data-entry={position}
        draggable={false}
      >
        <ProjectPicture seed={board.id} assetId={resolveBoardThumbnailAssetId(board)} boardId={board.id} />
      </a>
      <div className={styles.controls}>
        {projectRightsOf(item).star && (
          <StarToggle starred={board.starred === true} onToggle={() => void toggleStar(board.id, !!board.starred)} />
        )}
        <MoreButton
          label={t('boardList.more', { name: board.name })}
          isOpen={menuIsOpen}
          onOpen={onMenu}
          onClose={() => onMenu(null)}
        />
      </div>
      {isRenaming ? <ProjectNameField board={board} onDone={onRenamed} /> : <p className={styles.name}>{board.name}</p>}
      <p className={styles.detail}>
        <BoardKindBadge kind={kind} />
        <span className={styles.time}>{timeAgo(editedAt(board), i18n.language)}</span>
        <ProjectFigures board={board} />
        <VisitorMarks board={board} kind={kind} />
      </p>
    </li>
  );
}
