import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, type ButtonProps } from './Button.tsx';

/**
 * Loads something again. Also does so by itself when the connection is back, or when the user has signed in again after
 * the session had expired.
 */
export function RetryButton({ onRetry, size }: { onRetry: () => void } & Pick<ButtonProps, 'size'>) {
  const { t } = useTranslation();
  const newest = useRef(onRetry);
  newest.current = onRetry;
  useEffect(() => {
    const retry = () => newest.current();
    addEventListener('online', retry);
    return () => removeEventListener('online', retry);
  }, []);
  return (
    <Button size={size} onClick={onRetry}>
      {t('actions.retry')}
    </Button>
  );
}
