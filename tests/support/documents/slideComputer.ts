/**
 * One computer with a window that shows slides. The window's session and the main process are the program's own. The
 * canvas is a list of texts, and the connection to the server can be interrupted.
 */
import type { FileHandle } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { makeTestFolder } from '../../../src/desktop/testFolders.ts';
import { createDrawingDocumentCoordinator } from '../../../src/main/services/drawing/drawingCoordinator.ts';
import { createDrawingServerSync } from '../../../src/main/services/drawing/sync/drawingServerSync.ts';
import type { TestServer } from '../../../src/main/services/drawing/sync/testServer.ts';
import {
  type LocalFileStorage,
  localFileStorageService,
} from '../../../src/main/services/storage/localFileStorageService.ts';
import type { UserScopedDataContext } from '../../../src/main/supabase/userDataClient.ts';
import { createSlideSession, type SlideSession } from '../../../src/renderer/documents/slides/session/slideSession.ts';
import type { DrawingServerStatus } from '../../../src/shared/drawing/serverStatus.ts';
import { codedError } from '../../../src/shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf } from '../../../src/shared/records/looseValues.ts';

const BOARD = 'board_1';
const WINDOW = 1;
/** Between two file operations, the program needs a few turns of the event loop. */
const QUIET_TURNS = 30;
export const SPACE = { kind: 'team', boardId: BOARD } as const;
/** The time that the canvas needs to load the images of a page. */
const SHOW_MS = 80;
/** How often the user returns to the window. */
const RETURN_MS = 10_000;

type Ask = NonNullable<Parameters<typeof createSlideSession>[1]['ask']>;

export type SlideComputer = ReturnType<typeof startSlideComputer>;

export function startSlideComputer(
  server: TestServer,
  name: string,
  { isReadOnly = false, rootDir = makeTestFolder('slides') } = {},
) {
  const account = { userId: name, generation: 1 };
  const { rpc } = server.clientOf(name);
  const connection = { isOffline: false };
  let window: { session: SlideSession; texts: string[]; key: number | null } | null = null;
  let isRunning = true;

  const client = {
    rpc: async (...call: Parameters<typeof rpc>) =>
      connection.isOffline || !isRunning ? { data: null, error: { message: 'fetch failed' } } : rpc(...call),
  };
  const coordinator = createDrawingDocumentCoordinator({
    accounts: { captureAccountScope: () => ({ ...account }), isAccountScopeCurrent: () => true },
    rootDir,
    localFiles: filesUntil(() => !isRunning),
    fileAddress: (file) => file,
    createServerSync: (options) =>
      createDrawingServerSync({
        ...options,
        getContext: async () =>
          ({ client, userId: name, expectedAccountScope: account }) as unknown as UserScopedDataContext,
        sessions: { isAccountScopeCurrent: () => true },
        uploadMedia: async () => {},
        readMedia: async () => new Uint8Array(),
      }),
    notify: (status: DrawingServerStatus) => {
      const shown = window;
      setImmediate(() => isRunning && window === shown && shown?.session.followServer(structuredClone(status)));
    },
  });

  /** The channels, as the window calls them. */
  async function ask(channel: string, request: LooseRecord): Promise<unknown> {
    const holder = WINDOW;
    const operations: Record<string, () => Promise<{ ok: boolean; error?: string }>> = {
      load: () => coordinator.loadDocument(request, holder),
      save: () => coordinator.saveDocument(request, holder),
      'claim-edit': () => coordinator.claimEdit(request, holder),
      'release-edit': () => coordinator.releaseEdit(request, holder),
      'server-status': () => coordinator.serverStatus(request),
      'server-link': () => coordinator.linkToServer(request, holder),
    };
    const answer = structuredClone(await operations[channel.replace('drawing-document:', '')]?.());
    if (!isRunning) return new Promise(() => {});
    if (!answer?.ok) throw codedError(answer?.error ?? 'unknown');
    return answer;
  }

  async function openWindow(id: string): Promise<void> {
    const session = createSlideSession({ documentSpace: SPACE, id }, { isReadOnly, ask: ask as unknown as Ask });
    const opened = { session, texts: [] as string[], key: null as number | null };
    window = opened;
    session.connect({
      canvasVersion: () => opened.key,
      settle() {},
      waitForInserts: async () => {},
      preview: () => null,
      content: () => ({
        overlayJson: overlayOf(opened.texts),
        measure: { mmPerPx: null, unit: 'mm', calibratedAt: null },
        viewport: { zoom: 1, panX: 0, panY: 0 },
      }),
      savedOverlay: () => session.store.getState().document?.page.overlayJson,
    });
    session.store.subscribe(({ canvasVersion, document }, before) => {
      if (!document || canvasVersion === before.canvasVersion) return;
      setTimeout(() => {
        if (session.store.getState().canvasVersion !== canvasVersion) return;
        opened.texts = textsOf(session.store.getState().document?.page.overlayJson);
        opened.key = canvasVersion;
      }, SHOW_MS);
    });
    await session.open();
    const timer = setInterval(() => {
      if (window !== opened) clearInterval(timer);
      else if (session.store.getState().access !== 'editing') void session.claimAgain();
    }, RETURN_MS);
  }

  return {
    name,
    rootDir,
    connection,
    coordinator,
    openWindow,
    session: () => window?.session ?? null,
    state: () => window?.session.store.getState() ?? null,
    /** The texts on the canvas, or null while a page is being loaded. */
    shownTexts(): readonly string[] | null {
      const state = window?.session.store.getState();
      return window && state && !state.isChanging && window.key === state.canvasVersion ? window.texts : null;
    },
    /** Returns false if the window accepts no changes now. */
    change(edit: (texts: readonly string[]) => string[]): boolean {
      if (!window || !this.shownTexts() || window.session.store.getState().access !== 'editing') return false;
      window.texts = edit(window.texts);
      window.session.changed();
      return true;
    },
    async closeWindow(): Promise<void> {
      const closed = window;
      window = null;
      await closed?.session.close();
      closed?.session.connect(null);
    },
    /** Ends the program like a crash. Only its files are left. */
    kill(): void {
      isRunning = false;
      window = null;
    },
  };
}

/** File operations take real time. Without waiting for them, a busy computer would miss the deadlines of a run. */
export async function waitForFiles(): Promise<void> {
  for (let quietTurns = 0; quietTurns < QUIET_TURNS; quietTurns += 1) {
    await nextTurn();
    // Node lists the operations on open files, but not that a file is being closed.
    const isBusy = running > 0 || process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq'));
    if (isBusy) quietTurns = 0;
  }
}

let running = 0;

async function counted<Result>(operation: Promise<Result>): Promise<Result> {
  running += 1;
  return operation.finally(() => {
    running -= 1;
  });
}

function withCountedClosing(file: FileHandle): FileHandle {
  const close = file.close.bind(file);
  return Object.assign(file, { close: () => counted(close()) });
}

/** After a kill, waiting file operations must never run, because a new program uses the same files. */
function filesUntil(isKilled: () => boolean): LocalFileStorage {
  const operations = Object.entries(localFileStorageService).map(([name, operation]) => {
    const isAsync = Object.prototype.toString.call(operation) === '[object AsyncFunction]';
    const call = operation as (...given: unknown[]) => Promise<unknown>;
    const run = async (...given: unknown[]) => {
      if (isKilled()) return new Promise(() => {});
      const answer = await counted(call(...given));
      return name === 'open' ? withCountedClosing(answer as FileHandle) : answer;
    };
    return [name, isAsync ? run : operation];
  });
  return Object.fromEntries(operations);
}

export function overlayOf(texts: readonly string[]) {
  return { schemaVersion: 1, objects: texts.map((text) => ({ type: 'i-text', id: text, text })) };
}

export function textsOf(overlayJson: unknown): string[] {
  return listOf(recordOf(overlayJson).objects).map((object) => String(recordOf(object).text));
}
