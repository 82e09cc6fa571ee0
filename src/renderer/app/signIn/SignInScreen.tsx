import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ReauthRequired, SessionUser } from '../../../shared/channels/auth.ts';
import { Button } from '../../ui/index.ts';
import { BrandMark } from '../frame/BrandMark.tsx';
import { RoomDrawing } from '../frame/RoomDrawing.tsx';
import { signOut } from '../session/signOut.ts';
import { AuthViews } from './AuthViews.tsx';
import { LocalOutboxNotice } from './LocalOutboxNotice.tsx';
import styles from './SignInScreen.module.css';
import { signIn } from './signInLinks.ts';

/** Nobody is signed in. */
export function SignInScreen({ reauth }: { reauth: ReauthRequired | null }) {
  const { t } = useTranslation('auth');
  return (
    <div className={styles.screen}>
      <main className={styles.form}>
        <BrandMark size={32} />
        <SignInArea>
          {reauth && (
            <p className={styles.notice}>
              {t(reauth.reason === 'session_restore_failed' ? 'again.offline' : 'again.expired')}
            </p>
          )}
        </SignInArea>
      </main>
      <div className={styles.picture}>
        <RoomDrawing />
      </div>
    </div>
  );
}

/**
 * The sign-in has run out over open work. It lies behind this card, and its user alone can go on with it. The card is the
 * browser's own dialog: whatever else was open cannot lie over it.
 */
export function SignInAgain({ user }: { user: SessionUser }) {
  const { t } = useTranslation('auth');
  const card = useRef<HTMLDialogElement>(null);
  useEffect(() => card.current?.showModal(), []);
  return (
    <dialog ref={card} className={styles.card} closedby="none" aria-label={t('again.title')}>
      <SignInArea account={user.email ?? ''}>
        <p className={styles.notice}>{t('again.kept')}</p>
      </SignInArea>
      <LeaveWork />
    </dialog>
  );
}

/** What could not be saved before the session ended goes with its account, so the second press decides. */
function LeaveWork() {
  const { t } = useTranslation(['auth', 'common']);
  const [asked, setAsked] = useState(false);
  if (!asked) {
    return (
      <Button variant="quiet" fullWidth onClick={() => setAsked(true)}>
        {t('again.otherAccount')}
      </Button>
    );
  }
  return (
    <div className={styles.leave} role="alert">
      <p>{t('again.leaveMessage')}</p>
      <Button onClick={() => setAsked(false)}>{t('common:actions.cancel')}</Button>
      <Button variant="danger" onClick={() => void signOut({ saveFirst: false })}>
        {t('again.leave')}
      </Button>
    </div>
  );
}

function SignInArea({ account = null, children }: { account?: string | null; children: ReactNode }) {
  const { mode, email } = useStore(signIn.store);
  useEffect(() => signIn.reset, []);
  return (
    <div className={styles.view}>
      {mode === 'sign-in' && children}
      <AuthViews auth={signIn} account={account} />
      <LocalOutboxNotice email={account ?? email} />
    </div>
  );
}
