import { CloudAlert, CloudOff, CloudUpload, RotateCw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { PictureUploads } from '../../assets/boardAssets.ts';
import { useCanvas } from '../../canvas/CanvasContext.ts';
import styles from './UploadMark.module.css';

const ICONS = { uploading: CloudUpload, waiting: CloudOff, teamFull: CloudAlert, failed: CloudAlert };

/** Shows that an image is not uploaded yet, so that other computers can't see it. */
export function UploadMark({ assetId }: { assetId: string }) {
  const { uploads } = useCanvas().assets;
  return uploads ? <Mark assetId={assetId} uploads={uploads} /> : null;
}

function Mark({ assetId, uploads }: { assetId: string; uploads: PictureUploads }) {
  const { t } = useTranslation('canvas');
  const state = useStore(uploads.store, (states) => states.get(assetId));
  if (!state) return null;
  const Icon = ICONS[state];
  const words = t(`picture.${state}`);
  return (
    <span className={styles.mark} data-state={state} role="status" title={words} aria-label={words}>
      <Icon size={14} strokeWidth={1.8} aria-hidden />
      {(state === 'failed' || state === 'teamFull') && (
        <button
          type="button"
          className="nodrag nopan"
          data-own-pointer
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => uploads.retry(assetId)}
        >
          <RotateCw size={12} strokeWidth={1.8} aria-hidden />
          {t('picture.retry')}
        </button>
      )}
    </span>
  );
}
