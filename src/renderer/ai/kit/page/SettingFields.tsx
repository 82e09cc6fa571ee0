/** Form fields that most tools use for their settings. */
import type { ReactNode } from 'react';
import { Slider } from '../../../ui/index.ts';
import styles from './SettingFields.module.css';

export function SettingSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.section}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

interface SettingSliderProps {
  label: string;
  /** The displayed value, including its unit. */
  shown: string;
  value: number;
  min: number;
  max: number;
  step?: number;
  disabled?: boolean;
  /** The filled part of the slider starts at this value, for ranges with positive and negative values. */
  startPointValue?: number;
  onChange: (value: number) => void;
  /** Called when the user releases the slider. */
  onChangeEnd?: (value: number) => void;
  /** Called when the user double-clicks the label. */
  onReset?: () => void;
}

export function SettingSlider({ label, shown, onReset, ...range }: SettingSliderProps) {
  return (
    <div className={styles.slider}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only a shortcut; the slider has the same function */}
      <span onDoubleClick={onReset}>{label}</span>
      <output>{shown}</output>
      <Slider {...range} label={null} thumbLabel={label} />
    </div>
  );
}
