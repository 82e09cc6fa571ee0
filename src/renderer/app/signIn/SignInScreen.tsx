import { useTranslation } from 'react-i18next';
import { useMainEvent } from '../../bridge/index.ts';
import { BrandMark } from '../frame/BrandMark.tsx';
import { RoomDrawing } from '../frame/RoomDrawing.tsx';
import { session, useSession } from '../session/session.ts';
import { AuthViews } from './AuthViews.tsx';
import styles from './SignInScreen.module.css';
import { createSignIn } from './signIn.ts';

/** Outlives the screen: a recovery link can arrive while another view is shown. */
const signIn = createSignIn({ onSignedIn: session.signedIn });

export function SignInScreen() {
  const { t } = useTranslation('auth');
  const state = useSession();
  useMainEvent('auth:oauth-complete', signIn.linkAccepted);
  useMainEvent('auth:oauth-error', signIn.linkRefused);

  return (
    <div className={styles.screen}>
      <main className={styles.form}>
        <BrandMark size={32} />
        <div className={styles.view}>
          {state.status === 'signed-out' && state.reauth && <p className={styles.notice}>{t('reauth')}</p>}
          <AuthViews auth={signIn} />
        </div>
      </main>
      <div className={styles.picture}>
        <RoomDrawing />
      </div>
    </div>
  );
}
