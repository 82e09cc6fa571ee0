/*
 * Turns a failed board opening into an alert whose title, detail and buttons all depend on the
 * failure reason, with a way back to the home page in every case.
 */
import { useTranslation } from 'react-i18next';
import { openPage } from '../../platform/pages/navigation.ts';
import type { BoardOpening } from '../../project/session/useOpenBoard.ts';
import { Button, Message } from '../../ui/index.ts';

/** Explains why a board can't be opened, and offers what the user can do. */
export function OpeningFailure({ failure }: { failure: Extract<BoardOpening, { status: 'failed' }> }) {
  const { t } = useTranslation(['common', 'project']);
  // A changed account is shown as 'unreachable', so the texts come from board.unreachable and
  // board.unreachableDetail. Below, 'gone' gets no retry button, and 'unreadable' gets both retry
  // and the button that drops the data.
  const reason = failure.reason === 'account-changed' ? 'unreachable' : failure.reason;
  return (
    <Message role="alert" title={t(`project:board.${reason}`)} detail={t(`project:board.${reason}Detail`)}>
      {reason !== 'gone' && (
        <Button variant="primary" onClick={failure.retry}>
          {t('actions.retry')}
        </Button>
      )}
      {reason === 'unreadable' && (
        <Button variant="danger" onClick={() => void failure.dropUnreadable()}>
          {t('project:board.dropUnreadable')}
        </Button>
      )}
      <Button onClick={() => openPage('home')}>{t('pages.backHome')}</Button>
    </Message>
  );
}
