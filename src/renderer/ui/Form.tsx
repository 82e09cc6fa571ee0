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
      onKeyDown={ignoreHeldEnter}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    />
  );
}

/** The browser submits again for every repetition of a held key. That could start many paid AI requests. */
function ignoreHeldEnter(event: KeyboardEvent): void {
  const isNewLine = event.target instanceof HTMLTextAreaElement;
  if (event.key === 'Enter' && event.repeat && !isNewLine) event.preventDefault();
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
