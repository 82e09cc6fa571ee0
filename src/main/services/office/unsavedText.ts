/**
 * Recovers text that was never saved, after a power failure or if LibreOffice and this program were killed. LibreOffice
 * has a copy of it in the profile of the file, but would only offer it if it were started with this profile again.
 */
import { tmpdir } from 'node:os';
import type { Application } from '../../../desktop/contract.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { durableFiles } from '../../utils/durableFiles.ts';
import { forEachIndependently } from '../../utils/independentItems.ts';
import { convertOfficeFile } from '../sheets/files/engine/libreOffice.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { findRecoveryCopy } from './editor/libreOfficeEditor.ts';
import { officeKindForFile, officeUserDataDir } from './editor/officeProcess.ts';
import { findCopiesOfAccount, hasEditorEnded } from './workingCopies.ts';

type App = Pick<Application, 'packaged' | 'folder'>;

/** Recovery copies that can't be converted, for example because they have a password. They are tried once per start. */
const failed = new Set<string>();
let running: Promise<void> = Promise.resolve();

/** Writes the text to the working copies of files that are not open, so that `findUnsyncedCopies` finds it. */
export function restoreUnsavedText(
  app: App,
  userId: string,
  isOpen: (fileId: string) => boolean,
  convert: (source: string, target: string) => Promise<unknown> = convertOfficeFile,
): Promise<void> {
  // After a failure, later calls must still work: files can't be opened without them.
  const previous = running.catch(() => {});
  running = previous.then(async () => {
    const folders = await findCopiesOfAccount(userId);
    const closed = folders.filter((folder) => !isOpen(files.basename(files.dirname(folder))));
    await forEachIndependently(closed, '[office-files] unsaved text not recovered:', async (folder) => {
      if (!(await hasEditorEnded(folder))) return;
      for (const name of await files.readDir(folder)) await restoreCopy(app, files.join(folder, name), convert);
    });
  });
  return running;
}

async function restoreCopy(app: App, copyPath: string, convert: (source: string, target: string) => Promise<unknown>) {
  const kind = officeKindForFile(copyPath);
  if (!kind) return;
  const unsaved = await findRecoveryCopy(officeUserDataDir(app, kind, copyPath), copyPath);
  if (!unsaved || failed.has(unsaved)) return;
  const folder = await files.makeTempDir(files.join(tmpdir(), 'tarvexbrd-unsaved-'));
  try {
    // LibreOffice can't open Korean names if the system's language is not installed.
    const source = files.join(folder, `unsaved${files.extname(unsaved)}`);
    const target = files.join(folder, `recovered${files.extname(copyPath)}`);
    await files.copyFile(unsaved, source);
    await convert(source, target);
    await files.chmod(copyPath, 0o600); // Windows doesn't replace write-protected files.
    await durableFiles.replace(copyPath, await files.readFile(target));
    const { mtime } = await files.stat(unsaved);
    files.updateTimesSync(copyPath, mtime, mtime);
    await files.removeFile(unsaved);
  } catch (error) {
    failed.add(unsaved);
    console.warn('[office-files] unsaved text not recovered:', messageOf(error));
  } finally {
    await files.removeDir(folder);
  }
}
