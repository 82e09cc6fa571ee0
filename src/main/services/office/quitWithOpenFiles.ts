/**
 * Delays a quit until the last saves of open office files are uploaded, and tells the user where later saves are
 * stored. The same notice appears after signing out: the editors stay open, but their saves never belong to the next
 * account.
 */
import type { Desktop } from '../../../desktop/contract.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { PATHS } from '../../utils/appPaths.ts';
import type { OpenOfficeFiles } from './openOfficeFiles.ts';

const NOTICES = {
  ko: {
    uploaded: '열려 있는 문서 창의 저장한 내용을 프로젝트에 올렸습니다.',
    kept: '열려 있는 문서 창의 저장한 내용을 모두 올리지는 못했습니다. 올리지 못한 내용은 이 컴퓨터에 남아 있습니다.',
    signedOut: '열려 있는 문서는 로그아웃한 뒤에는 프로젝트에 저장되지 않습니다.',
    signedOutDetail: '문서 창에서 저장한 내용은 이 폴더에 남습니다.',
    detail: '앱을 닫은 뒤 문서 창에서 저장한 내용은 올라가지 않고 이 폴더에만 남습니다.',
    close: '확인',
  },
  en: {
    uploaded: 'What you saved in the open document windows was uploaded to the project.',
    kept: 'Not everything you saved in the open document windows could be uploaded. The rest is kept on this computer.',
    signedOut: 'Open documents are not saved to the project after you sign out.',
    signedOutDetail: 'What you save in their windows stays in this folder.',
    detail: 'Anything saved in those windows after the app closes is not uploaded and stays only in this folder.',
    close: 'OK',
  },
};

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
    const texts = textsFor(application);
    const detail = `${texts.detail}\n${PATHS.OFFICE_EDIT_DIR()}`;
    await dialogs.message({
      type: 'info',
      title: application.name,
      message: texts[left],
      detail,
      buttons: [texts.close],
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
    const { signedOut, signedOutDetail, close } = textsFor(application);
    const detail = `${signedOutDetail}\n${PATHS.OFFICE_EDIT_DIR()}`;
    const box = { type: 'warning' as const, title: application.name, message: signedOut, detail, buttons: [close] };
    void dialogs.message(box).finally(() => {
      isShown = false;
    });
  };
}

function textsFor({ locale }: Desktop['application']) {
  return NOTICES[!locale || locale.toLowerCase().startsWith('ko') ? 'ko' : 'en'];
}
