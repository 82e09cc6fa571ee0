/**
 * Deletions that still have to be sent to the server. Each is persisted before the local folder is removed, because the
 * server may be unreachable at that moment.
 */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { finiteNumberOf, listOf, parsedJson, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import type { ScopedDrawingRepository } from '../syncContract.ts';
import type { LeaseCalls } from './leaseCalls.ts';
import type { CallContext } from './serverCalls.ts';
import { DOCUMENT_NOT_FOUND, EDIT_FORBIDDEN } from './syncCodes.ts';
import { boardOf, type SyncParts } from './syncParts.ts';

const TRASH_OUTBOX_FILE = 'server-sync-trash.json';

/**
 * With these errors, the deletion is dropped: the document no longer exists, or the account may not delete it. In the
 * second case, lists show it again.
 */
const SETTLING_ERRORS: readonly unknown[] = [DOCUMENT_NOT_FOUND, EDIT_FORBIDDEN];

interface Deletion {
  id: string;
  /** The server's revision when the user deleted the document. Null if it is unknown. */
  revision: number | null;
}

export type TrashOutbox = ReturnType<typeof createTrashOutbox>;

export function createTrashOutbox({ parts, server }: { parts: SyncParts; server: LeaseCalls }) {
  const { calls, files } = parts;
  const durable = createDurableFiles(files);
  const changes = createKeyedQueue();
  const flushes = createKeyedQueue();
  /** Deletions whose local folder is being removed right now and may still exist. */
  const underWay = new Set<string>();

  /** Throws if the file can't be read at the moment. Otherwise, the next change would overwrite the other deletions. */
  async function readFile(rootDir: string) {
    return recordOf(parsedJson(String(await durable.read(pathOf(rootDir), { unsafe: 'drawing_trash_outbox_unsafe' }))));
  }

  async function read({ repository }: ScopedDrawingRepository): Promise<Deletion[]> {
    const { documentIds, revisions } = await readFile(repository.rootDir);
    const ids = new Set(listOf(documentIds).filter((id) => typeof id === 'string'));
    return [...ids].map((id) => ({ id, revision: finiteNumberOf(recordOf(revisions)[id]) }));
  }

  function change(scoped: ScopedDrawingRepository, changed: (deletions: Deletion[]) => Deletion[]): Promise<void> {
    const { rootDir } = scoped.repository;
    return changes.run(rootDir, async () => {
      const before = await read(scoped);
      const after = changed(before);
      if (JSON.stringify(after) === JSON.stringify(before)) return;
      const documentIds = after.map(({ id }) => id);
      const revisions = Object.fromEntries(after.map(({ id, revision }) => [id, revision]));
      await files.makeDir(rootDir, { recursive: true });
      await durable.replace(
        pathOf(rootDir),
        JSON.stringify({ documentIds, revisions, boardId: boardOf(scoped, null) }),
      );
    });
  }

  function pathOf(rootDir: string): string {
    return files.join(rootDir, TRASH_OUTBOX_FILE);
  }

  async function add(scoped: ScopedDrawingRepository, deletion: Deletion): Promise<void> {
    underWay.add(keyOf(scoped, deletion.id));
    await change(scoped, (deletions) => [...deletions.filter(({ id }) => id !== deletion.id), deletion]);
  }

  async function withdraw(scoped: ScopedDrawingRepository, documentId: string): Promise<void> {
    underWay.delete(keyOf(scoped, documentId));
    await change(scoped, (deletions) => deletions.filter(({ id }) => id !== documentId));
  }

  function flush(scoped: ScopedDrawingRepository): Promise<void> {
    return flushes.run(scoped.repository.rootDir, () => flushNow(scoped));
  }

  async function flushNow(scoped: ScopedDrawingRepository): Promise<void> {
    const deletions = await read(scoped);
    if (deletions.length === 0) return;
    const context = await calls.contextFor(scoped);
    const settled = new Set<string>();
    for (const deletion of deletions) {
      if (await settle(context, deletion).catch(() => false)) settled.add(deletion.id);
    }
    await change(scoped, (current) => current.filter(({ id }) => !settled.has(id)));
  }

  async function settle(context: CallContext, { id: documentId, revision }: Deletion): Promise<boolean> {
    const key = keyOf(context.scoped, documentId);
    // If the folder still exists, the program ended before removing it, so the document was not deleted.
    if (await context.scoped.repository.hasLocalCopy(documentId)) return !underWay.has(key);
    underWay.delete(key);

    const lease = await server.acquire(context, documentId);
    if (lease.kind === 'refused') return SETTLING_ERRORS.includes(lease.error);
    // Somebody has edited the document since it was deleted here. Their work must stay, and lists show it again.
    const isEdited = revision !== null && lease.revision !== null && lease.revision > revision;
    if (lease.kind === 'locked') return isEdited;
    if (isEdited) {
      await server.release(context, documentId, lease.token);
      return true;
    }
    const answer = await calls.rpc(context, 'rpc_markup_document_trash', server.proof(documentId, lease.token));
    if (answer.success === true) return true;
    await server.release(context, documentId, lease.token);
    return SETTLING_ERRORS.includes(answer.error);
  }

  return {
    ids: async (scoped: ScopedDrawingRepository) => (await read(scoped)).map(({ id }) => id),
    /** Returns the team board of the waiting deletions in a folder, whose name is only a hash of the board id. */
    async boardIn(rootDir: string): Promise<ProjectId | null> {
      const { documentIds, boardId } = await readFile(rootDir);
      return listOf(documentIds).length > 0 ? textOf(boardId) || null : null;
    },
    add,
    withdraw,
    flush,
    /** Runs a restore after all waiting deletions have been sent, so that none of them is in progress. */
    afterFlush: <Result>(scoped: ScopedDrawingRepository, task: () => Promise<Result>): Promise<Result> =>
      flushes.run(scoped.repository.rootDir, async () => {
        await flushNow(scoped).catch(() => {}); // Deletions that could not be sent stay in the outbox.
        return task();
      }),
  };
}

function keyOf({ repository }: ScopedDrawingRepository, documentId: string): string {
  return `${repository.rootDir}:${documentId}`;
}
