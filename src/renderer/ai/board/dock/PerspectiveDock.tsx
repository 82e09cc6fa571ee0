import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { Button } from '../../../ui/index.ts';
import { straightenOnBoard, withFailureShown } from '../../retouch/applyOnBoard.ts';
import type { DockPanelProps } from '../../tools/registry.ts';
import { PictureDock } from './PictureDock.tsx';

export function PerspectiveDock(props: DockPanelProps) {
  return (
    <PictureDock {...props} tool="perspective">
      {(item) => <Straighten key={item.id} item={item} />}
    </PictureDock>
  );
}

function Straighten({ item }: { item: SceneItem }) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const [isRunning, setRunning] = useState(false);
  async function run(): Promise<void> {
    setRunning(true);
    await withFailureShown(straightenOnBoard(canvas, item));
    setRunning(false);
  }
  return (
    <Button busy={isRunning} disabled={isRunning} onClick={() => void run()}>
      {t('perspective.auto.name')}
    </Button>
  );
}
