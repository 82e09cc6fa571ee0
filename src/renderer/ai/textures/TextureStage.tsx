import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { Button, Message } from '../../ui/index.ts';
import { placeBeside } from '../board/places.ts';
import { StageFrame } from '../board/StageFrame.tsx';
import { closeStage } from '../board/stage.ts';
import { useStagePicture } from '../board/useStagePicture.ts';
import { startRun } from '../run/runs.ts';
import { RegionPicker } from './RegionPicker.tsx';
import { firstRegion, type Region } from './region.ts';
import styles from './TextureStage.module.css';
import { TilePreview } from './TilePreview.tsx';

/** Choosing what of a picture becomes a material. Beside it stands how that would look side by side. */
export function TextureStage({ nodeId, assetId }: { nodeId: string; assetId: string }) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const picture = useStagePicture(assetId);
  const [chosen, setChosen] = useState<Region | null>(null);
  if (!picture || picture === 'missing') {
    return <StageFrame title={t('texture.choose')}>{picture && <Message title={t('ai.sourceMissing')} />}</StageFrame>;
  }
  const region = chosen ?? firstRegion({ width: picture.naturalWidth, height: picture.naturalHeight });

  function make(): void {
    const item = canvas.state.getState().scene.byId.get(nodeId);
    if (!item) return;
    // Textures are square, whatever the shape of their source.
    const side = Math.min(item.width, item.height);
    const place = placeBeside(canvas, { ...item, x: item.x + item.width - side, width: side, height: side });
    closeStage();
    void startRun({ ...canvas, tool: 'texture', settings: { region }, source: { nodeId, assetId }, ...place });
  }

  const tools = (
    <>
      <span className={styles.hint}>{t('texture.chooseDetail')}</span>
      <Button variant="primary" onClick={make}>
        {t('texture.make')}
      </Button>
    </>
  );
  return (
    <StageFrame title={t('texture.choose')} tools={tools}>
      <div className={styles.columns}>
        <div className={styles.room}>
          <RegionPicker picture={picture} region={region} onChange={setChosen} />
        </div>
        <figure className={styles.preview}>
          <TilePreview picture={picture} region={region} across={3} detail={720} label={t('texture.tiled')} />
          <figcaption>{t('texture.rough')}</figcaption>
        </figure>
      </div>
    </StageFrame>
  );
}
