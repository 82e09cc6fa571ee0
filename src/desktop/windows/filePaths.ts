import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { dismiss, type Session } from '../protocol.ts';

/** A folder with more files is hardly a folder of photos, and would block the page. */
const MOST_FILES = 1000;
/** Files that operating systems add to folders. */
const SYSTEM_FILES = /^(\.|thumbs\.db$|desktop\.ini$)/i;

/**
 * Returns the paths of the files in a global variable of the page; a file that a script created has an empty path. If the
 * variable also has an `input` element and there are folders, the files in them are put into that element, and their paths
 * are returned.
 */
export async function readFilePaths(session: Session, name: string): Promise<string[]> {
  const { result: list } = await session.send('Runtime.evaluate', {
    expression: `window[${JSON.stringify(name)}]`,
    objectGroup: name,
  });
  if (!list.objectId) return [];
  const { result: members } = await session.send('Runtime.getProperties', {
    objectId: list.objectId,
    ownProperties: true,
  });
  const files = members.flatMap(({ name: key, value }) => (/^\d+$/.test(key) && value?.objectId) || []);
  const input = members.find(({ name: key }) => key === 'input')?.value?.objectId;
  const read = async () => {
    const paths = await Promise.all(
      files.map(async (objectId) => (await session.send('DOM.getFileInfo', { objectId })).path),
    );
    const inFolders = input && paths.every(Boolean) ? await readFolders(paths) : null;
    if (!inFolders) return paths;
    await session.send('DOM.setFileInputFiles', { files: inFolders, objectId: input });
    return inFolders;
  };
  // Otherwise, the page could never free the files.
  return read().finally(() => dismiss(session.send('Runtime.releaseObjectGroup', { objectGroup: name })));
}

/** Replaces folders by the files in them. Returns null if there are no folders, or if they are unreadable or too large. */
async function readFolders(paths: readonly string[]): Promise<string[] | null> {
  const read: string[] = [];
  let hasFolder = false;
  const add = async (path: string): Promise<void> => {
    if (!(await stat(path)).isDirectory()) {
      if (hasFolder && read.length >= MOST_FILES) throw new Error('too many files');
      read.push(path);
      return;
    }
    hasFolder = true;
    const names = (await readdir(path)).filter((name) => !SYSTEM_FILES.test(name));
    const { compare } = new Intl.Collator(undefined, { numeric: true });
    for (const name of names.sort(compare)) await add(join(path, name));
  };
  try {
    for (const path of paths) await add(path);
    return hasFolder && read.length > 0 ? read : null;
  } catch {
    // The page refuses the folder like an unsupported file, so that the user gets a message.
    return null;
  }
}
