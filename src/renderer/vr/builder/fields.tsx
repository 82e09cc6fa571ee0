/** The input fields of the settings panels. */
import { ColorInput } from '@mantine/core';
import { type ReactNode, useId, useState } from 'react';
import type { Scale } from '../../../shared/vr/viewer/fieldRules.ts';
import { VR_VIEWER_COLOR_SWATCHES } from '../../../shared/vr/vrProjectSchema.ts';
import { Select, Switch } from '../../ui/index.ts';
import styles from './fields.module.css';

export function Section({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section className={styles.section} aria-label={title}>
      {title && <h3>{title}</h3>}
      {children}
    </section>
  );
}

interface FieldProps<Value> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  disabled?: boolean;
}

/** Accepts a color as soon as it is complete, because a click outside may close the tour. */
export function ColorField({ label, value, onChange, disabled }: FieldProps<string>) {
  /** What the user is typing, which is not a color yet. */
  const [typed, setTyped] = useState<string | null>(null);
  const accept = (text: string, pattern: RegExp) => {
    const digits = pattern.exec(text.trim())?.[1];
    if (digits) onChange(`#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`.toUpperCase());
    return digits !== undefined;
  };
  return (
    <ColorInput
      label={label}
      classNames={{ root: styles.color }}
      format="hex"
      swatches={[...VR_VIEWER_COLOR_SWATCHES]}
      swatchesPerRow={6}
      withEyeDropper={false}
      fixOnBlur={false}
      disabled={disabled}
      value={typed ?? value}
      onChange={(text) => setTyped(accept(text, /^#?([0-9a-f]{6})$/i) ? null : text)}
      onBlur={() => {
        if (typed !== null) accept(typed, /^#?([0-9a-f]{3})$/i);
        setTyped(null);
      }}
    />
  );
}

export function ScaleField({ label, value, onChange, scale, disabled }: FieldProps<number> & { scale: Scale }) {
  const id = useId();
  const digits = scale.step < 0.1 ? 2 : scale.step < 1 ? 1 : 0;
  return (
    <div className={styles.scale}>
      <label htmlFor={id}>{label}</label>
      <output htmlFor={id}>{value.toFixed(digits)}</output>
      <input
        id={id}
        type="range"
        min={scale.min}
        max={scale.max}
        step={scale.step}
        value={value}
        disabled={disabled}
        onChange={(event) => onChange(event.currentTarget.valueAsNumber)}
      />
    </div>
  );
}

export function ChoiceField<Value extends string>({
  label,
  value,
  onChange,
  choices,
  disabled,
}: FieldProps<Value> & { choices: Readonly<Record<Value, string>> }) {
  return (
    <Select
      label={label}
      allowDeselect={false}
      disabled={disabled}
      data={Object.entries<string>(choices).map(([choice, text]) => ({ value: choice, label: text }))}
      value={value}
      onChange={(choice) => choice && onChange(choice as Value)}
    />
  );
}

export function SwitchField({ label, value, onChange, disabled }: FieldProps<boolean>) {
  return (
    <Switch
      classNames={{ body: styles.switch }}
      label={label}
      labelPosition="left"
      disabled={disabled}
      checked={value}
      onChange={(event) => onChange(event.currentTarget.checked)}
    />
  );
}
