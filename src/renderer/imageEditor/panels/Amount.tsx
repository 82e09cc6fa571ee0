/*
 * Pairs a slider with a number field for the same value, and keeps what both report between `min`
 * and `max`. Only the slider uses the converted scale; `value` and `onChange` stay in real units.
 */
import { NumberField, Slider } from '../../ui/index.ts';
import styles from './OptionBar.module.css';

interface AmountProps {
  label: string;
  value: number;
  min?: number;
  max?: number;
  unit?: string;
  onChange: (value: number) => void;
}

/** A nonlinear scale, because small values need finer steps than large ones. */
const toSlider = (value: number, max: number) => (max > 100 ? Math.sqrt(value / max) * 100 : value);
/**
 * With a maximum of 2000, the slider position 50 gives 0.25 * 2000 = 500. Position 1 gives 0.2,
 * which rounds to 0, so the caller has to raise it to `min`.
 */
const fromSlider = (value: number, max: number) => Math.round(max > 100 ? (value / 100) ** 2 * max : value);

/** A slider with a number field for exact values. */
export function Amount({ label, value, min = 0, max = 100, unit = '%', onChange }: AmountProps) {
  return (
    <div className={styles.amount}>
      <span>{label}</span>
      <Slider
        size={3}
        label={null}
        thumbLabel={label}
        value={toSlider(value, max)}
        onChange={(next) => onChange(Math.max(min, fromSlider(next, max)))}
      />
      <NumberField
        size="sm"
        hideControls
        aria-label={label}
        value={value}
        min={min}
        max={max}
        suffix={unit === '%' ? '%' : ''}
        onChange={(next) => typeof next === 'number' && next >= min && onChange(Math.min(max, next))}
      />
    </div>
  );
}
