import { useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { type BoardAssets, type PictureSize, SMALLEST_PICTURE } from '../../board/assets/boardAssets.ts';
import { useOnlineRetry } from '../../platform/useOnlineRetry.ts';
import { useEscape, useFocusInside } from '../../ui/index.ts';
import styles from './ReviewPhotoStrip.module.css';

type LoadsAssets = Pick<BoardAssets, 'loadAsset'>;

/** For a short outage. A photo that was deleted must not be requested for as long as the thread is open. */
const RETRY_DELAYS_MS = [5_000, 15_000, 60_000] as const;

/** The photos of a comment. Clicking one opens it in full size. */
export function ReviewPhotoStrip({ assetIds, assets }: { assetIds: readonly string[]; assets: LoadsAssets }) {
  const { t } = useTranslation('tools');
  const [shown, setShown] = useState<string | null>(null);
  if (!assetIds.length) return null;
  return (
    <div className={styles.strip}>
      {assetIds.map((assetId) => (
        <button
          key={assetId}
          type="button"
          className={styles.photo}
          aria-label={t('project.review.openPhoto')}
          onClick={() => setShown(assetId)}
        >
          <Photo assets={assets} assetId={assetId} size={SMALLEST_PICTURE} />
        </button>
      ))}
      {shown && <ReviewPhotoViewer assets={assets} assetId={shown} onClose={() => setShown(null)} />}
    </div>
  );
}

interface ReviewPhotoViewerProps {
  assets: LoadsAssets;
  assetId: string;
  onClose: () => void;
}

function ReviewPhotoViewer({ assets, assetId, onClose }: ReviewPhotoViewerProps) {
  const { t } = useTranslation('tools');
  const button = useRef<HTMLButtonElement>(null);
  useEscape(true, onClose);
  // Otherwise, keys and Ctrl+X would go to the board behind the photo.
  useFocusInside(button);
  return createPortal(
    <div
      role="dialog"
      aria-modal="true"
      aria-label={t('project.review.photo')}
      className={styles.viewer}
      data-own-pointer
    >
      <button
        ref={button}
        type="button"
        aria-label={t('project.review.closePhoto')}
        onClick={(event) => {
          event.stopPropagation();
          onClose();
        }}
      >
        <Photo assets={assets} assetId={assetId} size={2048} />
      </button>
    </div>,
    document.body,
  );
}

function Photo({ assets, assetId, size }: { assets: LoadsAssets; assetId: string; size: PictureSize }) {
  const { t } = useTranslation('tools');
  const [address, setAddress] = useState<string | null | undefined>();
  const attempt = useOnlineRetry(address === null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` repeats the request
  useEffect(() => {
    let isWanted = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const delays = RETRY_DELAYS_MS.values();
    async function load(): Promise<void> {
      const found = await assets.loadAsset(assetId, size).catch(() => null);
      if (!isWanted) return;
      setAddress(found);
      const delay = found ? undefined : delays.next().value;
      if (delay) timer = setTimeout(load, delay);
    }
    void load();
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [assets, assetId, size, attempt]);
  if (address === null) return <span className={styles.missing}>{t('project.review.photoMissing')}</span>;
  return address ? <img src={address} alt="" draggable={false} /> : <span className={styles.arriving} />;
}
