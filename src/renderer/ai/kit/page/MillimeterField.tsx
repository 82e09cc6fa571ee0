import { NumberField } from '../../../ui/index.ts';

interface MillimeterFieldProps {
  label: string;
  description?: string | false | undefined;
  value: number;
  limits: readonly [min: number, max: number];
  /** The change for each press of an arrow key. */
  step?: number;
  onChange: (value: number) => void;
}

export function MillimeterField({ limits: [min, max], step = 10, onChange, ...field }: MillimeterFieldProps) {
  return (
    <NumberField
      {...field}
      {...{ min, max, step }}
      allowDecimal={false}
      rightSection="mm"
      // The first digits are often below the lower limit.
      onChange={(next) => typeof next === 'number' && next >= min && next <= max && onChange(next)}
    />
  );
}
