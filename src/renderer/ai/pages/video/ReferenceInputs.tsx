import { Film, ImagePlus, X } from 'lucide-react';
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  isReferenceVideoLength,
  REFERENCE_VIDEO_MIME_TYPES,
  readMp4DurationSeconds,
  referenceVideoLimits,
} from '../../../../shared/ai/videoReferenceInputs.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { useIsMounted } from '../../../platform/useIsMounted.ts';
import { IconButton } from '../../../ui/index.ts';
import type { ToolSession } from '../../kit/page/useTool.ts';
import { Thumbnail } from '../../kit/source/PictureGrid.tsx';
import { ReferencePicker } from '../../kit/source/ReferencePicker.tsx';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import { storePicture } from '../../run/storePicture.ts';
import { mostAddedReferences, referenceVideoProblem, type VideoSettings } from '../../tools/video.ts';
import { videoTier } from '../../tools/videoOptions.ts';
import styles from './VideoPage.module.css';

interface ReferenceInputsProps {
  session: Pick<ToolSession, 'boardId' | 'isStarting' | 'whileStarting'>;
  settings: VideoSettings;
  onChange: (changes: Partial<VideoSettings>) => void;
}

const MEGABYTE = 1_000_000;

/** Additional pictures and at most one video, from which the model takes people, objects and motion. */
export function ReferenceInputs({ session, settings, onChange }: ReferenceInputsProps) {
  const { t } = useTranslation('video');
  const { boardId } = session;
  const { referenceAssetIds } = settings;
  return (
    <fieldset className={styles.references}>
      <legend>{t('references')}</legend>
      {referenceAssetIds.map((assetId) => (
        <span key={assetId} className={styles.reference}>
          <Thumbnail assets={assetsOfBoard(boardId)} assetId={assetId} />
          <button
            type="button"
            className={styles.remove}
            aria-label={t('removeReference')}
            onClick={() => onChange({ referenceAssetIds: referenceAssetIds.filter((other) => other !== assetId) })}
          >
            <X size={14} aria-hidden />
          </button>
        </span>
      ))}
      {referenceAssetIds.length < mostAddedReferences(settings) && (
        <ReferencePicker
          boardId={boardId}
          onPick={({ assetId }) => onChange({ referenceAssetIds: [...new Set([...referenceAssetIds, assetId])] })}
        >
          {(choose) => (
            <button
              type="button"
              className={styles.reference}
              data-empty
              aria-label={t('addReference')}
              title={t('addReference')}
              onClick={choose}
            >
              <ImagePlus size={16} strokeWidth={1.6} aria-hidden />
            </button>
          )}
        </ReferencePicker>
      )}
      <p>{t('referencesDetail')}</p>
      <VideoField session={session} settings={settings} onChange={onChange} />
    </fieldset>
  );
}

function VideoField({ session, settings, onChange }: ReferenceInputsProps) {
  const { t } = useTranslation('video');
  const id = useId();
  const [failure, setFailure] = useState<string | null>(null);
  const isMounted = useIsMounted();
  const { referenceVideo, tier } = settings;
  const { modelId } = videoTier(tier);
  const { minSeconds: min, maxSeconds: max, maxBytes } = referenceVideoLimits(modelId);
  const limits = { min, max, size: Math.floor(maxBytes / MEGABYTE) };

  async function read(file: File): Promise<string | null> {
    if (file.size > maxBytes) return t('referenceVideoSize', limits);
    const seconds = readMp4DurationSeconds(new Uint8Array(await file.arrayBuffer()));
    if (seconds === null || !REFERENCE_VIDEO_MIME_TYPES.includes(file.type)) return t('referenceVideoUnreadable');
    if (!isReferenceVideoLength(modelId, seconds)) return t('referenceVideoLength', limits);
    const assetId = await storePicture(file, { boardId: null, feature: 'video' });
    // Otherwise, the video could replace one that the user has chosen after returning to the page.
    if (isMounted.current) onChange({ referenceVideo: { assetId, name: file.name, seconds, sizeBytes: file.size } });
    return null;
  }

  async function take(file: File | undefined): Promise<void> {
    if (!file) return;
    // Disables the button of the page, so that the user can't pay for a video that ignores the reference.
    const saving = session.whileStarting(() => read(file));
    setFailure(
      await saving.catch((error) => {
        console.warn('[video] a reference video could not be saved:', messageOf(error));
        return t('referenceVideoUnreadable');
      }),
    );
  }

  if (referenceVideo) {
    const problem = referenceVideoProblem(settings);
    return (
      <>
        <div className={styles.clip}>
          <Film size={16} strokeWidth={1.6} aria-hidden />
          <span>{referenceVideo.name || t('chosenReferenceVideo')}</span>
          <IconButton
            icon={X}
            size="sm"
            label={t('removeReferenceVideo')}
            onClick={() => onChange({ referenceVideo: null })}
          />
        </div>
        {problem && (
          <p role="alert">{t(problem === 'length' ? 'referenceVideoLength' : 'referenceVideoSize', limits)}</p>
        )}
      </>
    );
  }
  return (
    <>
      <button
        type="button"
        className={styles.add}
        disabled={session.isStarting}
        onClick={() => document.getElementById(id)?.click()}
      >
        <Film size={16} strokeWidth={1.6} aria-hidden />
        {t('referenceVideo')}
      </button>
      <p role={failure ? 'alert' : undefined}>{failure ?? t('referenceVideoDetail', limits)}</p>
      <input
        id={id}
        type="file"
        accept={REFERENCE_VIDEO_MIME_TYPES.join(',')}
        hidden
        onChange={({ currentTarget }) => {
          void take(currentTarget.files?.[0]);
          // Reset the field, so that the same file can be chosen again after a failure.
          currentTarget.value = '';
        }}
      />
    </>
  );
}
