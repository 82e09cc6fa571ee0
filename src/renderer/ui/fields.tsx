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

interface TypedNumber {
  text: number | string;
  /** What `onChange` received: the text, or a rounded number if the field only takes whole ones. */
  sent: number | string;
  /** The `value` property of the field after that. If it changes to another number, that replaces the text. */
  value: MantineNumberInputProps['value'];
}

/**
 * A click selects the number, so that typing replaces it. Another click sets the caret. Until the user leaves the field,
 * it shows the typed text, even if that is empty or the caller ignores it, unless the value is changed elsewhere.
 */
export function NumberField(props: MantineNumberInputProps) {
  const { value, clampBehavior } = props;
  const isWhole = props.allowDecimal === false;
  const hadFocus = useRef(false);
  const isNew = useRef(true);
  const [typed, setTyped] = useState<TypedNumber | null>(null);
  const isAccepted = typed !== null && Number(typed.sent) === Number(value);
  if (typed && typed.value !== value) setTyped(isAccepted ? { ...typed, value } : null);
  return (
    <MantineNumberInput
      {...props}
      // If a whole number refused the point, "2.5" would become 25.
      allowDecimal
      // A comma separates thousands. By default, "1,920" would be pasted as 1.
      {...(isWhole && { allowedDecimalSeparators: ['.'] })}
      // Some callers ignore incomplete numbers. Leaving the field must not replace the value with the nearest limit.
      {...(typed && !isAccepted && clampBehavior !== 'strict' && { clampBehavior: 'none' })}
      value={value === undefined ? undefined : (typed?.text ?? value)}
      onChange={(text) => {
        const sent = isWhole ? wholeNumberOf(text) : text;
        setTyped({ text, sent, value });
        props.onChange?.(sent);
      }}
      onBlur={(event) => {
        setTyped(null);
        props.onBlur?.(event);
      }}
      // A dialog focuses its first field. Without the selection, the typed digits would be added to the number.
      onFocusCapture={(event) => {
        if (isNew.current) event.currentTarget.select();
        isNew.current = false;
        props.onFocusCapture?.(event);
      }}
      onPointerDown={(event) => {
        hadFocus.current = document.activeElement === event.currentTarget;
        props.onPointerDown?.(event);
      }}
      onClick={(event) => {
        const { selectionStart, selectionEnd } = event.currentTarget;
        if (!hadFocus.current && selectionStart === selectionEnd) event.currentTarget.select();
        props.onClick?.(event);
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
