import { SquareDashed } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { SHAPE_DEFAULTS } from '../../../shared/board/nodes/nodeFactories.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { IconButton } from '../../ui/index.ts';
import { changeData } from '../actions/selectionEdits.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import type { SettingsProps } from '../features.ts';
import { colourOf } from '../nodes/colours.ts';
import { isOpenShape, normalizeShape, SHAPES } from '../nodes/shape/shapes.ts';
import { SHAPE_ICONS } from '../tools/ToolOptionPanels.tsx';
import { Choices } from './Choices.tsx';
import { Amount, ColourButton, OpacityButton, PanelButton } from './controls.tsx';
import styles from './NodeToolbar.module.css';
import { TextSettings } from './TextSettings.tsx';

export function ShapeSettings({ items }: SettingsProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const data: PlainRecord = items[0]?.node.data ?? {};
  const shape = normalizeShape(data.shape);
  return (
    <>
      <PanelButton icon={SHAPE_ICONS[shape]} label={t('shape.label')}>
        {SHAPES.map((kind) => (
          <IconButton
            key={kind}
            icon={SHAPE_ICONS[kind]}
            label={t(`shape.kinds.${kind}`)}
            pressed={kind === shape}
            onClick={() => changeData(canvas, () => ({ shape: kind }))}
          />
        ))}
      </PanelButton>
      {!isOpenShape(shape) && (
        <ColourButton
          label={t('style.fill')}
          value={colourOf(data.bgColor)}
          none={t('style.noColour')}
          onPick={(colour) => changeData(canvas, () => ({ bgColor: colour || 'transparent' }))}
        />
      )}
      <ColourButton
        label={t('style.stroke')}
        value={colourOf(data.strokeColor) || SHAPE_DEFAULTS.strokeColor}
        of="outline"
        onPick={(strokeColor) => changeData(canvas, () => ({ strokeColor }))}
      />
      <PanelButton icon={SquareDashed} label={t('style.strokeStyle')}>
        <div className={styles.panel}>
          <Choices
            label={t('style.strokeStyle')}
            value={textOf(data.strokeStyle) || 'solid'}
            choices={(['solid', 'dashed', 'dotted'] as const).map((kind) => [kind, t(`style.strokes.${kind}`)])}
            onChange={(strokeStyle) => changeData(canvas, () => ({ strokeStyle }))}
          />
          <Amount
            label={t('style.strokeWidth')}
            value={typeof data.strokeWidth === 'number' ? data.strokeWidth : SHAPE_DEFAULTS.strokeWidth}
            min={1}
            max={24}
            onChange={(strokeWidth) => changeData(canvas, () => ({ strokeWidth }), 'stroke-width')}
          />
        </div>
      </PanelButton>
      {!isOpenShape(shape) && <TextSettings items={items} />}
      <OpacityButton items={items} />
    </>
  );
}
