/*
 * Places the sign-in views in two settings: a full screen where anybody may sign in, and a dialog
 * for the one user whose session expired. Both use `SignInArea`, which connects the views to the
 * shared `signIn` store and resets it when it goes away. The dialog also offers to sign out
 * instead, after a second click.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ReauthRequired, SessionUser } from '../../../shared/channels/auth.ts';
import { useOpenedLink } from '../../sharing/links/openedLink.ts';
import { Button } from '../../ui/index.ts';
import { BrandMark } from '../frame/BrandMark.tsx';
import { RoomDrawing } from '../frame/RoomDrawing.tsx';
import { AuthViews } from './AuthViews.tsx';
import type { AuthViewModel } from './authViewModel.ts';
import { ExpiredSessionDialog } from './ExpiredSessionDialog.tsx';
import { LocalOutboxNotice } from './LocalOutboxNotice.tsx';
import styles from './SignInScreen.module.css';
import { signIn } from './signInLinks.ts';
import { signOut } from './signOut.ts';

/** The screen of the main window while nobody is signed in. */
export function SignInScreen({ reauth }: { reauth: ReauthRequired | null }) {
  const { t } = useTranslation('auth');
  const isInvited = useOpenedLink() !== null;
  // A required new sign-in takes precedence over an opened link as the explanation. Every reason
  // except 'session_restore_failed' is described as an expired session.
  const again = reauth && t(reauth.reason === 'session_restore_failed' ? 'again.offline' : 'again.expired');
  const occasion = again ?? (isInvited ? t('invited') : null);
  return (
    <div className={styles.screen}>
      <main className={styles.form}>
        <BrandMark size={32} />
        <SignInArea account={null} occasion={occasion} />
      </main>
      <div className={styles.picture}>
        <RoomDrawing />
      </div>
    </div>
  );
}

/** Asks the user to sign in again when the session has expired. */
export function SignInAgain({ user }: { user: SessionUser }) {
  const { t } = useTranslation('auth');
  // A user without an address is passed on as '' and not as null, because null would let anybody
  // sign in here.
  return (
    <ExpiredSessionDialog>
      <SignInArea account={user.email ?? ''} occasion={t('again.kept')} />
      <LeaveWork />
    </ExpiredSessionDialog>
  );
}

/** Signs out instead. Asks for confirmation, because changes are only uploaded when this account signs in again. */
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
  // Cancel takes the focus, so pressing Enter again after the first click does not sign out.
  // `saveFirst: false` is passed only from this second step.
  return (
    <div className={styles.leave} role="alert">
      <p>{t('again.leaveMessage')}</p>
      <Button autoFocus onClick={() => setAsked(false)}>
        {t('common:actions.cancel')}
      </Button>
      <Button variant="danger" onClick={() => void signOut({ saveFirst: false })}>
        {t('again.leave')}
      </Button>
    </div>
  );
}

function SignInArea({ account, occasion }: Pick<AuthViewModel, 'account' | 'occasion'>) {
  const { mode, email } = useStore(signIn.store);
  // False only for a known account in the mode 'sign-in'. The same account gets the notice once it
  // moves on, for example to 'forgot-password'.
  const mayWaitForMail = account === null || mode !== 'sign-in';
  // `reset` is returned as the cleanup, not called here, so it runs when the area is removed. It
  // is called without its object.
  useEffect(() => signIn.reset, []);
  return (
    <div className={styles.view}>
      <AuthViews auth={signIn} account={account} occasion={occasion} />
      {mayWaitForMail && <LocalOutboxNotice email={account ?? email} />}
    </div>
  );
}
