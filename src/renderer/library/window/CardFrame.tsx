/** The shared behavior of all cards in the library window: click, selection, drag, favorite and menu. */
import { Check } from 'lucide-react';
import type { DragEvent, MouseEvent, ReactNode, Ref } from 'react';
import { useTranslation } from 'react-i18next';
import card from '../../ui/card.module.css';
import type { MenuAnchor } from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton, StarToggle } from '../../ui/rowControls.tsx';
import styles from './ItemCard.module.css';

export interface CardFrameProps {
  name: string;
  /** The position in the whole list, for screen readers. */
  position: number;
  count: number;
  isSelected: boolean;
  isFavorite: boolean;
  menuIsOpen: boolean;
  onPress: (event: MouseEvent) => void;
  onOpen: () => void;
  onToggle: () => void;
  onMenu: (anchor: MenuAnchor | null) => void;
}

interface Contents {
  pressRef?: Ref<HTMLButtonElement>;
  isRemoved?: boolean;
  picture: ReactNode;
  /** Replaces the name while the user edits it. */
  naming?: ReactNode;
  detail: string;
  onFavorite: () => void;
  onDragStart: (event: DragEvent) => void;
  onDragEnd?: (event: DragEvent) => void;
}

export function CardFrame(props: CardFrameProps & Contents) {
  const { name, position, count, isSelected, isFavorite, menuIsOpen, isRemoved, picture, naming, detail } = props;
  const { pressRef, onPress, onOpen, onToggle, onMenu, onFavorite, onDragStart, onDragEnd } = props;
  const { t } = useTranslation('library');
  return (
    <li
      className={`${card.card} ${styles.card}`}
      data-menu={menuIsOpen || undefined}
      data-selected={isSelected || undefined}
      data-removed={isRemoved || undefined}
      inert={isRemoved}
      aria-posinset={position + 1}
      aria-setsize={count}
      {...contextMenuHandlers(onMenu)}
    >
      <button
        ref={pressRef}
        type="button"
        className={styles.press}
        aria-label={name}
        title={t('howToPut')}
        data-entry={position}
        draggable
        onDragStart={onDragStart}
        onDragEnd={onDragEnd}
        onClick={onPress}
        onDoubleClick={onOpen}
      >
        {picture}
      </button>
      <button
        type="button"
        aria-pressed={isSelected}
        aria-label={t('select', { name })}
        className={styles.check}
        tabIndex={-1}
        onClick={onToggle}
      >
        <Check size={14} strokeWidth={2.4} aria-hidden />
      </button>
      <div className={card.controls}>
        <StarToggle starred={isFavorite} name={t(isFavorite ? 'unfavorite' : 'favorite')} onToggle={onFavorite} />
        <MoreButton label={t('itemMenu', { name })} isOpen={menuIsOpen} onOpen={onMenu} onClose={() => onMenu(null)} />
      </div>
      {naming ?? (
        <p className={card.name} title={name}>
          {name}
        </p>
      )}
      <p className={styles.detail} title={detail}>
        {detail}
      </p>
    </li>
  );
}
