import { Check } from 'lucide-react';
import { type MouseEvent, memo } from 'react';
import { useTranslation } from 'react-i18next';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import card from '../../ui/card.module.css';
import type { MenuAnchor } from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../ui/rowControls.tsx';
import { timeAgo } from '../../ui/timeAgo.ts';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import styles from './HistoryPage.module.css';
import { pictureIdOf } from './historyEntries.ts';
import { nameOfEntry, productOfEntry } from './historyList.ts';

/**
 * Must be the same object for all cards and for as long as the list is shown. Otherwise, all cards would render again
 * while scrolling.
 */
export interface HistoryCardActions {
  open: (entry: HistoryEntry) => void;
  select: (position: number, event: MouseEvent) => void;
  showMenu: (entry: HistoryEntry, anchor: MenuAnchor | null) => void;
}

export interface HistoryCardProps {
  entry: HistoryEntry;
  position: number;
  isSelected: boolean;
  /** While entries are selected, a click selects the entry instead of opening it. */
  isSelecting: boolean;
  menuIsOpen: boolean;
  actions: HistoryCardActions;
}

export const HistoryCard = memo(function HistoryCard(props: HistoryCardProps) {
  const { entry, position, isSelected, isSelecting, menuIsOpen, actions } = props;
  const onSelect = (event: MouseEvent) => actions.select(position, event);
  const onMenu = (anchor: MenuAnchor | null) => actions.showMenu(entry, anchor);
  const { t, i18n } = useTranslation(['history', 'common']);
  const name = nameOfEntry(entry);
  const time = timeAgo(Date.parse(entry.createdAt), i18n.language);
  const pictureId = pictureIdOf(entry);
  return (
    <li className={card.card} data-menu={menuIsOpen || undefined} {...contextMenuHandlers(onMenu)}>
      <button
        type="button"
        className={`${card.open} ${styles.picture}`}
        aria-label={t('card', { name, time })}
        title={name}
        data-entry={position}
        data-selected={isSelected || undefined}
        onClick={(event) =>
          isSelecting || event.ctrlKey || event.metaKey || event.shiftKey ? onSelect(event) : actions.open(entry)
        }
      >
        {pictureId && <Thumbnail assets={assetsOfBoard(entry.boardId)} assetId={pictureId} />}
      </button>
      <button
        type="button"
        aria-pressed={isSelected}
        aria-label={t('select', { name })}
        className={styles.check}
        data-shown={isSelecting || undefined}
        onClick={onSelect}
      >
        <Check size={14} strokeWidth={2.4} aria-hidden />
      </button>
      <div className={card.controls}>
        <MoreButton
          label={t('common:boardList.more', { name })}
          isOpen={menuIsOpen}
          onOpen={onMenu}
          onClose={() => onMenu(null)}
        />
      </div>
      <p className={card.name}>{name}</p>
      <p className={card.detail}>
        <span className={styles.facts}>{[time, productOfEntry(entry)].filter(Boolean).join(' · ')}</span>
      </p>
    </li>
  );
});
