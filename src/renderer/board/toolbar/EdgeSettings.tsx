import { Brush } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { BoardEdge, PlainRecord } from '../../../shared/board/model.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import { edgeStyleOf } from '../edges/boardEdges.ts';
import { Amount, ColorButton, PanelButton } from './controls.tsx';

const WIDTHS = { min: 1, max: 16 };

export function EdgeSettings({ edges }: { edges: readonly BoardEdge[] }) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const [first] = edges;
  if (!first) return null;
  const { stroke, strokeWidth } = edgeStyleOf(first.style);
  const change = (style: PlainRecord) => {
    const patches = edges.map(({ id }) => ({ id, set: { style } }));
    const merge = ['edge-style', ...Object.keys(style), ...edges.map(({ id }) => id)].join(':');
    canvas.edit([{ type: 'edges.patch', patches }], { merge });
  };
  return (
    <>
      <ColorButton
        label={t('style.colour')}
        value={stroke}
        none={t('style.themeColour')}
        shownWithout="var(--sorn-ink-faint)"
        onPick={(picked) => change({ stroke: picked })}
      />
      <PanelButton icon={Brush} label={t('style.strokeWidth')}>
        <Amount
          label={t('style.strokeWidth')}
          value={strokeWidth}
          {...WIDTHS}
          onChange={(next) => change({ strokeWidth: next })}
        />
      </PanelButton>
    </>
  );
}
