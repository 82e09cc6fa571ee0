import { ColorInput, type ColorInputProps, convertHsvaTo, isColorValid, parseColor } from '@mantine/core';
import { useState } from 'react';

interface ColorCodeFieldProps extends ColorInputProps {
  value: string;
  /** Receives a code such as "#8d6e52". */
  onChange: (color: string) => void;
}

/**
 * Accepts a color as soon as it has six digits, because a click outside may close the panel. The first three of them are
 * already a color, too. So shorter codes are only accepted when the user leaves the field.
 */
export function ColorCodeField({ value, onChange, ...rest }: ColorCodeFieldProps) {
  /** What the user is typing, which is not a color yet. */
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <ColorInput
      {...rest}
      format="hex"
      fixOnBlur={false}
      value={typed ?? value}
      onChange={(text) => {
        const [, digits] = /^#?([0-9a-f]{6})$/i.exec(text.trim()) ?? [];
        setTyped(digits ? null : text);
        if (digits) onChange(`#${digits.toLowerCase()}`);
      }}
      onBlur={() => {
        if (typed !== null && isColorValid(typed)) onChange(convertHsvaTo('hex', parseColor(typed)));
        setTyped(null);
      }}
    />
  );
}
