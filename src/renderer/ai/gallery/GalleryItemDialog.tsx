import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import type { GalleryPublicItem } from '../../../shared/gallery/gallery.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { Button, Dialog, Message, Skeleton } from '../../ui/index.ts';
import { FactRows } from '../history/FactRows.tsx';
import page from '../history/HistoryPage.module.css';
import { openTool } from '../kit/page/openTool.ts';
import { CompareView, comparedPicture } from '../kit/viewer/CompareView.tsx';
import { loadGalleryPicture } from './GalleryPicture.tsx';
import { galleryToolAction, galleryToolInfo } from './galleryTools.ts';
import { LikeButton } from './LikeButton.tsx';

interface GalleryItemDialogProps {
  item: GalleryPublicItem;
  onChange: (changes: Partial<GalleryPublicItem>) => void;
  onClose: () => void;
}

/** Shows one published result in full size, with its source if that was published as well. */
export function GalleryItemDialog({ item, onChange, onClose }: GalleryItemDialogProps) {
  const { t, i18n } = useTranslation('gallery');
  const useItsTool = galleryToolAction(openTool, item.toolKey);
  const published = item.approvedAt ? new Intl.DateTimeFormat(i18n.language, { dateStyle: 'long' }) : null;
  const facts: [label: string, value: string | null | undefined][] = [
    [t('facts.author'), item.author.name ?? t('anonymous')],
    [t('facts.tool'), item.toolName],
    [t('facts.engine'), [item.engineLabel, item.sizeLabel].filter(Boolean).join(' · ')],
    [t('facts.published'), published?.format(Date.parse(item.approvedAt ?? ''))],
  ];
  return (
    <Dialog open onClose={onClose} title={item.title ?? t('untitled')} width={1080}>
      <div className={page.detail}>
        <div className={page.stage}>
          <Pictures item={item} />
        </div>
        <div className={page.side}>
          <dl className={page.words}>
            {item.description && <dd>{item.description}</dd>}
            <FactRows facts={facts} />
          </dl>
          <div className={page.icons}>
            <LikeButton item={item} onChange={onChange} />
          </div>
          {useItsTool && (
            <div className={page.actions}>
              <Button variant="primary" onClick={useItsTool}>
                {t('useTool')}
              </Button>
            </div>
          )}
        </div>
      </div>
    </Dialog>
  );
}

function Pictures({ item: { media, toolKey } }: Pick<GalleryItemDialogProps, 'item'>) {
  const { source, result } = media;
  const { t } = useTranslation('gallery');
  const [pictures] = useLoaded(async () => {
    const [after, before] = await Promise.all([
      loadGalleryPicture(result),
      source ? loadGalleryPicture(source).catch(() => null) : null,
    ]);
    return { after, before };
  });
  const shown = pictures.status === 'ready' ? pictures.value : null;
  useEffect(
    () => () => {
      for (const picture of [shown?.after, shown?.before]) if (picture) URL.revokeObjectURL(picture.src);
    },
    [shown],
  );
  if (pictures.status === 'failed') return <Message title={t('gone')} />;
  if (!shown) return <Skeleton width="100%" height="100%" />;
  return (
    <CompareView
      before={shown.before && comparedPicture(shown.before)}
      after={comparedPicture(shown.after)}
      tool={galleryToolInfo(toolKey)}
    />
  );
}
