/*
 * Renders native radio buttons whose checked state follows `value`, so a choice shows only after
 * the parent has passed the new value back.
 */
import styles from './Steps.module.css';

/**
 * `label` is also the `name` of the radio buttons, so grids shown together need different labels.
 */
interface ChoiceGridProps<Value extends string> {
  label: string;
  value: Value;
  options: readonly { value: Value; label: string; detail?: string }[];
  onChange: (value: Value) => void;
}

/** Shows a few choices in two columns. */
export function ChoiceGrid<Value extends string>({ label, value, options, onChange }: ChoiceGridProps<Value>) {
  return (
    <div className={styles.choices} role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value}>
          <input type="radio" name={label} checked={option.value === value} onChange={() => onChange(option.value)} />
          <b>{option.label}</b>
          {option.detail && <small>{option.detail}</small>}
        </label>
      ))}
    </div>
  );
}
