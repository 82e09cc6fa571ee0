/*
 * Builds file, folder and message dialogs out of ordinary program windows that load one shared
 * page from a private scheme. Each dialog opens a window, evaluates a function in its page with a
 * view as data, and waits for the resulting action. Message boxes need one such round, while file
 * dialogs loop: an action changes the folder, filter or name, and a fresh view goes to the same
 * window until a choice is accepted. Saving over an existing file opens a message box on top of
 * that loop. Dismissal, a closed window and a failed page all end as null.
 */
import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve, sep } from 'node:path';
import type { AppWindow, Dialogs, FileFilter, MessageBox, Schemes, Windows } from '../../contract.ts';
import { pageCall } from '../../pageScript.ts';
import { answerDialogPage, type DialogAction, type DialogView, type FilesView, showInPage } from './dialogPage.ts';
import type { OpenOptions, SaveOptions } from './dialogProgram.ts';

const SCHEME = 'tarvexbrd-dialog';

/** Callers name file types in English, for example "PDF File" or "All Files". Longer names must come first. */
const KOREAN_FILE_WORDS = Object.entries({
  'All Files': '모든 파일',
  'All Supported': '지원되는 모든 파일',
  Presentations: '프레젠테이션',
  Special: '기타 파일',
  Images: '이미지',
  Image: '이미지',
  Files: '파일',
  File: '파일',
  Archive: '압축 파일',
  Backup: '백업',
  Project: '프로젝트',
  Plugin: '플러그인',
});

const TEXTS = {
  en: {
    up: 'Up',
    open: 'Open',
    save: 'Save',
    choose: 'Choose folder',
    cancel: 'Cancel',
    name: 'Name',
    replace: 'Replace',
    exists: (name: string) => `"${name}" already exists. Replace it?`,
    fileType: (name: string) => name,
  },
  ko: {
    up: '위로',
    open: '열기',
    save: '저장',
    choose: '폴더 선택',
    cancel: '취소',
    name: '이름',
    replace: '바꾸기',
    exists: (name: string) => `"${name}" 파일이 이미 있습니다. 바꿀까요?`,
    // Each entry replaces its first match in the result of the entries before it. "All Files"
    // becomes "모든 파일" at once; if "Files" ran first, "All 파일" would remain. "PDF File" becomes
    // "PDF 파일".
    fileType: (name: string) =>
      KOREAN_FILE_WORDS.reduce((text, [english, korean]) => text.replace(english, korean), name),
  },
};

export const dialogTexts = (locale: string) => (/^ko/i.test(locale) ? TEXTS.ko : TEXTS.en);

interface DialogWindow {
  /** Returns null if the user dismissed the dialog or its window has closed. */
  show(view: DialogView): Promise<DialogAction>;
  close(): void;
}

/** Shows dialogs in windows of the program, for desktops without dialogs of their own. */
export function createPageDialogs({
  windows,
  schemes,
  getLocale,
}: {
  windows: Pick<Windows, 'create'>;
  schemes: Pick<Schemes, 'handle' | 'pageAddress'>;
  getLocale: () => string;
}): Omit<Dialogs, 'error'> {
  // A function, so that the locale is read anew for each use and a language change needs no new
  // dialogs object.
  const texts = () => dialogTexts(getLocale());
  schemes.handle(SCHEME, async () => answerDialogPage());

  async function openWindow(
    options: { window?: AppWindow | null; title?: string },
    size: { width: number; height: number },
  ): Promise<DialogWindow> {
    const window = windows.create({
      ...size,
      title: options.title,
      parent: options.window ?? undefined,
      modal: true,
      minimizable: false,
      maximizable: false,
    });
    // Registered before the page loads, so that closing the window during the load also ends the
    // wait below.
    const closed = new Promise<null>((resolve) => window.once('closed', () => resolve(null)));
    await Promise.race([window.page.load(schemes.pageAddress(`${SCHEME}://dialog/`)), closed]);
    // The race above may have ended because the window closed, and then there is no title left to
    // set.
    if (options.title && !window.destroyed) window.setTitle(options.title);
    return {
      async show(view) {
        if (window.destroyed) return null;
        const action = window.page.evaluate(pageCall(showInPage, view)) as Promise<DialogAction>;
        // If the page fails or goes away during the evaluation, the rejection becomes null, the
        // same answer as a dismissal.
        return Promise.race([action.catch(() => null), closed]);
      },
      close: () => window.destroy(),
    };
  }

  async function message(options: MessageBox): Promise<number> {
    const { message, detail = '', buttons, defaultId = 0, cancelId = 0, signal } = options;
    const dialog = await openWindow(options, { width: 480, height: 240 });
    signal?.addEventListener('abort', dialog.close);
    // The signal may have aborted while the window was opening, before the listener existed. The
    // window is then destroyed, `show` returns null and the caller gets `cancelId`.
    if (signal?.aborted) dialog.close();
    const action = await dialog.show({ kind: 'message', message, detail, buttons, defaultId });
    signal?.removeEventListener('abort', dialog.close);
    dialog.close();
    return action?.kind === 'press' ? action.button : cancelId;
  }

  /** Lets the user browse folders until `accept` accepts the choice. */
  async function chooseFiles(
    options: OpenOptions & SaveOptions,
    view: Pick<FilesView, 'chooses' | 'multiple'> & { accept: string; saves: boolean },
    accept: (paths: string[]) => Promise<boolean>,
  ): Promise<string[]> {
    const { defaultPath = '', filters = [] } = options;
    const dialog = await openWindow(options, { width: 720, height: 520 });
    // A trailing separator marks a folder: "/home/a/" opens that folder with no name, while
    // "/home/a/b.pdf" opens "/home/a" and, when saving, suggests "b.pdf". An empty path gives ".",
    // which resolves to the working directory.
    let folder = defaultPath.endsWith(sep) ? defaultPath : dirname(defaultPath);
    let name = view.saves ? basename(defaultPath.endsWith(sep) ? '' : defaultPath) : null;
    let filter = 0;
    try {
      // Each pass reads the folder again and shows the complete state, so the page need not
      // remember anything between actions.
      for (;;) {
        const action = await dialog.show({
          kind: 'files',
          folder: resolve(folder),
          entries: await listFolder(folder, view.chooses, filters[filter]),
          chooses: view.chooses,
          multiple: view.multiple,
          name,
          filters: filters.map((one) => one.name),
          filter,
          texts: { ...texts(), accept: view.accept },
        });
        if (!action) return [];
        if (action.kind === 'enter') folder = resolve(folder, action.folder);
        if (action.kind === 'filter') filter = action.filter;
        if (action.kind === 'choose') {
          // A plain name lands in the current folder, but an absolute path replaces it, as
          // `resolve` lets the last absolute part win.
          const paths = action.names.map((one) => resolve(folder, one));
          if (await accept(paths)) return paths;
          // After a refusal the dialog stays open. When saving, it keeps the refused name, so the
          // user can edit it instead of starting over.
          name = view.saves ? basename(paths[0] ?? '') : null;
        }
      }
    } finally {
      // Also runs when listing or `accept` throws; otherwise the modal window would keep its
      // parent blocked.
      dialog.close();
    }
  }

  return {
    message,
    open: ({ folder = false, multiple = false, ...options }) =>
      chooseFiles(
        options,
        {
          chooses: folder ? 'folders' : 'files',
          multiple,
          accept: options.buttonLabel ?? (folder ? texts().choose : texts().open),
          saves: false,
        },
        async (paths) => paths.length > 0,
      ),
    async save(options) {
      const view = {
        chooses: 'files',
        multiple: false,
        accept: options.buttonLabel ?? texts().save,
        saves: true,
      } as const;
      const [path] = await chooseFiles(options, view, async ([wanted = '']) => {
        // A new file is accepted only if its folder exists, because nothing here creates folders.
        if (!existsSync(wanted)) return existsSync(dirname(wanted));
        const question = texts().exists(basename(wanted));
        const buttons = [texts().replace, texts().cancel];
        // Only button 0, "Replace", accepts the path. Cancel is both the default and the answer to
        // a dismissal, so closing the question never overwrites the file.
        return (await message({ ...options, message: question, buttons, defaultId: 1, cancelId: 1 })) === 0;
      });
      return path ?? null;
    },
  };
}

/** Lists folders first and leaves out hidden files. A folder that can't be read appears empty. */
async function listFolder(folder: string, chooses: FilesView['chooses'], filter: FileFilter | undefined) {
  const names = (await readdir(folder).catch(() => [])).filter((name) => !name.startsWith('.'));
  const entries = await Promise.all(
    names.map(async (name) => {
      // `stat` follows links, so a link to a folder can be entered like a folder. An entry that
      // can't be examined, such as a broken link, is treated as a file.
      const found = await stat(join(folder, name)).catch(() => null);
      return { name, isFolder: found?.isDirectory() ?? false };
    }),
  );
  const fits = (name: string) => {
    // Without a filter everything fits. "Photo.PNG" is compared as "png", so filters must list
    // extensions in lower case and without the dot.
    const extensions = filter?.extensions ?? ['*'];
    return extensions.includes('*') || extensions.includes(extname(name).slice(1).toLowerCase());
  };
  // Folders pass regardless of the filter, or the user could not browse through them. Numeric
  // comparison puts "page2" before "page10".
  return entries
    .filter(({ name, isFolder }) => isFolder || (chooses === 'files' && fits(name)))
    .sort(
      (a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name, undefined, { numeric: true }),
    );
}
