/**
 * Opens the program's own dialog for the file fields of a page. When the program runs as root, the browser runs as
 * another user, and its own dialog would show that user's files.
 */
import type { ReadableCopies } from '../browser/readableCopies.ts';
import type { AppWindow, Dialogs, FileFilter } from '../contract.ts';
import { dismiss, type Session } from '../protocol.ts';

export interface FileChooser {
  ask: Dialogs['open'];
  files: ReadableCopies;
}

export function followFileChoosers(session: Session, window: AppWindow, { ask, files }: FileChooser): void {
  dismiss(session.send('Page.setInterceptFileChooserDialog', { enabled: true }));
  session.on('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
    if (backendNodeId !== undefined) dismiss(answer(backendNodeId, mode === 'selectMultiple'));
  });

  async function answer(backendNodeId: number, multiple: boolean): Promise<void> {
    const { object } = await session.send('DOM.resolveNode', { backendNodeId });
    const call = async (functionDeclaration: string) => {
      const target = { objectId: object.objectId ?? '', functionDeclaration, returnByValue: true };
      return (await session.send('Runtime.callFunctionOn', target)).result.value;
    };
    const accept = String(await call('function () { return this.accept; }'));
    const paths = await ask({ window, multiple, filters: filtersOf(accept) });
    if (paths.length) {
      const copies = await Promise.all(paths.map(files.createCopy));
      await session.send('DOM.setFileInputFiles', { files: copies, backendNodeId });
    } else {
      await call("function () { this.dispatchEvent(new Event('cancel', { bubbles: true })); }");
    }
  }
}

const ALL_FILES: FileFilter = { name: 'All Files', extensions: ['*'] };
const EXTENSIONS: Readonly<Record<string, readonly string[]>> = {
  'image/*': ['png', 'jpg', 'jpeg', 'webp', 'gif', 'bmp', 'avif', 'tif', 'tiff', 'svg', 'psd'],
  'video/*': ['mp4', 'mov', 'webm', 'm4v'],
  'application/pdf': ['pdf'],
};

/**
 * Returns the dialog filters for the `accept` attribute of a file field. If it names an unknown type, all files are
 * offered.
 */
export function filtersOf(accept: string): FileFilter[] {
  const wanted = accept.split(',').flatMap((part) => part.trim().toLowerCase() || []);
  const known = wanted.map((part) => (part.startsWith('.') ? [part.slice(1)] : EXTENSIONS[part]));
  const extensions = known.flatMap((some) => some ?? []);
  if (!extensions.length || known.includes(undefined)) return [ALL_FILES];
  return [{ name: extensions.slice(0, 4).join(', ').toUpperCase(), extensions }, ALL_FILES];
}
