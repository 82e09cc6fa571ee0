import { useState } from 'react';
import { clampNumber } from '../../../../shared/records/numbers.ts';
import { NumberField } from '../../../ui/index.ts';

interface MillimeterFieldProps {
  label: string;
  value: number;
  limits: readonly [min: number, max: number];
  onChange: (value: number) => void;
}

/** While the user is typing, the field shows the typed number. Its first digits are often below the lower limit. */
export function MillimeterField({ label, value, limits, onChange }: MillimeterFieldProps) {
  const [typed, setTyped] = useState<number | string | null>(null);
  const clamped = (millimeters: number) => Math.round(clampNumber(millimeters, ...limits));
  return (
    <NumberField
      label={label}
      suffix=" mm"
      step={10}
      min={limits[0]}
      max={limits[1]}
      clampBehavior="none"
      allowDecimal={false}
      value={typed ?? value}
      onChange={(next) => {
        setTyped(next);
        if (typeof next === 'number' && next === clamped(next)) onChange(next);
      }}
      onBlur={() => {
        if (Number(typed) > 0) onChange(clamped(Number(typed)));
        setTyped(null);
      }}
    />
  );
}
