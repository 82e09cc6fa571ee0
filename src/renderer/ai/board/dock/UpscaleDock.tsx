/*
 * Shows one button for each upscale option that `useUpscaleOptions` returns for the picture from
 * PictureDock. A click passes the id of the option, together with the size from the same hook, to
 * `runTool`.
 */
import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { Button } from '../../../ui/index.ts';
import type { DockPanelProps } from '../../tools/registry.ts';
import { runTool } from '../runTool.ts';
import { useUpscaleOptions } from '../useUpscaleOptions.ts';
import { PictureDock } from './PictureDock.tsx';

export function UpscaleDock(props: DockPanelProps) {
  // The key remounts the options for another picture, so no hook state is carried over.
  return (
    <PictureDock {...props} tool="upscale">
      {(item) => <Options key={item.id} item={item} />}
    </PictureDock>
  );
}

function Options({ item }: { item: SceneItem }) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const { size, visibleOptions } = useUpscaleOptions(item.node);
  // This must be ruled out before the size is spread into the settings, because spreading a string
  // would add its letters as numbered keys.
  return size === 'missing'
    ? t('ai.sourceMissing')
    : visibleOptions.map(({ id }) => (
        <Button key={id} size="sm" onClick={() => runTool(canvas, item, 'upscale', { optionId: id, ...size })}>
          {t(`ai.upscaleOptions.${id}`)}
        </Button>
      ));
}
