import type { ReactNode } from 'react';
import { Form, FormFailure } from '../../ui/index.ts';
import styles from './AuthView.module.css';

export interface AuthViewFrameProps {
  title: string;
  detail?: ReactNode;
  error: string | null;
  onSubmit: () => void;
  children: ReactNode;
}

/** The frame of all sign-in views: title, description, error message and form. */
export function AuthView({ title, detail, error, onSubmit, children }: AuthViewFrameProps) {
  return (
    <Form className={styles.view} onSubmit={onSubmit}>
      <header>
        <h1 className={styles.title}>{title}</h1>
        {detail && <p className={styles.detail}>{detail}</p>}
      </header>
      <FormFailure text={error} />
      {children}
    </Form>
  );
}
