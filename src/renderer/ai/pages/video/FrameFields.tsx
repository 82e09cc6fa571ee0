import { ArrowLeftRight, ImagePlus, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { addToast, IconButton } from '../../../ui/index.ts';
import { isPictureOpen } from '../../kit/page/toolState.ts';
import type { ToolSession } from '../../kit/page/useTool.ts';
import { Thumbnail } from '../../kit/source/PictureGrid.tsx';
import { SourcePicker } from '../../kit/source/SourcePicker.tsx';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import {
  type SourcePicture,
  settingsPictureFor,
  sourceFailureText,
  sourceFor,
} from '../../kit/source/sourcePicture.ts';
import styles from './VideoPage.module.css';

interface FrameFieldsProps {
  session: ToolSession;
  endAssetId: string | null;
  onEnd: (assetId: string | null) => void;
}

/** The first and the last frame of the video. */
export function FrameFields({ session, endAssetId, onEnd }: FrameFieldsProps) {
  const { t } = useTranslation('video');
  const [picking, setPicking] = useState<'start' | 'end' | null>(null);
  const [isSwapping, setSwapping] = useState(false);
  /** The user may change other settings during a swap. */
  const latestSettings = useRef(session.settings);
  useEffect(() => {
    latestSettings.current = session.settings;
  });
  const { source, boardId } = session;
  /** Keeps the end frame, which the user chooses in the same place. The aspect ratio follows the new picture. */
  const pickStart = (picked: SourcePicture, changes: { endAssetId?: string } = {}) =>
    session.change({ source: picked, shown: null, settings: { ...latestSettings.current, ...changes, aspect: '' } });
  /** The end frame must belong to the account, and the start frame to the board. */
  const swap = async () => {
    if (!source || !endAssetId) return;
    setSwapping(true);
    try {
      const [start, end] = await Promise.all([
        settingsPictureFor(endAssetId, boardId, 'video'),
        sourceFor(source, null, 'video'),
      ]);
      if (!isPictureOpen('video', source)) return;
      // The video is still placed beside the photo that the user has opened.
      const nodeId = source.boardId === boardId ? source.nodeId : null;
      pickStart({ assetId: start, name: '', boardId, nodeId }, { endAssetId: end });
    } catch (error) {
      console.warn('[video] the frames could not be swapped:', messageOf(error));
      addToast({ type: 'error', message: sourceFailureText(error) });
    } finally {
      setSwapping(false);
    }
  };
  return (
    <fieldset className={styles.frames}>
      <legend>{t('frames')}</legend>
      <Frame
        label={t('start')}
        action={t('chooseStart')}
        assetId={source?.assetId ?? null}
        boardId={source?.boardId ?? null}
        onPick={() => setPicking('start')}
      />
      <IconButton
        icon={ArrowLeftRight}
        size="sm"
        label={t('swap')}
        disabled={!source || !endAssetId || isSwapping}
        onClick={() => void swap()}
      />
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
          onPick={(picked) => (picking === 'start' ? pickStart(picked) : onEnd(picked.assetId))}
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
