/*
 * Starts a window of the desktop program. The address's query decides which page the window shows,
 * and that page begins to load while the texts and the session are still being fetched. Listeners
 * are set up before this wait, and rendering follows once it is over. Windows other than the main
 * one load more texts up front and show their own notice when the session has expired.
 */
import { type ComponentType, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { z } from 'zod';
import { hasDesktopBridge, invokeMain } from '../bridge/index.ts';
import { i18n, loadAllTexts, startTexts } from '../locales/index.ts';
import { windowClose } from '../platform/closing/index.ts';
import { followPrintShortcut } from '../platform/downloads/usePrintShortcut.ts';
import { ErrorBoundary } from '../platform/errors/ErrorBoundary.tsx';
import { reportError, reportUncaughtErrors } from '../platform/errors/reportError.ts';
import { languageSetting } from '../platform/language.ts';
import { showNoticeOfLastPage } from '../platform/noticeAfterReload.ts';
import { openClickedExternalLinks } from '../platform/openExternalLink.ts';
import { hideLinkAddresses } from '../platform/pages/linkAddresses.ts';
import { loadOnDemand } from '../platform/pages/loadOnDemand.tsx';
import { session } from '../platform/session/session.ts';
import { themeSetting } from '../ui/appearance.ts';
import { loadWholeTypeface } from '../ui/typeface.ts';
import { UiProvider } from '../ui/UiProvider.tsx';
import { FullWindowMessage } from './FullWindowMessage.tsx';
import { matchTitleBar } from './frame/titleBar.ts';
import { ExpiredSessionNotice } from './signIn/ExpiredSessionNotice.tsx';
import { followSignInLinks } from './signIn/signInLinks.ts';
import { type WindowRole, windowRoleOf } from './windowRole.ts';

// The content policy forbids `eval`, and zod would cause a console error by testing for it.
z.config({ jitless: true });

/**
 * Has the shape of a module with a default export, as lazy loading in React expects. The pages use
 * named exports, so each entry below wraps its own.
 */
type LoadWindow = () => Promise<{ default: ComponentType }>;

/** The page of each type of window. */
const WINDOWS: Partial<Record<WindowRole, LoadWindow>> = {
  // The import sits inside the function, so a window loads only the code of its own page.
  main: async () => ({ default: (await import('./MainWindow.tsx')).MainWindow }),
  library: async () => ({ default: (await import('../library/window/LibraryWindow.tsx')).LibraryWindow }),
  pageDocument: async () => ({ default: (await import('./documentWindow/PageWindow.tsx')).PageWindow }),
  slideDocument: async () => ({ default: (await import('./documentWindow/SlideWindow.tsx')).SlideWindow }),
  vrBuilder: async () => ({ default: (await import('../vr/builder/VrBuilderApp.tsx')).VrBuilderApp }),
};

/**
 * The order matters: error reporting comes first so that it covers the later steps, and the first
 * render has to wait for the texts.
 */
async function start(): Promise<void> {
  reportUncaughtErrors();
  const query = new URLSearchParams(location.search);
  const role = windowRoleOf(query);
  // Called before the wait below, because this call already starts loading the page.
  const Window = windowPage(query);
  session.follow();
  followSignInLinks();
  // Start before the first render, because the main process may ask at any time whether the window can close.
  windowClose.follow();
  // Without the bridge the second entry is just `false`, which `Promise.all` accepts as finished,
  // so no session is requested.
  await Promise.all([loadWords(role), hasDesktopBridge() && session.refresh()]);

  hideLinkAddresses();
  openClickedExternalLinks();
  followPrintShortcut();
  matchTitleBar(themeSetting.value());
  // The call above sets the title bar once, and this keeps it in step with later theme changes.
  themeSetting.subscribe(() => matchTitleBar(themeSetting.value()));
  // Only the main window reports the language, so the main process doesn't get the same message
  // from each open window.
  if (role === 'main') {
    reportLanguage();
    languageSetting.subscribe(reportLanguage);
  }

  const container = document.getElementById('root');
  if (!container) throw new Error('The page has no root element');
  // Receives the render errors that no error boundary has caught.
  createRoot(container, { onUncaughtError: (error) => reportError(error, { type: 'render' }) }).render(
    <UiProvider>
      <ErrorBoundary screen="window">
        <Suspense fallback={null}>
          <Window />
          {role !== 'main' && <ExpiredSessionNotice />}
        </Suspense>
      </ErrorBoundary>
    </UiProvider>,
  );
  showNoticeOfLastPage();
}

/** The dialogs of the main process use the same language. */
function reportLanguage(): void {
  // In a plain browser there is no main process to tell. If the call fails, the dialogs merely
  // keep their language, so a warning is enough.
  if (!hasDesktopBridge()) return;
  invokeMain('window:set-language', languageSetting.value()).catch((error) => {
    console.warn('[language] dialogs keep their language:', error);
  });
}

/**
 * Chooses the component but renders nothing yet. The messages call `i18n.t` inside their
 * component, since the texts aren't loaded when this function runs.
 */
function windowPage(query: URLSearchParams): ComponentType {
  // Vite replaces `DEV` with a constant, so production builds leave out this page. It is checked
  // before the bridge, which lets the page open in a normal browser during development.
  if (import.meta.env.DEV && query.get('mode') === 'kit') {
    return loadOnDemand(async () => ({ default: (await import('./gallery/KitGallery.tsx')).KitGallery }));
  }
  if (import.meta.env.DEV && query.get('mode') === 'board-lab') {
    return loadOnDemand(async () => ({ default: (await import('../board/lab/BoardLab.tsx')).BoardLab }));
  }
  if (!hasDesktopBridge()) return () => <FullWindowMessage title={i18n.t('common:window.noBridge')} />;
  const role = windowRoleOf(query);
  // Stays empty both for an unknown role and for a role without an entry in `WINDOWS`. Either way
  // the window shows a message instead of staying blank.
  const load = role && WINDOWS[role];
  if (!load) return () => <FullWindowMessage title={i18n.t('common:window.unknown')} />;
  const Window = loadOnDemand(load);
  // Load the page in parallel with the texts and the session. Rendering it reports errors.
  Window.preload().catch(() => {});
  return Window;
}

/** Loads the texts and fonts that the first render needs. */
async function loadWords(role: WindowRole | null): Promise<void> {
  // This includes windows without a known role. The remaining texts load only after `startTexts`
  // has finished, while the typeface loads alongside both.
  if (role !== 'main') {
    await Promise.all([startTexts(languageSetting).then(loadAllTexts), loadWholeTypeface()]);
    return;
  }
  // The sign-in screen may come first.
  await startTexts(languageSetting, ['auth']);
}

void start();
