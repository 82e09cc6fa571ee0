import {
  Textarea as MantineTextarea,
  type TextareaProps as MantineTextareaProps,
  TextInput as MantineTextInput,
  type TextInputProps as MantineTextInputProps,
} from '@mantine/core';
import { Eye, EyeOff, Search, X } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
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
          // Users continue to type in the field.
          onMouseDown={(event) => event.preventDefault()}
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
