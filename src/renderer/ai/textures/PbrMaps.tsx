import { type ReactNode, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { useBoardView, useCanvas } from '../../board/canvas/CanvasContext.ts';
import { addPictureBeside } from '../../board/clipboard/addPictureBeside.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { invokeMain } from '../../bridge/index.ts';
import { addToast, Button } from '../../ui/index.ts';
import { closeStage } from '../board/stage.ts';
import { generatePbrMaps, PBR_KINDS, type PbrMap } from './pbrMaps.ts';
import styles from './TextureStage.module.css';

interface PbrMapsProps {
  nodeId: string;
  picture: HTMLImageElement;
  title: string;
  modes: ReactNode;
}

/** The four maps of a material. One press saves one of them as a file. */
export function PbrMaps({ nodeId, picture, title, modes }: PbrMapsProps) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const isEditable = useBoardView(({ editable }) => editable);
  const maps = useMemo(() => generatePbrMaps(picture), [picture]);
  const [isPutting, setPutting] = useState(false);

  async function save({ label, dataUrl }: PbrMap): Promise<void> {
    try {
      const request = { source: { dataUrl }, defaultName: `${label}.png`, mimeType: 'image/png' };
      const saved = await invokeMain('export:save-download-interactive', request);
      if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
    } catch (error) {
      console.warn('[ai] a map could not be saved:', messageOf(error));
      addToast({ type: 'error', message: t('texture.notSaved') });
    }
  }

  async function putAll(): Promise<void> {
    setPutting(true);
    try {
      // One after the other, so that each finds its place beside the last.
      for (const { label, dataUrl } of PBR_KINDS.map((kind) => maps[kind])) {
        const picture = await (await fetch(dataUrl)).blob();
        await addPictureBeside(canvas, nodeId, new File([picture], `${label}.png`, { type: 'image/png' }));
      }
      closeStage();
    } catch (error) {
      console.warn('[ai] the maps could not be put on the board:', messageOf(error));
      addToast({ type: 'error', message: t('texture.notPut') });
      setPutting(false);
    }
  }

  const tools = (
    <>
      {modes}
      {isEditable && (
        <Button variant="primary" busy={isPutting} onClick={() => void putAll()}>
          {t('texture.putMaps')}
        </Button>
      )}
    </>
  );
  return (
    <StageFrame onClose={closeStage} title={title} tools={tools}>
      <div className={styles.maps}>
        {PBR_KINDS.map((kind) => (
          <button key={kind} type="button" title={t('texture.saveMap')} onClick={() => void save(maps[kind])}>
            <img src={maps[kind].dataUrl} alt="" draggable={false} />
            <span>{maps[kind].label}</span>
          </button>
        ))}
      </div>
    </StageFrame>
  );
}
