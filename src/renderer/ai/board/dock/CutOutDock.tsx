import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { Button } from '../../../ui/index.ts';
import type { DockPanelProps } from '../../tools/registry.ts';
import { runTool } from '../runTool.ts';
import { PictureDock } from './PictureDock.tsx';

export function CutOutDock(props: DockPanelProps) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  return (
    <PictureDock {...props} tool="cutOut">
      {(item) => <Button onClick={() => runTool(canvas, item, 'cutOut')}>{t('ai.cutOut')}</Button>}
    </PictureDock>
  );
}
