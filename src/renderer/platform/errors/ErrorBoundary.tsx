import { Component, type ErrorInfo, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Message } from '../../ui/index.ts';
import { reportError } from './reportError.ts';

interface Props {
  /** For the error log. */
  screen: string;
  /** Leads out, beside trying again. */
  wayBack?: ReactNode;
  onRetry?: () => void;
  /** Instead of the message, for a part that has no room for one. */
  fallback?: ReactNode;
  children: ReactNode;
}

/** Keeps a broken screen from taking the window with it. */
export class ErrorBoundary extends Component<Props, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    reportError(error, { type: 'render', screen: this.props.screen, componentStack });
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    if (this.props.fallback !== undefined) return this.props.fallback;
    const retry = () => {
      this.props.onRetry?.();
      this.setState({ failed: false });
    };
    return <BrokenScreen onRetry={retry}>{this.props.wayBack}</BrokenScreen>;
  }
}

function BrokenScreen({ onRetry, children }: { onRetry: () => void; children: ReactNode }) {
  const { t } = useTranslation();
  return (
    <Message role="alert" title={t('broken.title')} detail={t('broken.detail')}>
      {children}
      <Button variant="primary" onClick={onRetry}>
        {t('actions.retry')}
      </Button>
    </Message>
  );
}
