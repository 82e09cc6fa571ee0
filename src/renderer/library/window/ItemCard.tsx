import { Box, Check, FileText, Film, Image, type LucideIcon } from 'lucide-react';
import { type DragEvent, type MouseEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryItem } from '../../../shared/library/libraryRecords.ts';
import { getLibraryAssetType, normalizeExt } from '../../../shared/library/libraryTypePolicy.ts';
import card from '../../ui/card.module.css';
import { InlineName } from '../../ui/InlineName.tsx';
import type { MenuAnchor } from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton, StarToggle } from '../../ui/rowControls.tsx';
import { carryItems } from '../carriedItems.ts';
import { draggedIds } from './draggedIds.ts';
import styles from './ItemCard.module.css';
import { setFavorite } from './itemCommands.ts';
import { useThumbnail } from './thumbnails.ts';

const ICONS: Readonly<Record<string, LucideIcon>> = { image: Image, document: FileText, video: Film, model_3d: Box };

interface ItemCardProps {
  item: LibraryItem;
  /** Of the whole list, for whoever hears it read. */
  position: number;
  count: number;
  isSelected: boolean;
  isRemoved: boolean;
  isNaming: boolean;
  menuIsOpen: boolean;
  /** What goes along when this is dragged. */
  dragged: readonly LibraryItem[];
  onPress: (event: MouseEvent) => void;
  onOpen: () => void;
  onToggle: () => void;
  onMenu: (anchor: MenuAnchor | null) => void;
  onNamed: (name: string | null) => void;
}

export function ItemCard(props: ItemCardProps) {
  const { item, position, count, isSelected, isRemoved, isNaming, menuIsOpen, dragged } = props;
  const { onPress, onOpen, onToggle, onMenu, onNamed } = props;
  const { t } = useTranslation('library');
  const press = useRef<HTMLButtonElement>(null);
  const { name, isFavorite } = item;
  const favorite = t(isFavorite ? 'unfavorite' : 'favorite');

  const beginDrag = (event: DragEvent) => {
    carryItems(event.dataTransfer, dragged);
    draggedIds.current = dragged.map(({ id }) => id);
  };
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
        ref={press}
        type="button"
        className={styles.press}
        aria-label={name}
        title={t('howToPut')}
        data-entry={position}
        draggable
        onDragStart={beginDrag}
        onDragEnd={() => {
          draggedIds.current = [];
        }}
        onClick={onPress}
        onDoubleClick={onOpen}
      >
        <Picture item={item} />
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
        <StarToggle starred={isFavorite} name={favorite} onToggle={() => void setFavorite(item)} />
        <MoreButton label={t('itemMenu', { name })} isOpen={menuIsOpen} onOpen={onMenu} onClose={() => onMenu(null)} />
      </div>
      {isNaming ? (
        <InlineName name={name} label={t('newNameOf', { name })} returnTo={press} onDone={onNamed} />
      ) : (
        <p className={card.name} title={name}>
          {name}
        </p>
      )}
      <p className={styles.detail}>{factsOf(item)}</p>
    </li>
  );
}

function Picture({ item }: { item: LibraryItem }) {
  const address = useThumbnail(item.id);
  if (address) return <img src={address} alt="" draggable={false} decoding="async" />;
  const Icon = ICONS[getLibraryAssetType({ ...item })] ?? Image;
  return address === null && <Icon size={32} strokeWidth={1.2} aria-hidden />;
}

function factsOf({ fileExt, width, height }: LibraryItem): string {
  const size = width && height ? `${width} × ${height}` : '';
  return [
    normalizeExt(fileExt ?? '')
      .slice(1)
      .toUpperCase(),
    size,
  ]
    .filter(Boolean)
    .join(' · ');
}
