import type { ComponentProps } from 'react';
import styles from './Form.module.css';

export interface FormProps extends Omit<ComponentProps<'form'>, 'onSubmit'> {
  onSubmit: () => void;
}

/** Fields under each other. Enter in one of them sends the form, as its submit button does. */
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

/** Why nothing came of it, where that is about no single field. */
export function FormFailure({ text }: { text: string | null | undefined }) {
  if (!text) return null;
  return (
    <p className={styles.failure} role="alert">
      {text}
    </p>
  );
}
