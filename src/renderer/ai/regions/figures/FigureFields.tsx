/*
 * Edits the look and the height of one figure and reports with each change whether it continues a
 * drag. Both sliders share one ref for this: the first change of a drag reports false, the
 * following ones true, until the end of the drag resets it.
 */
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { FigureLookFields } from '../../../board/figures/FigureLookFields.tsx';
import { SettingSlider } from '../../kit/page/SettingFields.tsx';
import { FIGURE_HEIGHT, type Figure, withLook } from './figure.ts';

interface FigureFieldsProps {
  figure: Figure;
  /** `isContinued` is true if the change belongs to the same drag as the last one. */
  onChange: (changes: Partial<Figure>, isContinued: boolean) => void;
}

export function FigureFields({ figure, onChange }: FigureFieldsProps) {
  const { t } = useTranslation('regions');
  const isDragging = useRef(false);
  const drag = (changes: Partial<Figure>) => {
    // The old value is passed on before it is set. In the other order, the first change would
    // already count as continued and join the previous undo step.
    onChange(changes, isDragging.current);
    isDragging.current = true;
  };
  const end = () => {
    isDragging.current = false;
  };
  return (
    <>
      <FigureLookFields
        look={figure}
        onChange={(changes) => {
          const next = withLook(figure, changes);
          // Only the hidden part has a slider.
          if (changes.occlusion) drag(next);
          else onChange(next, false);
        }}
        onChangeEnd={end}
      />
      <SettingSlider
        label={t('figureSize')}
        shown={`${Math.round(figure.height * 100)}%`}
        value={figure.height}
        min={FIGURE_HEIGHT.least}
        max={FIGURE_HEIGHT.most}
        step={0.01}
        onChange={(height) => drag({ height })}
        onChangeEnd={end}
      />
    </>
  );
}
