import type { CSSProperties } from 'react';
import type { VrButtonDesign, VrGlobalOptionSet } from '../../../../shared/vr/model.ts';
import styles from './OptionButtons.module.css';

export interface OptionButtonsProps {
  sets: readonly VrGlobalOptionSet[];
  design: VrButtonDesign;
  label: string;
  isActive: (id: string) => boolean;
  /** Returns true if the scene has no panorama for this option set. */
  isEmpty: (id: string) => boolean;
  onPress: (id: string) => void;
}

export function OptionButtons({ sets, design, label, isActive, isEmpty, onPress }: OptionButtonsProps) {
  const { style, buttonScale, textScale, bgColor, textColor } = design;
  const looks = {
    '--button-scale': buttonScale,
    '--text-scale': textScale,
    '--button-bg': bgColor,
    '--button-text': textColor,
  } as CSSProperties;
  return (
    // biome-ignore lint/a11y/useSemanticElements: some browsers can't lay out a fieldset as a row
    <div className={styles.options} style={looks} data-style={style} role="group" aria-label={label}>
      {sets.map(({ id, name }) => (
        <button
          key={id}
          type="button"
          aria-pressed={isActive(id)}
          disabled={isEmpty(id) && !isActive(id)}
          onClick={() => onPress(id)}
        >
          {name}
        </button>
      ))}
    </div>
  );
}
