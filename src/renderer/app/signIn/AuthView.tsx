import type { FormEvent, ReactNode } from 'react';
import styles from './AuthView.module.css';

export interface AuthViewFrameProps {
  title: string;
  detail?: ReactNode;
  error: string | null;
  onSubmit: () => void;
  children: ReactNode;
}

/** What all views of the sign-in area share: a title, a word about it, what went wrong, and a form. */
export function AuthView({ title, detail, error, onSubmit, children }: AuthViewFrameProps) {
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit();
  };
  return (
    <form className={styles.view} onSubmit={submit} noValidate>
      <header>
        <h1 className={styles.title}>{title}</h1>
        {detail && <p className={styles.detail}>{detail}</p>}
      </header>
      {error && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
      {children}
    </form>
  );
}
