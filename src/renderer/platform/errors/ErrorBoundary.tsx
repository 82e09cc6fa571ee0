import { Component, type ErrorInfo, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Message } from '../../ui/index.ts';
import { reportError } from './reportError.ts';

interface Props {
  /** The name of the screen in the error log. */
  screen: string;
  /** A link to another page, shown next to "Try again". */
  wayBack?: ReactNode;
  onRetry?: () => void;
  /** Replaces the error message, for a component that has no space for it. */
  fallback?: ReactNode;
  /** Identifies what the component shows, such as a board. The component gets another try when this changes. */
  subject?: string;
  children: ReactNode;
}

/** Shows an error message instead of a component that failed, so that the rest of the window keeps working. */
export class ErrorBoundary extends Component<Props, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    reportError(error, { type: 'render', screen: this.props.screen, componentStack });
  }

  override componentDidUpdate({ subject }: Props, { failed: hadFailed }: { failed: boolean }) {
    // If the new subject itself has just failed, another try would only fail and be reported again.
    if (hadFailed && subject !== this.props.subject) this.setState({ failed: false });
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

/**
 * For an entry of a list. Its content may come from somebody else, and an entry that fails to render must not make the
 * whole list unusable.
 */
export function EntryBoundary({ name, children }: { name: string; children: ReactNode }) {
  const { t } = useTranslation();
  return (
    <ErrorBoundary screen="list-entry" subject={name} fallback={<li>{t('broken.entry', { name })}</li>}>
      {children}
    </ErrorBoundary>
  );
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
