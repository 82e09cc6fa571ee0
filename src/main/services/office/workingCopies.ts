/** The copies that editors work on. Each open has a folder of its own, so that it never overwrites what an earlier one left. */

import { PATHS } from '../../utils/appPaths.ts';
import { sha256OfFile } from '../../utils/contentHash.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { CopyFiles } from './officeFileSession.ts';

/** Beside the copy: the fingerprint of the last content that the server has. */
const SAVED = '.saved';
const isOwnName = (name: string) => name === SAVED || name.startsWith('.~lock.');

export function workingCopy(fileId: string, sessionId: string): CopyFiles & { name(name: string): void } {
  const folder = files.join(PATHS.OFFICE_EDIT_DIR(), fileId, sessionId);
  let copyPath = '';
  return {
    get copyPath() {
      return copyPath;
    },
    name(name) {
      copyPath = files.join(folder, name);
    },
    stat: (path) => files.stat(path).catch(() => null),
    readFile: (path) => files.readFile(path),
    writeCopy: (bytes) => files.writeFile(copyPath, bytes, { mode: 0o600 }),
    noteSaved: (sha256) => files.writeFile(files.join(folder, SAVED), sha256),
    async removeCopy() {
      await files.removeDir(folder);
      // The file's own folder stays while it holds older copies.
      await files.removeDir(files.dirname(folder), { recursive: false }).catch(() => {});
    },
  };
}

/** The folder of a copy that was saved after a crash, a quit or a lost lease, and never uploaded. The newest, or null. */
export async function findUnsavedCopies(fileId: string): Promise<string | null> {
  const root = files.join(PATHS.OFFICE_EDIT_DIR(), fileId);
  const found: { folder: string; time: number }[] = [];
  for (const name of await files.readDir(root).catch(() => [])) {
    const folder = files.join(root, name);
    const saved = await files.readFile(files.join(folder, SAVED), 'utf8').catch(() => '');
    for (const copy of (await files.readDir(folder).catch(() => [])).filter((entry) => !isOwnName(entry))) {
      const path = files.join(folder, copy);
      const isUploaded = (await sha256OfFile(path).catch(() => saved)) === saved;
      if (!isUploaded) found.push({ folder, time: (await files.stat(path)).mtimeMs });
    }
  }
  return found.sort((one, other) => other.time - one.time)[0]?.folder ?? null;
}
