/** The input fields of the settings panels. */
import { type ReactNode, useId } from 'react';
import type { Scale } from '../../../shared/vr/viewer/fieldRules.ts';
import { VR_VIEWER_COLOR_SWATCHES } from '../../../shared/vr/vrProjectSchema.ts';
import { ColorCodeField, Select, Switch } from '../../ui/index.ts';
import styles from './fields.module.css';

/**
 * The title is both the visible heading and the accessible name. Without one, the section has
 * neither.
 */
export function Section({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section className={styles.section} aria-label={title}>
      {title && <h3>{title}</h3>}
      {children}
    </section>
  );
}

/**
 * Controlled fields: they show `value` and report a change, and the caller has to store it and
 * pass it back.
 */
interface FieldProps<Value> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  disabled?: boolean;
}

/**
 * Reports colors in upper case, so "#8d6e52" arrives as "#8D6E52" and one color has a single
 * spelling. `onChange` is taken out of the other props because it is wrapped here.
 */
export function ColorField({ onChange, ...rest }: FieldProps<string>) {
  return (
    <ColorCodeField
      {...rest}
      // Without this, the field would count as a text, and the next letters after using another control would go here.
      aria-haspopup="dialog"
      classNames={{ root: styles.color }}
      swatches={[...VR_VIEWER_COLOR_SWATCHES]}
      swatchesPerRow={6}
      withEyeDropper={false}
      onChange={(color) => onChange(color.toUpperCase())}
    />
  );
}

export function ScaleField({ label, value, onChange, scale, disabled }: FieldProps<number> & { scale: Scale }) {
  const id = useId();
  // Shows as many decimals as the step needs: a step of 0.05 gives two, so 1.5 reads "1.50", a
  // step of 0.1 gives one, and a step of 5 none.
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

/**
 * The keys of `choices` are the stored values and their texts the labels. An empty choice is
 * dropped, so the caller receives a `Value` and never null.
 */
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

/**
 * Passes on the new state as a boolean, so callers don't deal with the event.
 */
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
