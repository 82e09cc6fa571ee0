import { SquareDashed } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../ui/index.ts';
import { changeData } from '../actions/selectionEdits.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import type { SettingsProps } from '../features.ts';
import { MAX_STROKE_WIDTH, type ShapeData, STROKE_STYLES, shapeOf } from '../nodes/shape/shapeOf.ts';
import { isOpenShape, SHAPES } from '../nodes/shape/shapes.ts';
import { SHAPE_ICONS } from '../tools/ToolOptionPanels.tsx';
import { Choices } from './Choices.tsx';
import { Amount, ColorButton, OpacityButton, PanelButton } from './controls.tsx';
import styles from './NodeToolbar.module.css';
import { TextSettings } from './TextSettings.tsx';

export function ShapeSettings({ items }: SettingsProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const [first] = items;
  if (!first) return null;
  const { shape, bgColor, strokeColor, strokeStyle, strokeWidth } = shapeOf(first.node);
  return (
    <>
      <PanelButton icon={SHAPE_ICONS[shape]} label={t('shape.label')}>
        {SHAPES.map((kind) => (
          <IconButton
            key={kind}
            icon={SHAPE_ICONS[kind]}
            label={t(`shape.kinds.${kind}`)}
            pressed={kind === shape}
            onClick={() => changeData<ShapeData>(canvas, { shape: kind })}
          />
        ))}
      </PanelButton>
      {!isOpenShape(shape) && (
        <ColorButton
          label={t('style.fill')}
          value={bgColor}
          none={t('style.noColour')}
          onPick={(color) => changeData<ShapeData>(canvas, { bgColor: color || 'transparent' })}
        />
      )}
      <ColorButton
        label={t('style.stroke')}
        value={strokeColor}
        of="outline"
        onPick={(picked) => changeData<ShapeData>(canvas, { strokeColor: picked })}
      />
      <PanelButton icon={SquareDashed} label={t('style.strokeStyle')}>
        <div className={styles.panel}>
          <Choices
            label={t('style.strokeStyle')}
            value={strokeStyle}
            choices={STROKE_STYLES.map((kind) => [kind, t(`style.strokes.${kind}`)])}
            onChange={(picked) => changeData<ShapeData>(canvas, { strokeStyle: picked })}
          />
          <Amount
            label={t('style.strokeWidth')}
            value={strokeWidth}
            min={1}
            max={MAX_STROKE_WIDTH}
            onChange={(picked) => changeData<ShapeData>(canvas, { strokeWidth: picked }, 'stroke-width')}
          />
        </div>
      </PanelButton>
      {!isOpenShape(shape) && <TextSettings items={items} />}
      <OpacityButton items={items} />
    </>
  );
}
