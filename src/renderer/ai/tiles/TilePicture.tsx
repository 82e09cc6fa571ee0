/** Shows the tiles as they will look in the result. The arrow keys move the material, and Home resets its position. */
import { CircleAlert, Grid3x3 } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { type ReadableAssets, readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { useOnlineRetry } from '../../platform/useOnlineRetry.ts';
import { IconButton, Message } from '../../ui/index.ts';
import { LivePicture } from '../kit/viewer/LivePicture.tsx';
import { PictureViewer } from '../kit/viewer/PictureViewer.tsx';
import styles from './TilePicture.module.css';
import { TILE_DRAWING, type TileRequest } from './tilePreview.ts';

interface TilePictureProps {
  assets: ReadableAssets;
  assetId: string;
  settings: TileManagerSettings;
  onMove: (offset: Pick<TileManagerSettings, 'offsetX' | 'offsetY'>) => void;
}

const STEP = 5;
const REPEATS = 3;

export function TilePicture({ assets, assetId, settings, onMove }: TilePictureProps) {
  const { t } = useTranslation('tools');
  const [texture, setTexture] = useState<TileRequest['texture'] | null>(null);
  const [failedId, setFailedId] = useState<string | null>(null);
  const [isRepeated, setRepeated] = useState(false);
  const { outputSize: side } = settings;
  const attempt = useOnlineRetry(failedId === assetId);

  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` repeats the request
  useEffect(() => {
    let isCurrent = true;
    readPictureFile(assets, assetId).then(
      (file) => {
        if (!isCurrent) return;
        setFailedId(null);
        setTexture({ assetId, file });
      },
      () => isCurrent && setFailedId(assetId),
    );
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, attempt]);

  const request = texture?.assetId === assetId ? { texture, settings, repeats: isRepeated ? REPEATS : 1 } : null;

  function press(event: KeyboardEvent): void {
    const offset = movedOffset(event.key, settings);
    if (!offset || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    onMove(offset);
  }

  if (failedId === assetId) return <Message icon={CircleAlert} title={t('texture.tileManagerGenerateFailed')} />;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the viewer inside receives the focus
    <div className={styles.picture} onKeyDown={press}>
      <PictureViewer
        size={{ width: side, height: side }}
        label={t('texture.tiled')}
        tools={
          <IconButton
            icon={Grid3x3}
            size="sm"
            label={t('texture.repeat')}
            tipSide="top"
            aria-pressed={isRepeated}
            onClick={() => setRepeated(!isRepeated)}
          />
        }
      >
        {request && (
          <LivePicture
            request={request}
            drawing={TILE_DRAWING}
            label={t('texture.tiled')}
            onFailure={() => setFailedId(assetId)}
          />
        )}
      </PictureViewer>
    </div>
  );
}

type Offset = Pick<TileManagerSettings, 'offsetX' | 'offsetY'>;

/** Returns null for keys that don't move the material. */
function movedOffset(key: string, { offsetX, offsetY }: Offset): Offset | null {
  const moves: Readonly<Record<string, Offset>> = {
    Home: { offsetX: 0, offsetY: 0 },
    ArrowLeft: { offsetX: withinRepeat(offsetX + STEP), offsetY },
    ArrowRight: { offsetX: withinRepeat(offsetX - STEP), offsetY },
    ArrowUp: { offsetX, offsetY: withinRepeat(offsetY + STEP) },
    ArrowDown: { offsetX, offsetY: withinRepeat(offsetY - STEP) },
  };
  return moves[key] ?? null;
}

/**
 * The material repeats, so moving it by 60 percent is the same as moving it by 40 percent in the opposite direction.
 */
function withinRepeat(percent: number): number {
  return ((((percent + 50) % 100) + 100) % 100) - 50;
}
