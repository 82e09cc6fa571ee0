/** The program's only coordinator of drawing documents, shared by the windows' channels and other services. */

import type { Desktop } from '../../../desktop/contract.ts';
import { withDeadline } from '../../../shared/async/deadline.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import type { DrawingServerStatus } from '../../../shared/drawing/serverStatus.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { sendEvent } from '../../bridge/channels.ts';
import { runBeforeSignOut } from '../../supabase/auth/beforeSignOut.ts';
import { publishedAddresses } from '../../utils/publishedAddresses.ts';
import { afterEachSignIn } from '../teamAssets/interruptedTeamUploads.ts';
import type { DrawingCoordinator } from './drawingCoordinator.ts';

const FLUSH_LIMIT_MS = 5_000;
/** Not during the start of the program, which it would delay. */
const SEND_AFTER_MS = 15_000;
const MAX_RETRY_MS = 10 * 60_000;

export type DrawingPlatform = Pick<Desktop, 'windows' | 'schemes'>;

export interface SlidesToSend {
  boardId: ProjectId;
  userId: string;
  ids?: readonly string[];
}

let platform: DrawingPlatform | null = null;
let opened: Promise<DrawingCoordinator> | null = null;
let sending: NodeJS.Timeout | undefined;

/** Call this at startup, before the first request. */
export function bindDrawingPlatform(desktop: DrawingPlatform): void {
  platform = desktop;
  runBeforeSignOut(async () => {
    await flushDrawingDocuments();
    const unsent = await (await opened)?.listUnsent({});
    return !unsent || (unsent.ok && unsent.documents.length === 0);
  });
  afterEachSignIn(() => sendUnsentIn(SEND_AFTER_MS));
}

/**
 * Sends what could not be sent before, for example because the account had lost a project. Otherwise, colleagues would
 * not get these edits until the user opens that project here again.
 */
function sendUnsentIn(delayMs: number): void {
  clearTimeout(sending);
  const current = setTimeout(async () => {
    try {
      const isComplete = await (await drawingDocuments()).sendUnsent();
      // Another account may have signed in meanwhile, whose timer must not be replaced.
      if (!isComplete && sending === current) sendUnsentIn(Math.min(2 * delayMs, MAX_RETRY_MS));
    } catch (error) {
      // The next sign-in tries again.
      console.warn('[drawing] unsent edits stay on this computer:', messageOf(error));
    }
  }, delayMs).unref();
  sending = current;
}

/** Loads the modules with the first call. */
export function drawingDocuments(): Promise<DrawingCoordinator> {
  opened ??= open();
  return opened;
}

/**
 * Sends the last edits to the server before the program ends or the user signs out. They are already saved on this
 * computer, so a slow server causes only a short delay.
 */
async function flushDrawingDocuments(): Promise<void> {
  if (!opened) return;
  const flush = async () => (await opened)?.flush();
  await withDeadline(flush, { ms: FLUSH_LIMIT_MS, code: 'markup_server_timeout' }).catch(() => {});
}

/**
 * Sends the unsent changes of slides before the server copies them. Without `ids`, sends those of all slides of the board.
 * Throws an error with a code if the server doesn't get them, because the copy would lack them.
 */
export async function sendSlideChanges({ boardId, userId, ids }: SlidesToSend): Promise<void> {
  const request = { documentSpace: spaceOf(boardId), expectedAccountUserId: userId, boardId, ids };
  const reply = await (await drawingDocuments()).sendChanges(request);
  if (!reply.ok) throw codedError(reply.error);
}

/** Call it after the server has copied slides to the project. Otherwise, its lists and cards would lack them for 30 seconds. */
export async function forgetSlideLists(boardId: ProjectId): Promise<void> {
  (await drawingDocuments()).forgetServerLists({ documentSpace: spaceOf(boardId) });
}

const spaceOf = (boardId: ProjectId) => (namesTeamBoard(boardId) ? { kind: 'team', boardId } : { kind: 'personal' });

async function open(): Promise<DrawingCoordinator> {
  if (!platform) throw new Error('[drawing] asked before the platform was bound');
  const { windows, schemes } = platform;
  const [{ createDrawingDocumentCoordinator }, { createDrawingServerSync }] = await Promise.all([
    import('./drawingCoordinator.ts'),
    import('./sync/index.ts'),
  ]);
  return createDrawingDocumentCoordinator({
    createServerSync: createDrawingServerSync,
    fileAddress: publishedAddresses(schemes),
    notify: (status) => broadcastServerStatus(windows, status),
  });
}

function broadcastServerStatus(windows: Desktop['windows'], status: DrawingServerStatus): void {
  for (const { page, destroyed } of windows.all()) {
    if (!destroyed) sendEvent(page, IPC_CHANNELS.DRAWING_DOCUMENT_EVENTS.SERVER_STATUS_CHANGED, status);
  }
}
