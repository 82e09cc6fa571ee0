import { Box, FileText, Film, Image, type LucideIcon } from 'lucide-react';
import { type DragEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryItem } from '../../../shared/library/libraryRecords.ts';
import { getLibraryAssetType, normalizeExt } from '../../../shared/library/libraryTypePolicy.ts';
import { savedMaterialSize } from '../../../shared/library/materialSize.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import { dragItems } from '../draggedItems.ts';
import { sizeAndFinishLabels } from '../online/materialLabels.ts';
import { CardFrame, type CardFrameProps } from './CardFrame.tsx';
import { draggedIds } from './draggedIds.ts';
import { setFavorite } from './itemCommands.ts';
import { useThumbnail } from './thumbnails.ts';

const ICONS: Readonly<Record<string, LucideIcon>> = { image: Image, document: FileText, video: Film, model_3d: Box };

interface ItemCardProps extends Omit<CardFrameProps, 'name' | 'isFavorite'> {
  item: LibraryItem;
  isRemoved: boolean;
  isNaming: boolean;
  /** The items that are dragged together with this card. */
  dragged: readonly LibraryItem[];
  onNamed: (name: string | null) => void;
}

export function ItemCard({ item, isNaming, dragged, onNamed, ...frame }: ItemCardProps) {
  const { t } = useTranslation('library');
  const press = useRef<HTMLButtonElement>(null);
  const { name, isFavorite } = item;

  const beginDrag = (event: DragEvent) => {
    dragItems(event.dataTransfer, dragged);
    draggedIds.current = dragged.map(({ id }) => id);
  };
  return (
    <CardFrame
      {...frame}
      pressRef={press}
      name={name}
      isFavorite={isFavorite}
      picture={<Picture item={item} />}
      naming={
        isNaming ? (
          <InlineName name={name} label={t('newNameOf', { name })} returnTo={press} onDone={onNamed} />
        ) : undefined
      }
      detail={factsOf(item)}
      onFavorite={() => void setFavorite(item)}
      onDragStart={beginDrag}
      onDragEnd={() => {
        draggedIds.current = [];
      }}
    />
  );
}

function Picture({ item }: { item: LibraryItem }) {
  const address = useThumbnail(item.id);
  if (address) return <img src={address} alt="" draggable={false} decoding="async" />;
  const Icon = ICONS[getLibraryAssetType({ ...item })] ?? Image;
  return address === null && <Icon size={32} strokeWidth={1.2} aria-hidden />;
}

function factsOf(item: LibraryItem): string {
  const { name, fileExt, width, height } = item;
  const { size: realSize } = sizeAndFinishLabels({ name, ...savedMaterialSize(item.nodeData) });
  const size = realSize ?? (width && height ? `${width} × ${height}` : '');
  return [
    normalizeExt(fileExt ?? '')
      .slice(1)
      .toUpperCase(),
    size,
  ]
    .filter(Boolean)
    .join(' · ');
}
