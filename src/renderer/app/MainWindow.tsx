import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { pause } from '../../shared/async/pause.ts';
import type { StartupReadiness } from '../../shared/channels/app.ts';
import { currentAccount, subscribeAccount } from '../bridge/index.ts';
import { loadAllTexts } from '../locales/index.ts';
import { loadOnDemand } from '../platform/pages/loadOnDemand.tsx';
import { loadBeforeCleanup } from '../platform/session/accountCleanup.ts';
import { readinessOf, session, useSession } from '../platform/session/session.ts';
import { createStartupReport, markStartup } from '../platform/session/startupReport.ts';
import { Button } from '../ui/index.ts';
import { loadVisibleGlyphs, loadWholeTypeface } from '../ui/typeface.ts';
import { FullWindowMessage } from './FullWindowMessage.tsx';
import { useDesktopUpdateNotice } from './frame/updateNotice.ts';
import { SignInScreen } from './signIn/SignInScreen.tsx';

/** Contains most of the program, so it is loaded only after signing in. */
const AccountWindow = loadOnDemand(async () => {
  const [{ AccountWindow: component }] = await Promise.all([import('./AccountWindow.tsx'), loadAllTexts()]);
  return { default: component };
});
loadBeforeCleanup(AccountWindow.preload);
// Start loading as soon as the account is known, in parallel with the texts and the fonts.
const loadForAccount = () => void (currentAccount().signedIn && AccountWindow.preload());
subscribeAccount(loadForAccount);
loadForAccount();

const startup = createStartupReport({ refreshSession: session.refresh });

/** Reports the first screen once it is complete, and then preloads the rest. */
async function reportScreen(shown: StartupReadiness): Promise<void> {
  if (shown.uiState === 'authenticated') {
    // If the window of the account can't be loaded, it shows the error.
    await AccountWindow.preload().catch(() => {});
    // React renders it in the next task.
    await pause(0);
  }
  await loadVisibleGlyphs();
  markStartup('screenFirstRender');
  await startup.report(shown);
  // Signing in is then fast, and boards don't wait for the fonts.
  await Promise.all([AccountWindow.preload(), loadWholeTypeface()]);
}

export function MainWindow() {
  const state = useSession();
  useDesktopUpdateNotice();

  useEffect(() => {
    const shown = readinessOf(state);
    if (!shown) return;
    void reportScreen(shown);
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
