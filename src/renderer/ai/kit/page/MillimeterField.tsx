import { type KeyboardEvent, useState } from 'react';
import { parseLength } from '../../../../shared/records/lengths.ts';
import { clampNumber } from '../../../../shared/records/numbers.ts';
import { TextField } from '../../../ui/index.ts';

interface MillimeterFieldProps {
  label: string;
  value: number;
  limits: readonly [min: number, max: number];
  /** The change for each press of an arrow key. */
  step?: number;
  onChange: (value: number) => void;
}

/**
 * Other units can be typed too, such as "60 cm". While the user is typing, the field shows the typed text. Its first
 * digits are often below the lower limit.
 */
export function MillimeterField({ label, value, limits, step = 10, onChange }: MillimeterFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const clamped = (millimeters: number) => Math.round(clampNumber(millimeters, ...limits));
  const apply = () => {
    const millimeters = parseLength(typed ?? '', 'mm');
    if (!Number.isNaN(millimeters) && clamped(millimeters) !== value) onChange(clamped(millimeters));
    setTyped(null);
  };
  const stepWithArrows = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Enter') apply();
    const direction = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (!direction) return;
    event.preventDefault();
    const from = parseLength(typed ?? '', 'mm');
    onChange(clamped((Number.isNaN(from) ? value : from) + direction * step));
    setTyped(null);
  };
  return (
    <TextField
      label={label}
      rightSection={/[^\d\s.,]/.test(typed ?? '') ? null : 'mm'}
      value={typed ?? String(value)}
      onChange={(text) => {
        setTyped(text);
        const millimeters = parseLength(text, 'mm');
        if (millimeters === clamped(millimeters)) onChange(millimeters);
      }}
      onKeyDown={stepWithArrows}
      onBlur={apply}
    />
  );
}
