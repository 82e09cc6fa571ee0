import type { ComponentProps, KeyboardEvent } from 'react';
import styles from './Form.module.css';

export interface FormProps extends Omit<ComponentProps<'form'>, 'onKeyDown' | 'onSubmit'> {
  onSubmit: () => void;
}

/** Fields in a column. Enter in one of them submits the form, as its submit button does. */
export function Form({ onSubmit, ...rest }: FormProps) {
  return (
    <form
      noValidate
      className={styles.form}
      {...rest}
      onKeyDown={handleEnter}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    />
  );
}

function handleEnter(event: KeyboardEvent<HTMLFormElement>): void {
  const { currentTarget: form, target } = event;
  if (event.key !== 'Enter' || target instanceof HTMLTextAreaElement) return;
  // In a form without a submit button, the browser ignores Enter after the user has selected an option.
  // With a button, the browser submits by clicking it, which does nothing while the button is disabled or busy.
  const isOption = target instanceof HTMLInputElement && target.type === 'radio';
  const isIgnored = isOption && !form.querySelector('[type="submit"]');
  // The browser submits again for every repetition of a held key. That could start many paid AI requests.
  if (event.repeat || isIgnored) event.preventDefault();
  if (!event.repeat && isIgnored) form.requestSubmit();
}

/**
 * Settings of a longer or paid action. Enter only applies the value of a field, for example a typed width, so the button
 * that starts the action needs `onClick`.
 */
export function SettingsForm(props: Omit<ComponentProps<'form'>, 'onSubmit'>) {
  return (
    <form noValidate data-composer className={styles.form} {...props} onSubmit={(event) => event.preventDefault()} />
  );
}

/** The error of a submit that does not belong to a single field. */
export function FormFailure({ text }: { text: string | null | undefined }) {
  if (!text) return null;
  return (
    <p className={styles.failure} role="alert">
      {text}
    </p>
  );
}
