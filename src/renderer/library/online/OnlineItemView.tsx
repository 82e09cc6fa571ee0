import { Download, LayoutGrid, LibraryBig } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { OnlineLibraryItem, OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { Button, Dialog, Message, Skeleton } from '../../ui/index.ts';
import { designReferenceLines } from './designReferences.ts';
import { brandLabel, productLabel, sizeAndFinishLabels, unitLabel } from './materialLabels.ts';
import styles from './Online.module.css';
import { useShownName } from './OnlineCard.tsx';
import { downloadOnlineItem, keepOnlineItems } from './onlineCommands.ts';
import { readOnlinePicture, useOnlinePicture } from './onlinePictures.ts';

interface OnlineItemViewProps {
  item: OnlineLibraryListItem;
  onPut: () => void;
  onClose: () => void;
}

/** Shows the large picture of an item and its details from the catalog. */
export function OnlineItemView({ item, onPut, onClose }: OnlineItemViewProps) {
  const { t } = useTranslation('library');
  const name = useShownName(item);
  const [loaded] = useLoaded(async () => {
    const { item: detail } = await invokeMain('online-library:detail', { id: item.id });
    const url = detail.fileType === 'image' ? detail.fileUrl : null;
    const picture = url && (await readOnlinePicture(url, detail.updatedAt).catch(() => null));
    return { detail, picture };
  });
  const small = useOnlinePicture(item.thumbnailUrl, item.updatedAt);
  const picture = (loaded.status === 'ready' && loaded.value.picture) || small;
  return (
    <Dialog
      open
      title={name}
      width={920}
      onClose={onClose}
      actions={
        <>
          <Button icon={Download} onClick={() => void downloadOnlineItem(item)}>
            {t('saveAs')}
          </Button>
          {item.fileType === 'image' && (
            <Button icon={LibraryBig} onClick={() => void keepOnlineItems([item])}>
              {t('online.keep')}
            </Button>
          )}
          <Button
            variant="primary"
            icon={LayoutGrid}
            onClick={() => {
              onClose();
              onPut();
            }}
          >
            {t('putOnBoard')}
          </Button>
        </>
      }
    >
      <div className={styles.view}>
        <div className={styles.picture}>
          {picture && <img src={picture} alt={name} />}
          {picture === undefined && <Skeleton width="100%" height="100%" />}
          {picture === null && <Message title={t('noPicture')} />}
        </div>
        <Facts item={loaded.status === 'ready' ? loaded.value.detail : item} />
      </div>
    </Dialog>
  );
}

function Facts({ item }: { item: OnlineLibraryListItem & Partial<OnlineLibraryItem> }) {
  const { t, i18n } = useTranslation('library');
  const { size, finish } = sizeAndFinishLabels(item);
  const { priceKrw, unit, contactName, contactInfo, description } = item;
  const price = priceKrw && t('online.price', { price: priceKrw.toLocaleString(i18n.language), unit: unitLabel(unit) });
  const facts: [string, ReactNode][] = [
    [t('online.facts.product'), productLabel(item)],
    [t('online.facts.brand'), brandLabel(item)],
    [t('online.facts.size'), size],
    [t('online.facts.finish'), finish],
    [t('online.facts.price'), price],
    [t('online.facts.contact'), [contactName, contactInfo].filter(Boolean).join(' · ')],
    ...designReferenceLines(item, textOf).map(({ surface, text }): [string, string] => [surface, text]),
    [t('online.facts.license'), description],
  ];
  return (
    <dl className={styles.facts}>
      {facts
        .filter(([, value]) => value)
        .map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
    </dl>
  );
}
