/*
 * Renders one project as a list item with its picture, its name, the time of the last edit, the
 * owner line and a menu button. The row keeps no state of its own: the parent decides through
 * props whether the menu is open and whether the name is being edited, and learns of changes
 * through the callbacks.
 */
import { useTranslation } from 'react-i18next';
import { pageLink } from '../../platform/pages/navigation.ts';
import { editedAt } from '../../project/projectItems.ts';
import { resolveBoardThumbnailAssetId } from '../../project/records/boardRecord.ts';
import { MoreButton } from '../../ui/rowControls.tsx';
import { timeAgo } from '../../ui/timeAgo.ts';
import { ownerLineOf } from '../figures/cardFigures.ts';
import type { ProjectEntryProps } from '../ProjectCard.tsx';
import { ProjectNameField } from '../ProjectNameField.tsx';
import { ProjectPicture } from '../ProjectPicture.tsx';
import styles from './MobileHome.module.css';

/**
 * The name field replaces the link while isRenaming is set, so a tap on the name cannot open the
 * project then. Closing the menu is reported as onMenu(null).
 */
export function MobileProjectRow({
  item,
  menuIsOpen,
  isRenaming,
  onMenu,
  onRenamed,
}: Omit<ProjectEntryProps, 'position' | 'count'>) {
  const { t, i18n } = useTranslation();
  const { board } = item;
  return (
    <li className={styles.row}>
      <span className={styles.picture}>
        <ProjectPicture seed={board.id} assetId={resolveBoardThumbnailAssetId(board)} boardId={board.id} />
      </span>
      <div className={styles.words}>
        {isRenaming ? (
          <ProjectNameField board={board} onDone={onRenamed} />
        ) : (
          <a href={pageLink('project', { id: board.id })}>{board.name}</a>
        )}
        <p>
          {timeAgo(editedAt(board), i18n.language)} · {ownerLineOf(item).text}
        </p>
      </div>
      <MoreButton
        label={t('boardList.more', { name: board.name })}
        isOpen={menuIsOpen}
        onOpen={onMenu}
        onClose={() => onMenu(null)}
      />
    </li>
  );
}
