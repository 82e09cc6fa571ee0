import styles from './OptionCards.module.css';

interface OptionCardsProps<Value extends string> {
  label: string;
  value: Value | null;
  options: readonly { value: Value; label: string; detail?: string }[];
  onChange: (value: Value) => void;
}

/** Shows a few options, each with a short description. */
export function OptionCards<Value extends string>({ label, value, options, onChange }: OptionCardsProps<Value>) {
  return (
    <div className={styles.options} role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value} className={styles.option}>
          <input
            type="radio"
            name={label}
            value={option.value}
            checked={option.value === value}
            onChange={() => onChange(option.value)}
          />
          <span>{option.label}</span>
          {option.detail && <small>{option.detail}</small>}
        </label>
      ))}
    </div>
  );
}
