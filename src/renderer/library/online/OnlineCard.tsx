import { Image } from 'lucide-react';
import { useStore } from 'zustand';
import { onlineItemName } from '../../../shared/library/online/itemName.ts';
import type { OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { currentAccount } from '../../bridge/index.ts';
import { i18n, type TextKey, textOf } from '../../locales/index.ts';
import { dragOnlineItems } from '../draggedItems.ts';
import { CardFrame, type CardFrameProps } from '../window/CardFrame.tsx';
import { brandLabel, materialDisplayName, productLabel, sizeAndFinishLabels } from './materialLabels.ts';
import styles from './Online.module.css';
import { onlineFavorites, toggleFavorite } from './onlineFavorites.ts';
import { useOnlinePicture } from './onlinePictures.ts';
import { catalog, kindOfItem } from './onlineStore.ts';
import { noteUsedItems } from './usedItems.ts';

interface OnlineCardProps extends Omit<CardFrameProps, 'name' | 'isFavorite'> {
  item: OnlineLibraryListItem;
  /** Replaces the default name, for items that are not just materials. */
  name?: string;
  dragged: readonly OnlineLibraryListItem[];
}

export function OnlineCard({ item, name, dragged, ...frame }: OnlineCardProps) {
  const isFavorite = useStore(onlineFavorites, ({ ids }) => ids.includes(item.id));
  const shownName = useShownName(item);
  const { size } = sizeAndFinishLabels(item);
  const product = productLabel(item);
  return (
    <CardFrame
      {...frame}
      name={name ?? shownName}
      isFavorite={isFavorite}
      picture={<Picture item={item} />}
      detail={[brandLabel(item), product === shownName ? null : product, size].filter(Boolean).join(' · ')}
      onFavorite={() => void toggleFavorite(item.id)}
      onDragStart={({ dataTransfer }) => dragOnlineItems(dataTransfer, dragged)}
      onDragEnd={({ dataTransfer }) => {
        const isTaken = dataTransfer.dropEffect !== 'none';
        if (isTaken)
          noteUsedItems(
            currentAccount().userId ?? '',
            dragged.map(({ id }) => id),
          );
      }}
    />
  );
}

function Picture({ item: { thumbnailUrl, updatedAt } }: { item: OnlineLibraryListItem }) {
  const address = useOnlinePicture(thumbnailUrl, updatedAt);
  if (address) return <img className={styles.material} src={address} alt="" draggable={false} decoding="async" />;
  return address === null && <Image size={32} strokeWidth={1.2} aria-hidden />;
}

/** Materials are named by their appearance. Furniture keeps its own name, because its color says little about it. */
export function useShownName(item: OnlineLibraryListItem): string {
  const kind = useStore(catalog, ({ groups }) => kindOfItem(item, groups));
  const isMaterial = item.fileType === 'image' && kind !== null && kind !== 'references';
  return isMaterial
    ? materialDisplayName(item, textOf(`library:online.kinds.${kind}` as TextKey))
    : onlineItemName(item, i18n.language);
}
