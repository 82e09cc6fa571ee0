/**
 * Delays a quit until the last saves of open office files are uploaded, and tells the user where later saves are
 * stored. The same notice appears after signing out: the editors stay open, but their saves never belong to the next
 * account.
 */
import type { Desktop } from '../../../desktop/contract.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { mainTexts } from '../../locales/index.ts';
import { PATHS } from '../../utils/appPaths.ts';
import type { OpenOfficeFiles } from './openOfficeFiles.ts';

export function delayQuitForOfficeFiles({
  application,
  dialogs,
  openFiles,
}: Pick<Desktop, 'application' | 'dialogs'> & {
  openFiles: Pick<OpenOfficeFiles, 'isAnyOpen' | 'closeAllForQuit'>;
}): void {
  let isClosing = false;
  let mayQuit = false;

  async function closeThenQuit(): Promise<void> {
    try {
      const left = await openFiles.closeAllForQuit();
      if (left !== 'closed') await tell(left);
    } catch (error) {
      console.error('[office-files] open files could not be closed:', messageOf(error));
    }
    // Allow only this quit, because the user can still keep a window open and continue with other files.
    mayQuit = true;
    application.quit();
    mayQuit = false;
    isClosing = false;
  }

  async function tell(left: 'uploaded' | 'kept'): Promise<void> {
    const { ok, office: texts } = mainTexts(application.locale);
    const detail = `${texts.detail}\n${PATHS.OFFICE_EDIT_DIR()}`;
    await dialogs.message({
      type: 'info',
      title: application.name,
      message: texts[left],
      detail,
      buttons: [ok],
    });
  }

  application.on('before-quit', (quit) => {
    if (mayQuit || !openFiles.isAnyOpen()) return;
    quit.prevent();
    if (isClosing) return;
    isClosing = true;
    void closeThenQuit();
  });
}

/** Shows one notice for all open files. */
export function createSignedOutNotice({ application, dialogs }: Pick<Desktop, 'application' | 'dialogs'>): () => void {
  let isShown = false;
  return () => {
    if (isShown) return;
    isShown = true;
    const { ok, office } = mainTexts(application.locale);
    const detail = `${office.signedOutDetail}\n${PATHS.OFFICE_EDIT_DIR()}`;
    const box = { type: 'warning' as const, title: application.name, message: office.signedOut, detail, buttons: [ok] };
    void dialogs.message(box).finally(() => {
      isShown = false;
    });
  };
}
