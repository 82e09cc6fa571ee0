import { lazy, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { currentAccount, subscribeAccount } from '../bridge/index.ts';
import { loadBeforeCleanup } from '../platform/session/accountCleanup.ts';
import { readinessOf, session, useSession } from '../platform/session/session.ts';
import { createStartupReport, markStartup } from '../platform/session/startupReport.ts';
import { Button } from '../ui/index.ts';
import { loadWholeTypeface } from '../ui/typeface.ts';
import { FullWindowMessage } from './FullWindowMessage.tsx';
import { useDesktopUpdateNotice } from './frame/updateNotice.ts';
import { SignInScreen } from './signIn/SignInScreen.tsx';

/** Contains most of the program, so it is loaded only after signing in. */
const loadAccountWindow = async () => ({ default: (await import('./AccountWindow.tsx')).AccountWindow });
const AccountWindow = lazy(loadAccountWindow);
loadBeforeCleanup(loadAccountWindow);
// Start loading as soon as the account is known, in parallel with the texts and the fonts.
const loadForAccount = () => void (currentAccount().signedIn && loadAccountWindow());
subscribeAccount(loadForAccount);
loadForAccount();

const startup = createStartupReport({ refreshSession: session.refresh });

export function MainWindow() {
  const state = useSession();
  useDesktopUpdateNotice();

  useEffect(() => {
    const shown = readinessOf(state);
    if (!shown) return;
    markStartup('screenFirstRender');
    // Preload the rest, so that signing in is fast and boards don't wait for the fonts.
    void startup.report(shown).then(() => Promise.all([loadAccountWindow(), loadWholeTypeface()]));
  }, [state]);

  if (state.status === 'loading') return null;
  if (state.status === 'unavailable') return <SessionUnavailable />;
  if (state.status === 'signed-out') return <SignInScreen reauth={state.reauth} />;
  return <AccountWindow key={state.user.id} user={state.user} locked={state.status === 'locked'} />;
}

function SessionUnavailable() {
  const { t } = useTranslation();
  return (
    <FullWindowMessage role="alert" title={t('session.unavailable')}>
      <Button variant="primary" onClick={() => void session.refresh()}>
        {t('actions.retry')}
      </Button>
    </FullWindowMessage>
  );
}
