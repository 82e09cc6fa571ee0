import { ImagePlus, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ThreeDView } from '../../../../shared/channels/ai.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { Thumbnail } from '../../kit/source/PictureGrid.tsx';
import { SourcePicker } from '../../kit/source/SourcePicker.tsx';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import { settingsPictureFor } from '../../kit/source/sourcePicture.ts';
import { MODEL_VIEWS, type ModelSettings } from '../../tools/model.ts';
import styles from './ViewFields.module.css';

type Views = ModelSettings['views'];

interface ViewFieldsProps {
  boardId: ProjectId | null;
  views: Views;
  onChange: (views: Views) => void;
}

/** Pictures of the other sides of the object. */
export function ViewFields({ boardId, views, onChange }: ViewFieldsProps) {
  const { t } = useTranslation(['aiTools', 'tools']);
  const [side, setSide] = useState<ThreeDView | null>(null);
  const withView = (changed: ThreeDView, assetId: string | null): Views => {
    const { [changed]: _, ...others } = views;
    return assetId ? { ...others, [changed]: { assetId } } : others;
  };
  return (
    <fieldset className={styles.views}>
      <legend>{t('model.views')}</legend>
      {MODEL_VIEWS.map((each) => {
        const name = t(`tools:threed.views.${each}`);
        const assetId = views[each]?.assetId;
        return (
          <figure key={each}>
            <button
              type="button"
              data-empty={!assetId || undefined}
              aria-label={
                assetId ? t('tools:threed.removeView', { side: name }) : t('model.chooseView', { side: name })
              }
              onClick={() => (assetId ? onChange(withView(each, null)) : setSide(each))}
            >
              {assetId ? (
                <>
                  <Thumbnail assets={assetsOfBoard(boardId)} assetId={assetId} />
                  <X size={14} aria-hidden />
                </>
              ) : (
                <ImagePlus size={16} strokeWidth={1.6} aria-hidden />
              )}
            </button>
            <figcaption>{name}</figcaption>
          </figure>
        );
      })}
      <p>{t('model.viewsDetail')}</p>
      {side && (
        <SourcePicker
          isForSettings
          boardId={boardId}
          onClose={() => setSide(null)}
          onPick={({ assetId }) => onChange(withView(side, assetId))}
        />
      )}
    </fieldset>
  );
}

/** Returns the pictures as asset ids that the server can read. */
export async function storedViews(views: Views, boardId: ProjectId | null): Promise<Views> {
  const stored = await Promise.all(
    Object.entries(views).map(async ([side, { assetId }]) => [
      side,
      { assetId: await settingsPictureFor(assetId, boardId, 'threed') },
    ]),
  );
  return Object.fromEntries(stored);
}
