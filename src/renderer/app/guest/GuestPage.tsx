/*
 * Takes a guest from a link to the board, by way of questions for a name or password if the server
 * asks them. The opening state from useOpening decides what is shown: loading, a failure with a
 * retry, the reason why the board is closed, the questions, or the board itself. When the board's
 * connection ends, it calls open again, and the new state replaces the board. Unsent edits are
 * kept in a ref of GuestPage meanwhile, so they survive until a later board can send them.
 */
import { CloudAlert, DoorClosed, Link2Off, type LucideIcon, Timer, Trash2, Users } from 'lucide-react';
import { lazy, Suspense, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { MAX_GUEST_NAME_LENGTH } from '../../../shared/board/collaboration/presence/participants.ts';
import type { GuestOpening } from '../../../shared/board/guestPage.ts';
import type { PublicBoardLinkKind } from '../../../shared/channels/publicBoardLink.ts';
import { Button, Form, FormFailure, PasswordField, TextField } from '../../ui/index.ts';
import { FullWindowMessage } from '../FullWindowMessage.tsx';
import { BrandMark } from '../frame/BrandMark.tsx';
import styles from './GuestPage.module.css';
import { type Opening, useOpening } from './opening.ts';

/** Loaded only after the server has granted access to the board. */
const GuestBoard = lazy(async () => ({ default: (await import('./GuestBoard.tsx')).GuestBoard }));

export function GuestPage({ token, kind }: { token: string; kind: PublicBoardLinkKind }) {
  const { t } = useTranslation(['guest', 'common']);
  const { state, guestName, isBusy, open } = useOpening(token);
  // A ref, because the board writes to it in callbacks and in its cleanup, where no render is
  // needed. The state below is a copy for the messages.
  const unsentEdits = useRef<RowEdits | null>(null);
  const [hasUnsentEdits, setHasUnsentEdits] = useState(false);
  useEffect(() => {
    // What the guest has typed last is only known after the board was removed from the page.
    setHasUnsentEdits(unsentEdits.current !== null);
    // The edits can't be sent any more if the link is missing or revoked, so closing the window
    // needs no question. For the other reasons, a retry could still send them.
    if (state !== 'failed' && state?.status === 'closed' && !mayOpenLater(state.reason)) return;
    // Reads the ref when the window is being closed, so edits that were saved after this effect
    // ran also count.
    const ask = (event: BeforeUnloadEvent) => unsentEdits.current && event.preventDefault();
    addEventListener('beforeunload', ask);
    return () => removeEventListener('beforeunload', ask);
  }, [state]);
  if (state === null) return <Loading />;
  if (state === 'failed') {
    // Is false without unsent edits, and the filter then drops it, so the detail is just the first
    // sentence.
    const unsent = hasUnsentEdits && t('editsWaiting');
    const detail = [t('offline.detail'), unsent].filter(Boolean).join(' ');
    return (
      <FullWindowMessage role="alert" icon={CloudAlert} title={t('offline.title')} detail={detail}>
        <Button variant="primary" busy={isBusy} onClick={() => void open()}>
          {t('common:actions.retry')}
        </Button>
      </FullWindowMessage>
    );
  }
  // Null and 'failed' are handled above, so the state is an object with a status here.
  switch (state.status) {
    case 'closed':
      return (
        <Closed reason={state.reason} hasUnsentEdits={hasUnsentEdits} isBusy={isBusy} onRetry={() => void open()} />
      );
    case 'asks':
      return (
        <Questions
          kind={kind}
          asked={state}
          knownName={guestName}
          hasUnsentEdits={hasUnsentEdits}
          isBusy={isBusy}
          open={open}
        />
      );
    case 'open':
      // The ticket is the key, so a new ticket mounts a fresh board instead of reusing the state
      // of the last one. The fallback covers the time in which the board's code is loaded.
      return (
        <Suspense fallback={<Loading />}>
          <GuestBoard key={state.ticket} opened={state} unsentEdits={unsentEdits} onEnded={open} />
        </Suspense>
      );
  }
}

function Loading() {
  const { t } = useTranslation('guest');
  return <div className={styles.loading} role="status" aria-label={t('loading')} />;
}

/**
 * Derived from the opening, so a reason added there causes a type error in the icons below until
 * it has one.
 */
type ClosedReason = (GuestOpening & { status: 'closed' })['reason'];
const CLOSED_ICONS: Readonly<Record<ClosedReason, LucideIcon>> = {
  missing: Link2Off,
  deleted: Trash2,
  revoked: Link2Off,
  expired: Timer,
  paused: DoorClosed,
  full: Users,
};

/**
 * Decides three things together: whether there is a retry button, which text explains the unsent
 * edits, and whether closing the window asks first.
 */
const mayOpenLater = (reason: ClosedReason) => reason !== 'missing' && reason !== 'revoked';

interface ClosedProps {
  reason: ClosedReason;
  hasUnsentEdits: boolean;
  isBusy: boolean;
  onRetry: () => void;
}

function Closed({ reason, hasUnsentEdits, isBusy, onRetry }: ClosedProps) {
  const { t } = useTranslation(['guest', 'common']);
  // Promises that the edits are waiting only if the board may open again.
  const unsent = hasUnsentEdits && t(mayOpenLater(reason) ? 'editsWaiting' : 'editsWithoutBoard');
  return (
    <FullWindowMessage
      icon={CLOSED_ICONS[reason]}
      title={t(`closed.${reason}.title`)}
      detail={[t(`closed.${reason}.detail`), unsent].filter(Boolean).join(' ')}
    >
      {mayOpenLater(reason) && (
        <Button variant="primary" busy={isBusy} onClick={onRetry}>
          {t('common:actions.retry')}
        </Button>
      )}
    </FullWindowMessage>
  );
}

interface QuestionsProps extends Pick<Opening, 'isBusy' | 'open'> {
  kind: PublicBoardLinkKind;
  asked: GuestOpening & { status: 'asks' };
  /**
   * Empty if the guest has not given a name yet.
   */
  knownName: string;
  /** True if the link got a new password while the guest was editing. */
  hasUnsentEdits: boolean;
}

function Questions({ kind, asked, knownName, hasUnsentEdits, isBusy, open }: QuestionsProps) {
  const { questions, problem } = asked;
  const { t } = useTranslation('guest');
  // The known name is only the initial value. Later changes of the prop don't overwrite what the
  // guest types.
  const [name, setName] = useState(knownName);
  const [password, setPassword] = useState('');
  // Example: a guest known as Mina who is asked for a password reads about the new password. A
  // newcomer who is asked for both reads the text about the name, and one who is asked only for
  // the password reads the text about that.
  const asksName = questions.includes('name');
  const asksPassword = questions.includes('password');
  // Guests who were on the board before are only asked again if the password has changed.
  const detail = asksPassword && knownName ? 'newPasswordDetail' : asksName ? 'nameDetail' : 'passwordDetail';
  // A name of spaces doesn't count, but a password of spaces does, because spaces can be part of
  // it.
  const isComplete = (!asksName || name.trim() !== '') && (!asksPassword || password !== '');
  // Spreading false adds nothing, so the answer contains only what was asked. The name is sent as
  // typed, since trimming only serves the check.
  return (
    <main className={styles.door}>
      <Form onSubmit={() => isComplete && void open({ ...(asksName && { name }), ...(asksPassword && { password }) })}>
        <BrandMark size={28} />
        <div>
          <h1 className={styles.title}>{t(`invited.${kind}`)}</h1>
          <p className={styles.detail}>{t(detail)}</p>
          {hasUnsentEdits && <p className={styles.detail}>{t('editsWaiting')}</p>}
        </div>
        {asksName && (
          <TextField
            label={t('name')}
            autoComplete="name"
            autoFocus={!knownName}
            maxLength={MAX_GUEST_NAME_LENGTH}
            value={name}
            onChange={setName}
          />
        )}
        {asksPassword && (
          <PasswordField
            label={t('password')}
            autoComplete="off"
            autoFocus={!asksName || knownName !== ''}
            value={password}
            error={problem === 'password' ? t('wrongPassword') : null}
            onChange={setPassword}
          />
        )}
        <FormFailure text={problem === 'attempts' ? t('tooManyAttempts') : null} />
        <Button type="submit" variant="primary" fullWidth busy={isBusy} disabled={!isComplete}>
          {t('enter')}
        </Button>
      </Form>
    </main>
  );
}
