/** For tests: one computer with its drawing documents, connected to a shared server. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { makeTestFolder } from '../../../../desktop/testFolders.ts';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { DrawingServerStatus } from '../../../../shared/drawing/serverStatus.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { UserScopedDataContext } from '../../../supabase/userDataClient.ts';
import { type LocalFileStorage, localFileStorageService } from '../../storage/localFileStorageService.ts';
import { createDrawingMultiPageRepository } from '../drawingRepository.ts';
import type { ScopedDrawingRepository } from '../syncContract.ts';
import { createDrawingServerSync } from './drawingServerSync.ts';
import type { TestServer } from './testServer.ts';

export const BOARD = 'board_1';

export interface ComputerOptions {
  /** The folder of an earlier computer, to simulate a restart of the program. */
  rootDir?: string;
  files?: LocalFileStorage;
  email?: string;
  /** Opens the documents of a team's project. */
  isTeam?: boolean;
}

export type TestComputer = ReturnType<typeof openComputer>;

export function openComputer(
  server: TestServer,
  {
    rootDir = makeTestFolder('drawing-sync'),
    files = localFileStorageService,
    email = 'designer@example.com',
    isTeam = false,
  }: ComputerOptions = {},
) {
  const queue = createKeyedQueue();
  const repository = createDrawingMultiPageRepository({ localFiles: files, rootDir });
  const space = isTeam
    ? ({ kind: 'team', boardId: BOARD, storageKey: 'team' } as const)
    : ({ kind: 'personal', boardId: null, storageKey: 'personal' } as const);
  const account = { userId: email, generation: 1, storageKey: 'user', repositoryKey: 'user:personal' };
  const scoped: ScopedDrawingRepository = {
    repository,
    operationPrefix: 'user:personal',
    scope: { ...account, space },
  };
  const statuses: DrawingServerStatus[] = [];
  const signedIn: AccountScope = { userId: email, generation: 1 };
  const client = server.clientOf(email);
  const connection = { isBroken: false };
  let failingUploads = 0;

  const sync = createDrawingServerSync({
    localFiles: files,
    notify: (status) => void statuses.push(status),
    runExclusive: (_scoped, documentId, task) => queue.run(documentId, task),
    async getContext() {
      if (connection.isBroken) throw codedError('network_unavailable');
      return { client, userId: email, expectedAccountScope: { ...signedIn } } as UserScopedDataContext;
    },
    sessions: { isAccountScopeCurrent: (scope) => scope?.generation === signedIn.generation },
    async uploadMedia({ assetId, buffer }) {
      failingUploads -= 1;
      if (failingUploads >= 0) throw new Error('no connection');
      server.assets.set(assetId, buffer);
    },
    async uploadTeamMedia({ assetId, buffer }) {
      failingUploads -= 1;
      if (failingUploads >= 0) throw codedError('team_storage_quota_exceeded');
      server.assets.set(assetId, buffer);
    },
    async readMedia({ assetId }) {
      const bytes = server.assets.get(assetId);
      if (!bytes) throw new Error('missing');
      return bytes;
    },
  });

  async function textOf(documentId: string, pageId?: string): Promise<unknown> {
    const { overlayJson } = await repository.load(documentId, { pageId });
    return recordOf(listOf(overlayJson.objects).at(-1)).text;
  }

  return {
    rootDir,
    repository,
    scoped,
    sync,
    statuses,
    signedIn,
    connection,
    textOf,

    failUploads(times: number): void {
      failingUploads = times;
    },

    /** Creates a document in the same way as the coordinator. */
    async create(title = 'Plan', text = 'first'): Promise<string> {
      const { id } = await repository.create({ title, boardId: BOARD, overlayJson: overlayOf(text) });
      await sync.afterLocalCreate(scoped, id, BOARD);
      return id;
    },
    /** Saves an edit on this computer only. */
    async edit(documentId: string, text: string, pageId?: string): Promise<void> {
      await queue.run(documentId, async () => {
        const { page } = await repository.load(documentId, { pageId });
        await sync.noteLocalWrite(scoped, documentId).catch(() => {}); // The coordinator saves in any case, too.
        const revisions = { expectedPageRevision: page.revision };
        await repository.savePage({ id: documentId, pageId: page.id, ...revisions, overlayJson: overlayOf(text) });
      });
    },
    async write(documentId: string, text: string, pageId?: string): Promise<void> {
      await this.edit(documentId, text, pageId);
      await sync.afterLocalSave(scoped, documentId);
    },
    async addPage(documentId: string, text: string): Promise<string> {
      const { revision } = await repository.load(documentId);
      const { activePageId } = await repository.createPage({ id: documentId, expectedRevision: revision });
      await this.write(documentId, text, activePageId);
      return activePageId;
    },
    push: (documentId: string) => sync.linkDocument(scoped, documentId),
    /** Opens a document in a window. Thumbnails and lists are not the editor. */
    open: (documentId: string, pageId: string | null = null, { isEditor = true } = {}) =>
      sync.prepareOpen(scoped, documentId, { pageId, isEditor }),
    /** Returns the texts of all documents by title. */
    async documents(): Promise<Record<string, unknown>> {
      const listed = await repository.list();
      return Object.fromEntries(await Promise.all(listed.map(async ({ id, title }) => [title, await textOf(id)])));
    },
  };
}

/** Waits for background work without using a timer. */
export async function until(condition: () => unknown): Promise<void> {
  for (let turn = 0; turn < 1_000_000; turn += 1) {
    if (await condition()) return;
    await nextTurn();
  }
  throw new Error('It did not happen.');
}

function overlayOf(text: string) {
  return { schemaVersion: 1, objects: [{ type: 'i-text', id: 'words', text }] };
}
