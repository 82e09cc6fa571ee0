import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { Button } from '../../../ui/index.ts';
import type { DockPanelProps } from '../../tools/registry.ts';
import { readVideoSettings } from '../../tools/video.ts';
import { NO_BUTTONS } from '../../tools/videoButtons.ts';
import { runTool } from '../runTool.ts';
import { PictureDock } from './PictureDock.tsx';

const CAMERAS = ['pushIn', 'pullOut', 'panRight', 'orbit'] as const;

/** Offers the most common camera moves. All other settings are on the page of the tool. */
export function VideoDock(props: DockPanelProps) {
  const { t } = useTranslation('video');
  const canvas = useCanvas();
  return (
    <PictureDock {...props} tool="video">
      {(item) =>
        CAMERAS.map((name) => (
          <Button
            key={name}
            size="sm"
            onClick={() => {
              const buttons = { ...NO_BUTTONS, cameraId: `i-${name}` };
              runTool(canvas, item, 'video', readVideoSettings({ buttons }, { startFrame: item }));
            }}
          >
            {t(`buttons.${name}`)}
          </Button>
        ))
      }
    </PictureDock>
  );
}
