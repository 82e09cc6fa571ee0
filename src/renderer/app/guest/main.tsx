/**
 * The page that a guest link opens. It runs in any browser without the desktop program, and connects only to its own
 * server.
 */
import './blockedStorage.ts';
import '../../platform/olderBrowsers.ts';
import { createRoot } from 'react-dom/client';
import { z } from 'zod';
import { GUEST_LINK_PATHS } from '../../../shared/board/guestPage.ts';
import { startTexts } from '../../locales/index.ts';
import { ErrorBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { languageSetting } from '../../platform/language.ts';
import { UiProvider } from '../../ui/UiProvider.tsx';
import { GuestPage } from './GuestPage.tsx';
import { tokenOfPath } from './opening.ts';

// The page's security policy forbids `eval`, and zod would cause a console error by testing for it.
z.config({ jitless: true });

async function start(): Promise<void> {
  await startTexts(languageSetting);
  const container = document.getElementById('root');
  if (!container) throw new Error('The page has no root element');
  const [, path = ''] = location.pathname.split('/');
  createRoot(container).render(
    <UiProvider>
      {/* Only a reload repeats the download of a script that failed. */}
      <ErrorBoundary screen="guest" onRetry={() => location.reload()}>
        <GuestPage token={tokenOfPath(location.pathname)} kind={GUEST_LINK_PATHS[path] ?? 'view'} />
      </ErrorBoundary>
    </UiProvider>,
  );
}

void start();
