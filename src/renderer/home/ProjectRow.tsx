import { useTranslation } from 'react-i18next';
import { pageLink } from '../platform/pages/navigation.ts';
import { projectRightsOf } from '../project/access/editRights.ts';
import { toggleStar } from '../project/commands/projectCommands.ts';
import { editedAt, kindOf } from '../project/projectItems.ts';
import { resolveBoardThumbnailAssetId } from '../project/records/boardRecord.ts';
import { VisitorMarks } from '../sharing/VisitorMarks.tsx';
import { contextMenuHandlers, MoreButton, StarToggle } from '../ui/rowControls.tsx';
import { timeAgo } from '../ui/timeAgo.ts';
import { BoardKindBadge } from './BoardKindBadge.tsx';
import { ownerLineOf } from './figures/cardFigures.ts';
import { ProjectFigures } from './figures/ProjectFigures.tsx';
import type { ProjectEntryProps } from './ProjectCard.tsx';
import { ProjectNameField } from './ProjectNameField.tsx';
import { ProjectPicture } from './ProjectPicture.tsx';
import styles from './ProjectRow.module.css';

/** A project in the compact list, with the same functions as `ProjectCard`. */
export function ProjectRow({ item, position, count, menuIsOpen, isRenaming, onMenu, onRenamed }: ProjectEntryProps) {
  const { t, i18n } = useTranslation();
  const { board } = item;
  const kind = kindOf(item);
  const { icon: OwnerIcon, text: owner } = ownerLineOf(item);
  return (
    <li
      className={styles.row}
      data-menu={menuIsOpen || undefined}
      aria-posinset={position + 1}
      aria-setsize={count}
      {...contextMenuHandlers(onMenu)}
    >
      <span className={styles.picture}>
        <ProjectPicture seed={board.id} assetId={resolveBoardThumbnailAssetId(board)} boardId={board.id} />
      </span>
      {isRenaming ? (
        <ProjectNameField board={board} onDone={onRenamed} />
      ) : (
        <a className={styles.open} href={pageLink('project', { id: board.id })} data-entry={position} draggable={false}>
          <span title={board.name}>{board.name}</span>
          <BoardKindBadge kind={kind} />
          <span className={styles.figures}>
            <ProjectFigures board={board} />
          </span>
          <VisitorMarks board={board} kind={kind} />
        </a>
      )}
      <span className={styles.owner}>
        <OwnerIcon size={14} strokeWidth={1.6} aria-hidden />
        <span className={styles.ownerName}>{owner}</span>
      </span>
      <span className={styles.time}>{timeAgo(editedAt(board), i18n.language)}</span>
      {projectRightsOf(item).star ? (
        <StarToggle starred={board.starred === true} onToggle={() => void toggleStar(board.id, !!board.starred)} />
      ) : (
        <span />
      )}
      <MoreButton
        label={t('boardList.more', { name: board.name })}
        isOpen={menuIsOpen}
        onOpen={onMenu}
        onClose={() => onMenu(null)}
      />
    </li>
  );
}
