import { Brush } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { FlowStroke, PlainRecord } from '../../../shared/board/model.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import { drawnLine } from '../nodes/drawing/drawings.ts';
import { Amount, ColorButton, PanelButton } from './controls.tsx';

/** Settings for selected freehand strokes. */
export function StrokeSettings({ strokes }: { strokes: readonly FlowStroke[] }) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const [first] = strokes;
  if (!first) return null;
  const { color, size } = drawnLine(first);
  const change = (set: PlainRecord, merge?: string) => {
    const patches = strokes.map(({ id }) => ({ id, set }));
    canvas.edit([{ type: 'strokes.patch', patches }], merge ? { merge } : undefined);
  };
  return (
    <>
      <ColorButton label={t('style.colour')} value={color} onPick={(picked) => change({ color: picked })} />
      <PanelButton icon={Brush} label={t('style.strokeWidth')}>
        <Amount
          label={t('style.strokeWidth')}
          value={size}
          min={1}
          max={48}
          onChange={(next) => change({ size: next }, ['stroke-size', ...strokes.map(({ id }) => id)].join(':'))}
        />
      </PanelButton>
    </>
  );
}
