/** Tracks the office files that are open in editors on this computer. Each file can be open only once. */
import { randomUUID } from 'node:crypto';
import type { Desktop, Page } from '../../../desktop/contract.ts';
import type { OfficeEditing, OfficeFileState, OfficeOpenAnswer } from '../../../shared/channels/officeFiles.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { type OfficeFileKind, safeTitle } from '../../../shared/office/officeFiles.ts';
import { sendEvent } from '../../bridge/channels.ts';
import { createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import type { httpFetch } from '../../utils/http.ts';
import type { BoardEmbed, WindowCalls } from './editor/boardEmbed.ts';
import { type OpenedEditor, openFileInOffice } from './editor/openFileInOffice.ts';
import { exitLogLine, logCleanup, removeProfileAfterExit } from './editor/profileCleanup.ts';
import { createWindowCalls } from './editor/windowsCalls.ts';
import { createOfficeApi, currentAccessToken, type OfficeApi } from './officeFileApi.ts';
import type { ReadPreview } from './officeFilePreview.ts';
import type { OfficeLeases } from './officeFileRepository.ts';
import { createOfficeFileSession, type OfficeFileSession } from './officeFileSession.ts';
import { isFileOpenInLibreOffice, listSessionsWithCopies, workingCopy } from './workingCopies.ts';

/** The maximum time for the last save of a file. */
const SAVE_MS = 15_000;
/** The maximum time for the user to answer the question about unsaved text. */
const ANSWER_MS = 10 * 60_000;

export interface OpenFilesParts {
  desktop: Pick<Desktop, 'application' | 'shell' | 'windows'>;
  leases: OfficeLeases;
  fetchImpl: typeof httpFetch;
  readPreview: ReadPreview;
  openEditor?: typeof openFileInOffice;
  /** Undefined if editors can't be placed over a window on this system. */
  windowCalls?: WindowCalls | null;
  /** Called when the account of an open file has signed out. */
  onSignedOut: () => void;
  createApi?: (getAccessToken: () => Promise<string>) => OfficeApi;
}

interface OpenFile {
  session: OfficeFileSession;
  /** Returns false after the file's user has signed out. The editor may still be open. */
  isAccountCurrent: () => boolean;
  /** Resolves after the last save is uploaded and the lease is released. */
  completed: Promise<void>;
  title: string;
  kind: OfficeFileKind | null;
  editor: (OpenedEditor & { ok: true }) | null;
  copyPath: string | null;
  embed: BoardEmbed | null;
}

export type OpenOfficeFiles = ReturnType<typeof createOpenOfficeFiles>;

export function createOpenOfficeFiles({
  desktop,
  leases: serverLeases,
  fetchImpl,
  readPreview,
  openEditor = openFileInOffice,
  windowCalls = process.platform === 'win32' ? createWindowCalls() : null,
  onSignedOut,
  createApi = (getAccessToken) => createOfficeApi({ fetchImpl, getAccessToken }),
}: OpenFilesParts) {
  const open = new Map<string, OpenFile>();
  const liveProfiles = new Set<string>();
  const leases = withLateReleases(serverLeases);

  async function openFile(fileId: string, { page, embed }: { page: Page; embed: boolean }): Promise<OfficeOpenAnswer> {
    const known = open.get(fileId);
    if (known?.isAccountCurrent()) {
      const editing = known.editor?.editing ?? 'editor';
      // Its window may be closed, which such programs don't report.
      if (editing === 'button' && known.copyPath) await desktop.shell.openPath(known.copyPath);
      const readOnly = known.editor !== null && !known.session.canSave();
      return { success: true, alreadyOpen: true, readOnly, editing, ...laidOver(known, page) };
    }

    const account = createAccountGuard({ accountChanged: () => codedError('project_write_account_changed') });
    const api = createApi(() => account.run(currentAccessToken));
    const sessionId = randomUUID();
    const completed = Promise.withResolvers<void>();
    const copy = workingCopy(fileId, sessionId, String(account.scope.userId));
    const session = createOfficeFileSession({
      fileId,
      sessionId,
      api,
      leases,
      files: copy,
      fetchImpl,
      readPreview,
      isAccountCurrent: account.isCurrent,
      editor: { open: (filePath) => startEditor(filePath) },
      onState: (state) => onState(state),
    });
    const file: OpenFile = {
      session,
      isAccountCurrent: account.isCurrent,
      completed: completed.promise,
      title: '',
      kind: null,
      editor: null,
      copyPath: null,
      embed: null,
    };
    open.set(fileId, file);

    async function startEditor(filePath: string) {
      const owner = embed ? desktop.windows.fromPage(page) : null;
      const { application: app, shell } = desktop;
      const opened = await openEditor({ app, shell, filePath, owner, windowCalls });
      if (!opened.ok) throw codedError(opened.error);
      file.editor = opened;
      file.copyPath = filePath;
      file.embed = opened.embed;
      if (opened.profileDir) liveProfiles.add(opened.profileDir);
      return opened;
    }

    function onState(state: OfficeFileState): void {
      // After signing out and in again, the user may have opened the file again.
      const isReplaced = open.get(fileId) !== file;
      if ('error' in state && state.stopped === 'project_write_account_changed') onSignedOut();
      if ('closed' in state) {
        if (!isReplaced) open.delete(fileId);
        file.embed?.dispose();
        const profileDir = file.editor?.profileDir;
        if (profileDir && !state.appQuit) void removeProfile(profileDir);
        completed.resolve();
      }
      if (!isReplaced && !page.destroyed) sendEvent(page, 'office-files:state', state);
    }

    try {
      // A second window would show the older text, and its saves would conflict with those of the first one.
      if (!known && (await isFileOpenInLibreOffice(fileId))) throw codedError('office_file_open_here');
      // This lease may remain from before the user signed out. It would make the file read-only for the same user.
      await known?.session.releaseLease();
      const opened = await session.open({
        prepare(record) {
          file.title = safeTitle(record.title);
          file.kind = record.kind;
          copy.name(`${file.title}.${record.kind}`, record.boardId);
        },
      });
      const editing: OfficeEditing = file.editor?.editing ?? 'editor';
      const answer = { success: true as const, ...opened, editing };
      if (!file.embed) return answer;
      if ((await file.embed.ready) && open.get(fileId) === file) return { ...answer, ...laidOver(file, page) };
      file.embed.dispose();
      file.embed = null;
      return answer;
    } catch (error) {
      if (open.get(fileId) === file) open.delete(fileId);
      completed.resolve();
      throw error;
    }
  }

  async function removeProfile(profileDir: string): Promise<void> {
    liveProfiles.delete(profileDir);
    const { application: app } = desktop;
    const result = await removeProfileAfterExit({ app, profileDir, liveDirs: liveProfiles }).catch((error) => ({
      remove: false as const,
      reason: 'failed',
      error,
    }));
    await logCleanup([exitLogLine(profileDir, result)]);
  }

  /**
   * Uploads what the user has saved, and keeps the editors open. "kept" means that some saves are only on this
   * computer.
   */
  async function closeAllForQuit(): Promise<'closed' | 'uploaded' | 'kept'> {
    for (const { embed, session } of [...open.values()]) {
      if (!embed || !(await within(embed.close(), ANSWER_MS, false))) continue;
      // Don't wait for the editor's process to exit: it may hang, and the upload would first render the preview of the
      // card.
      await within(session.closeForQuit({ isEditorClosed: true }), SAVE_MS, false);
    }
    const left = [...open.values()];
    if (left.length === 0) return 'closed';
    const uploaded = await within(Promise.all(left.map(({ session }) => session.closeForQuit())), SAVE_MS, [false]);
    return uploaded.every(Boolean) ? 'uploaded' : 'kept';
  }

  return {
    openFile,
    /** Releases what is left of earlier sessions. Use these for new versions, too. */
    leases,
    liveProfiles: liveProfiles as ReadonlySet<string>,
    isAnyOpen: () => open.size > 0,
    isOpen: (fileId: string) => open.has(fileId),
    closeAllForQuit,

    /** Called for editors whose closing can't be detected. */
    async finish(fileId: string): Promise<void> {
      const file = open.get(fileId);
      if (!file) throw codedError('office_file_not_open');
      file.editor?.finish();
      await within(file.completed, SAVE_MS, undefined);
    },

    /** Returns the document that is placed over this page's window. */
    embedOf(fileId: string, page: Page): { embed: BoardEmbed; kind: OfficeFileKind | null } | null {
      const file = open.get(fileId);
      return file?.embed && file.embed.ownerPage === page ? { embed: file.embed, kind: file.kind } : null;
    },

    isLaidOver: (fileId: string) => Boolean(open.get(fileId)?.embed),

    /** Returns null if the file is closed, otherwise the reason why it is still open. */
    async closeForDelete(fileId: string, page: Page): Promise<string | null> {
      const file = open.get(fileId);
      if (file && file.embed?.ownerPage !== page) return 'office_file_open_here';
      const lease = await leases.status(fileId);
      // The server lets people delete what they have open on another computer, but their edits would be lost.
      if (!file?.embed) {
        const isOwn = lease.success === true && lease.heldByCurrentUser === true;
        return isOwn && !(await releaseAfterCrash(leases, fileId)) ? 'office_file_own_lease' : null;
      }
      const isElsewhere = lease.success === true && lease.locked === true && lease.heldByCurrentUser !== true;
      if (isElsewhere) return 'office_file_edit_locked';
      if (!(await file.embed.close())) return 'cancelled';
      await within(file.completed, SAVE_MS, undefined);
      return open.has(fileId) ? 'office_file_delete_failed' : null;
    },
  };
}

/**
 * If a lease could not be released without a connection, it is released before the file is opened again. Otherwise our
 * own lease would make the file read-only until it expires.
 */
function withLateReleases(leases: OfficeLeases): OfficeLeases {
  const unreleased = new Map<string, Parameters<OfficeLeases['release']>>();
  return {
    ...leases,
    async acquire(fileId, holderSessionId) {
      const left = unreleased.get(fileId);
      unreleased.delete(fileId);
      if (left) await leases.release(...left).catch(() => {}); // A lease that can't be released expires.
      const answer = await leases.acquire(fileId, holderSessionId);
      const isFreeNow = answer.leaseToken === null && (await releaseAfterCrash(leases, fileId).catch(() => false));
      return isFreeNow ? leases.acquire(fileId, holderSessionId) : answer;
    },
    async release(...lease) {
      try {
        return await leases.release(...lease);
      } catch (error) {
        unreleased.set(lease[0], lease);
        throw error;
      }
    },
  };
}

/**
 * After a crash, the lease of the closed program lasts for another minute. The file would open as read-only, and nothing
 * that the user saves would be uploaded. The server grants a lease that is taken only to its own session, so leases of
 * other computers are not affected. Returns whether there was such a lease.
 */
async function releaseAfterCrash(leases: OfficeLeases, fileId: string): Promise<boolean> {
  if ((await leases.status(fileId)).heldByCurrentUser !== true) return false;
  for (const sessionId of await listSessionsWithCopies(fileId)) {
    const { leaseToken } = await leases.acquire(fileId, sessionId);
    if (leaseToken) return (await leases.release(fileId, sessionId, leaseToken)).ok;
  }
  return false;
}

function laidOver({ embed, title, kind }: OpenFile, page: Page) {
  return embed && kind && embed.ownerPage === page ? { embedded: true as const, title, kind } : {};
}

async function within<Result, Late>(work: Promise<Result>, ms: number, late: Late): Promise<Result | Late> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<Late>((resolve) => {
    timer = setTimeout(() => resolve(late), ms);
  });
  try {
    return await Promise.race([work, limit]);
  } catch (error) {
    console.warn('[office-files] an open file could not be closed:', messageOf(error));
    return late;
  } finally {
    clearTimeout(timer);
  }
}
