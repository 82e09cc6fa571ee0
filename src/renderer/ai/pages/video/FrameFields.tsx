import { ImagePlus, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { replacePicture } from '../../kit/page/toolState.ts';
import { Thumbnail } from '../../kit/source/PictureGrid.tsx';
import { SourcePicker } from '../../kit/source/SourcePicker.tsx';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import type { SourcePicture } from '../../kit/source/sourcePicture.ts';
import styles from './VideoPage.module.css';

interface FrameFieldsProps {
  boardId: ProjectId | null;
  /** Undefined on a board, where the selected picture is the first frame. */
  start?: SourcePicture | null;
  endAssetId: string | null;
  onEnd: (assetId: string | null) => void;
}

/** The first and the last frame of the video. */
export function FrameFields({ boardId, start, endAssetId, onEnd }: FrameFieldsProps) {
  const { t } = useTranslation('video');
  const [picking, setPicking] = useState<'start' | 'end' | null>(null);
  return (
    <fieldset className={styles.frames}>
      <legend>{t('frames')}</legend>
      {start !== undefined && (
        <Frame
          label={t('start')}
          action={t('chooseStart')}
          assetId={start?.assetId ?? null}
          boardId={start?.boardId ?? null}
          onPick={() => setPicking('start')}
        />
      )}
      <Frame
        label={t('end')}
        action={t('chooseEnd')}
        assetId={endAssetId}
        boardId={boardId}
        onPick={() => setPicking('end')}
        onRemove={() => onEnd(null)}
      />
      {!endAssetId && <p>{t('endDetail')}</p>}
      {picking && (
        <SourcePicker
          {...(picking === 'end' && { isForSettings: true })}
          boardId={boardId}
          onClose={() => setPicking(null)}
          onPick={(picked) => (picking === 'start' ? replacePicture('video', picked) : onEnd(picked.assetId))}
        />
      )}
    </fieldset>
  );
}

interface FrameProps {
  label: string;
  /** The label of the button. */
  action: string;
  assetId: string | null;
  boardId: ProjectId | null;
  onPick: () => void;
  onRemove?: () => void;
}

function Frame({ label, action, assetId, boardId, onPick, onRemove }: FrameProps) {
  const { t } = useTranslation('video');
  return (
    <figure>
      <button
        type="button"
        className={styles.frame}
        data-empty={!assetId || undefined}
        aria-label={action}
        title={action}
        onClick={onPick}
      >
        {assetId ? (
          <Thumbnail key={assetId} assets={assetsOfBoard(boardId)} assetId={assetId} />
        ) : (
          <ImagePlus size={16} strokeWidth={1.6} aria-hidden />
        )}
      </button>
      {assetId && onRemove && (
        <button type="button" className={styles.remove} aria-label={t('removeEnd')} onClick={onRemove}>
          <X size={14} aria-hidden />
        </button>
      )}
      <figcaption>{label}</figcaption>
    </figure>
  );
}
