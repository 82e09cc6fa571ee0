import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { Button } from '../../../ui/index.ts';
import { autoAdjustOnBoard, retouchOnBoard, withFailureShown } from '../../retouch/applyOnBoard.ts';
import { FILM_PRESETS, presetSettingsAtIntensity } from '../../retouch/presets.ts';
import type { DockPanelProps } from '../../tools/registry.ts';
import { PictureDock } from './PictureDock.tsx';

const SHOWN = ['bright', 'crisp', 'evening', 'mono'] as const;

/** Offers the most common adjustments. All others are on the page of the tool. */
export function AdjustDock(props: DockPanelProps) {
  return (
    <PictureDock {...props} tool="retouch">
      {(item) => <Options key={item.id} item={item} />}
    </PictureDock>
  );
}

function Options({ item }: { item: SceneItem }) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const [running, setRunning] = useState<string | null>(null);

  async function run(id: string, work: () => Promise<void>): Promise<void> {
    setRunning(id);
    await withFailureShown(work());
    setRunning(null);
  }

  const button = (id: string, label: string, work: () => Promise<void>) => (
    <Button key={id} size="sm" busy={running === id} disabled={running !== null} onClick={() => void run(id, work)}>
      {label}
    </Button>
  );
  return (
    <>
      {button('auto', t('adjust.actions.auto'), () => autoAdjustOnBoard(canvas, item))}
      {SHOWN.map((id) =>
        button(id, t(`adjust.presets.${id}`), async () => {
          const settings = presetSettingsAtIntensity(FILM_PRESETS, id);
          if (settings) await retouchOnBoard(canvas, item, settings);
        }),
      )}
    </>
  );
}
