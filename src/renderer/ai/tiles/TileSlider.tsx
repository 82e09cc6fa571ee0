import { Slider } from '../../ui/index.ts';
import styles from './TileFields.module.css';

interface TileSliderProps {
  label: string;
  /** The value with its unit. */
  shown: string;
  value: number;
  min: number;
  max: number;
  step?: number;
  onChange: (value: number) => void;
}

export function TileSlider({ label, shown, ...range }: TileSliderProps) {
  return (
    <div className={styles.slider}>
      <span>{label}</span>
      <output>{shown}</output>
      <Slider {...range} label={null} thumbLabel={label} />
    </div>
  );
}
