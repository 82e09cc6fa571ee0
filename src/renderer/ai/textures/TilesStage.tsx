import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { useBoardView, useCanvas } from '../../board/canvas/CanvasContext.ts';
import { addPictureBeside } from '../../board/clipboard/addPictureBeside.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { addToast, Button, Message, Slider } from '../../ui/index.ts';
import { placeBeside } from '../board/places.ts';
import { closeStage, openStage } from '../board/stage.ts';
import { useStagePicture } from '../board/useStagePicture.ts';
import { startRun } from '../run/runs.ts';
import styles from './TextureStage.module.css';
import { TilePreview } from './TilePreview.tsx';
import { drawTiles } from './tiles.ts';

const ACROSS = { min: 1, max: 10, start: 4 };
const SHOWN_SIDE = 1600;
/** Of the picture that goes to the board. */
const LAID_SIDE = 2048;

interface TilesStageProps {
  nodeId: string;
  assetId: string;
  /** Its edges may not meet yet. */
  hasSeams: boolean;
}

/** A texture as it will lie on a floor or a wall. */
export function TilesStage({ nodeId, assetId, hasSeams }: TilesStageProps) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const isEditable = useBoardView(({ editable }) => editable);
  const picture = useStagePicture(assetId);
  const [across, setAcross] = useState(ACROSS.start);
  const [isPutting, setPutting] = useState(false);
  if (!picture || picture === 'missing') {
    return (
      <StageFrame onClose={closeStage} title={t('texture.tiled')}>
        {picture && <Message title={t('ai.sourceMissing')} />}
      </StageFrame>
    );
  }

  function removeSeams(): void {
    const item = canvas.state.getState().scene.byId.get(nodeId);
    if (!item) return;
    closeStage();
    void startRun({
      tool: 'seamless',
      settings: {},
      source: { nodeId, assetId },
      assets: canvas.assets,
      destination: placeBeside(canvas, item),
    });
  }

  async function put(texture: HTMLImageElement): Promise<void> {
    setPutting(true);
    try {
      const surface = document.createElement('canvas');
      Object.assign(surface, { width: LAID_SIDE, height: LAID_SIDE });
      const whole = { x: 0, y: 0, width: texture.naturalWidth, height: texture.naturalHeight };
      drawTiles(surface, texture, whole, across);
      const { promise, resolve } = Promise.withResolvers<Blob | null>();
      surface.toBlob(resolve, 'image/jpeg', 0.94);
      const laid = await promise;
      if (!laid) throw codedError('texture_tiles_failed');
      closeStage();
      await addPictureBeside(canvas, nodeId, new File([laid], `${t('texture.tiled')}.jpg`, { type: 'image/jpeg' }));
    } catch (error) {
      setPutting(false);
      console.warn('[ai] the tiles could not be put on the board:', messageOf(error));
      addToast({ type: 'error', message: t('texture.notPut') });
    }
  }

  const tools = (
    <>
      <span className={styles.hint}>{t('texture.across')}</span>
      <Slider
        className={styles.count}
        min={ACROSS.min}
        max={ACROSS.max}
        value={across}
        label={null}
        thumbLabel={t('texture.across')}
        onChange={setAcross}
      />
      {isEditable && hasSeams && <Button onClick={removeSeams}>{t('ai.seamless')}</Button>}
      <Button onClick={() => openStage({ kind: 'texture', nodeId, assetId, mode: 'pbr' })}>
        {t('texture.modes.pbr')}
      </Button>
      {isEditable && (
        <Button variant="primary" busy={isPutting} onClick={() => void put(picture)}>
          {t('texture.put')}
        </Button>
      )}
    </>
  );
  return (
    <StageFrame onClose={closeStage} title={t('texture.tiled')} tools={tools}>
      <TilePreview
        className={styles.laid}
        picture={picture}
        across={across}
        detail={SHOWN_SIDE}
        label={t('texture.tiled')}
      />
    </StageFrame>
  );
}
