import {
  NumberInput as MantineNumberInput,
  type NumberInputProps as MantineNumberInputProps,
  Textarea as MantineTextarea,
  type TextareaProps as MantineTextareaProps,
  TextInput as MantineTextInput,
  type TextInputProps as MantineTextInputProps,
} from '@mantine/core';
import { Eye, EyeOff, Search, X } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from './Button.tsx';
import { Shortcut } from './Shortcut.tsx';

/** `hint` says what to enter. `error` replaces it and says how to correct the input. */
type Worded<Props> = Omit<Props, 'description' | 'onChange' | 'size'> & {
  hint?: string | undefined;
  error?: string | null | undefined;
  size?: 'sm' | 'md';
  onChange: (value: string) => void;
};

export type TextFieldProps = Worded<MantineTextInputProps>;

export function TextField({ hint, error, onChange, ...rest }: TextFieldProps) {
  return (
    <MantineTextInput
      {...rest}
      error={error}
      description={error ? undefined : hint}
      onChange={(event) => onChange(event.currentTarget.value)}
    />
  );
}

/** A password field with a button that shows the password. */
export function PasswordField(props: TextFieldProps) {
  const { t } = useTranslation();
  const [shown, setShown] = useState(false);
  return (
    <TextField
      {...props}
      type={shown ? 'text' : 'password'}
      rightSectionPointerEvents="all"
      rightSection={
        <IconButton
          icon={shown ? EyeOff : Eye}
          size="sm"
          label={t(shown ? 'fields.hidePassword' : 'fields.showPassword')}
          disabled={props.disabled}
          onClick={() => setShown(!shown)}
        />
      }
    />
  );
}

export type TextAreaProps = Worded<MantineTextareaProps>;

export function TextArea({ hint, error, onChange, ...rest }: TextAreaProps) {
  return (
    <MantineTextarea
      autosize
      minRows={3}
      maxRows={10}
      {...rest}
      error={error}
      description={error ? undefined : hint}
      onChange={(event) => onChange(event.currentTarget.value)}
    />
  );
}

/** A click selects the number, so that typing replaces it. Another click sets the caret. */
export function NumberField(props: MantineNumberInputProps) {
  const hadFocus = useRef(false);
  const isNew = useRef(true);
  const selecting: MantineNumberInputProps = {
    ...props,
    // A dialog focuses its first field. Without the selection, the typed digits would be added to the number.
    onFocusCapture(event) {
      if (isNew.current) event.currentTarget.select();
      isNew.current = false;
      props.onFocusCapture?.(event);
    },
    onPointerDown(event) {
      hadFocus.current = document.activeElement === event.currentTarget;
      props.onPointerDown?.(event);
    },
    onClick(event) {
      const { selectionStart, selectionEnd } = event.currentTarget;
      if (!hadFocus.current && selectionStart === selectionEnd) event.currentTarget.select();
      props.onClick?.(event);
    },
  };
  return props.allowDecimal === false ? <WholeNumberField {...selecting} /> : <MantineNumberInput {...selecting} />;
}

/** Shows a fraction while the user types, and rounds it. If the field refused the point, "2.5" would become 25. */
function WholeNumberField({ value, onChange, onBlur, ...rest }: MantineNumberInputProps) {
  const [typed, setTyped] = useState<number | string | null>(null);
  return (
    <MantineNumberInput
      {...rest}
      allowDecimal
      // A comma separates thousands. By default, "1,920" would be pasted as 1.
      allowedDecimalSeparators={['.']}
      value={typed ?? value}
      onChange={(next) => {
        const whole = wholeNumberOf(next);
        setTyped(whole === next ? null : next);
        onChange?.(whole);
      }}
      onBlur={(event) => {
        setTyped(null);
        onBlur?.(event);
      }}
    />
  );
}

function wholeNumberOf(value: number | string): number | string {
  const text = String(value);
  if (!/\d\.\d*$/.test(text)) return value;
  // "1.920" is how some languages write 1,920.
  return /^-?[1-9]\d{0,2}\.\d{3}$/.test(text) ? Number(text.replace('.', '')) : Math.round(Number(text));
}

export interface SearchFieldProps extends Omit<TextFieldProps, 'label' | 'hint' | 'error' | 'placeholder'> {
  /** The accessible name, also shown as the placeholder. */
  label: string;
  value: string;
  /** The shortcut that focuses the field, shown while the field is empty. */
  shortcut?: string;
}

export function SearchField({ label, value, shortcut, onChange, onKeyDown, ...rest }: SearchFieldProps) {
  const { t } = useTranslation();
  const clearOnEscape = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key === 'Escape' && value && !event.nativeEvent.isComposing) {
      event.stopPropagation();
      onChange('');
    }
    onKeyDown?.(event);
  };
  return (
    <TextField
      type="search"
      {...rest}
      value={value}
      onChange={onChange}
      onKeyDown={clearOnEscape}
      aria-label={label}
      placeholder={label}
      leftSection={<Search size={16} strokeWidth={1.6} aria-hidden />}
      rightSection={
        value ? (
          <IconButton
            icon={X}
            size="sm"
            label={t('actions.clear')}
            // The field keeps the focus, so that the user can type the next query.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onChange('')}
          />
        ) : (
          shortcut && <Shortcut keys={shortcut} plain />
        )
      }
      rightSectionPointerEvents="all"
      rightSectionWidth={value || !shortcut ? undefined : 'auto'}
      rightSectionProps={value ? undefined : { style: { paddingInlineEnd: 10 } }}
    />
  );
}
