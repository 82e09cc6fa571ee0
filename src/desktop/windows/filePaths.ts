import { dismiss, type Session } from '../protocol.ts';

/** Returns the paths of the files in a global variable of the page; a file that a script created has an empty path. */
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
  const paths = files.map(async (objectId) => {
    const { path } = await session.send('DOM.getFileInfo', { objectId });
    return path;
  });
  // Otherwise, the page could never free the files.
  return Promise.all(paths).finally(() => dismiss(session.send('Runtime.releaseObjectGroup', { objectGroup: name })));
}
