import styles from './SegmentedChoice.module.css';

interface SegmentedChoiceProps<Value extends string> {
  value: Value;
  options: readonly { value: Value; label: string }[];
  onChange: (value: Value) => void;
  label: string;
  /** Uses the full width of its container. */
  full?: boolean;
  disabled?: boolean;
}

/** Selects one of a few options, for example a view. */
export function SegmentedChoice<Value extends string>({
  value,
  options,
  onChange,
  label,
  full = false,
  disabled = false,
}: SegmentedChoiceProps<Value>) {
  return (
    <fieldset className={`mp-seg ${full ? 'is-full ' : ''}${styles.choice}`} aria-label={label} disabled={disabled}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          onClick={() => option.value !== value && onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  );
}
