import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { RegionPicker } from '../../board/stage/RegionPicker.tsx';
import { firstRegion, type Region, WHOLE_PICTURE } from '../../board/stage/region.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { Button, Message, SegmentedControl } from '../../ui/index.ts';
import { placeBeside } from '../board/places.ts';
import { closeStage } from '../board/stage.ts';
import { useStagePicture } from '../board/useStagePicture.ts';
import { startRun } from '../run/runs.ts';
import { PbrMaps } from './PbrMaps.tsx';
import styles from './TextureStage.module.css';
import { TilePreview } from './TilePreview.tsx';

const MODES = ['extraction', 'seamless', 'pbr'] as const;
export type TextureMode = (typeof MODES)[number];

interface TextureStageProps {
  nodeId: string;
  assetId: string;
  mode?: TextureMode;
}

/** What a picture gives for materials: a texture out of a part of it or out of all of it, or the maps that renderers need. */
export function TextureStage({ nodeId, assetId, mode: firstMode = 'extraction' }: TextureStageProps) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const picture = useStagePicture(assetId);
  const [mode, setMode] = useState<TextureMode>(firstMode);
  const [chosen, setChosen] = useState<Region | null>(null);
  const title = t(`texture.titles.${mode}`);
  if (!picture || picture === 'missing') {
    return (
      <StageFrame onClose={closeStage} title={title}>
        {picture && <Message title={t('ai.sourceMissing')} />}
      </StageFrame>
    );
  }
  const region = chosen ?? firstRegion({ width: picture.naturalWidth, height: picture.naturalHeight });

  function make(): void {
    const item = canvas.state.getState().scene.byId.get(nodeId);
    if (!item) return;
    // Textures are square, whatever the shape of their source.
    const side = Math.min(item.width, item.height);
    const destination = placeBeside(canvas, { ...item, x: item.x + item.width - side, width: side, height: side });
    const isWhole = mode === 'seamless';
    closeStage();
    void startRun({
      source: { nodeId, assetId },
      assets: canvas.assets,
      destination,
      tool: isWhole ? 'seamless' : 'texture',
      settings: isWhole ? {} : { region },
    });
  }

  const modes = (
    <SegmentedControl
      aria-label={t('texture.mode')}
      value={mode}
      onChange={(next) => setMode(next as TextureMode)}
      data={MODES.map((value) => ({ value, label: t(`texture.modes.${value}`) }))}
    />
  );
  if (mode === 'pbr') return <PbrMaps nodeId={nodeId} picture={picture} title={title} modes={modes} />;
  const tools = (
    <>
      {modes}
      <Button variant="primary" onClick={make}>
        {t(`texture.make.${mode}`)}
      </Button>
    </>
  );
  return (
    <StageFrame onClose={closeStage} title={title} tools={tools}>
      <div className={styles.columns}>
        <div className={styles.room}>
          {mode === 'extraction' ? (
            <RegionPicker picture={picture} region={region} label={t('texture.region')} onChange={setChosen} />
          ) : (
            <img className={styles.whole} src={picture.src} alt="" draggable={false} />
          )}
        </div>
        <figure className={styles.preview}>
          <TilePreview
            region={mode === 'extraction' ? region : WHOLE_PICTURE}
            picture={picture}
            across={3}
            detail={720}
            label={t('texture.tiled')}
          />
          <figcaption>{t('texture.rough')}</figcaption>
        </figure>
      </div>
    </StageFrame>
  );
}
