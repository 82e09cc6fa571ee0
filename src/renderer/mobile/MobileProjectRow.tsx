import { useTranslation } from 'react-i18next';
import { pageLink } from '../app/pages/navigation.ts';
import { ownerLineOf } from '../home/figures/cardFigures.ts';
import type { ProjectEntryProps } from '../home/ProjectCard.tsx';
import { ProjectNameField } from '../home/ProjectNameField.tsx';
import { ProjectPicture } from '../home/ProjectPicture.tsx';
import { editedAt } from '../home/projectItems.ts';
import { MoreButton } from '../home/rowControls.tsx';
import { timeAgo } from '../home/timeAgo.ts';
import { resolveBoardThumbnailAssetId } from '../project/records/boardRecord.ts';
import styles from './MobileHome.module.css';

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
        <ProjectPicture seed={board.id} assetId={resolveBoardThumbnailAssetId(board)} />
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
