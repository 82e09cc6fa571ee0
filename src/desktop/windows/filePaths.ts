import type { Session } from '../protocol.ts';

/** Paths of the files in a list that the page holds under a global name; empty for files that a script made. */
export async function readFilePaths(session: Session, name: string): Promise<string[]> {
  const { result: list } = await session.send('Runtime.evaluate', { expression: `window[${JSON.stringify(name)}]` });
  if (!list.objectId) return [];
  const { result: members } = await session.send('Runtime.getProperties', {
    objectId: list.objectId,
    ownProperties: true,
  });
  const files = members.flatMap(({ name: key, value }) => (/^\d+$/.test(key) && value?.objectId) || []);
  return Promise.all(
    files.map(async (objectId) => {
      const { path } = await session.send('DOM.getFileInfo', { objectId });
      return path;
    }),
  );
}
