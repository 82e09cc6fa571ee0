import type { ComponentProps } from 'react';
import styles from './Form.module.css';

export interface FormProps extends Omit<ComponentProps<'form'>, 'onSubmit'> {
  onSubmit: () => void;
}

/** Fields in a column. Enter in one of them submits the form, as its submit button does. */
export function Form({ onSubmit, ...rest }: FormProps) {
  return (
    <form
      noValidate
      className={styles.form}
      {...rest}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    />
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
