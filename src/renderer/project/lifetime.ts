/**
 * Starts and stops syncing the account's projects in this window, and refreshes them when other computers change them.
 */
import type { AccountCleanup } from '../../shared/channels/auth.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { captureAccountScope, currentAccount, onMainEvent } from '../bridge/index.ts';
import { recall, remember } from '../bridge/remembered.ts';
import { windowClose } from '../platform/closing/index.ts';
import { hasUnsentDrafts } from '../platform/drafts/draftSenders.ts';
import { followInvites } from './access/inviteNotices.ts';
import { hasWaitingDocuments } from './files/waitingDocuments.ts';
import { closedBoards, invitations, openBoards, projectMirror, projectSync, projects } from './index.ts';
import { listUnsentEdits, removeSyncedDocuments, removeUnsentEdits } from './live/unsentEdits.ts';
import { localBodies } from './saving/localBodies.ts';
import { showUnsyncedWorkNotice } from './savingNotices.ts';
import { noteCanvases } from './state/canvasLists.ts';
import { projectsStorage, readBestLocalTabSession } from './state/projectsPayload.ts';
import { type TabSession, tabSessions } from './state/tabSession.ts';

/** How old the list may be when the user returns to the window. */
const REFRESH_AFTER_MS = 30_000;

const PLACE_KEY = 'tarvexbrd.place';

export const forgetLastPage = () => localStorage.removeItem(PLACE_KEY);

/** Reopens the last page after a restart. A reloaded window still has its own address. */
function restorePage(): () => void {
  const last = recall(PLACE_KEY);
  if (!location.hash && typeof last === 'string' && last) location.replace(last);
  const note = () => remember(PLACE_KEY, location.hash);
  addEventListener('hashchange', note);
  return () => removeEventListener('hashchange', note);
}

/** Returns the function that stops it. */
export function beginProjects(): () => void {
  const stopRememberingPage = restorePage();
  const stored = projectsStorage.loadFromStorage();
  projectSync.begin(stored, newerOf(readBestLocalTabSession(stored), tabSessions.readTabSessionSync()));
  let lastRead = Number.NEGATIVE_INFINITY;

  function refresh(): void {
    readProjects();
    void invitations.read();
  }
  function readProjects(): void {
    lastRead = performance.now();
    projectSync
      .syncSupabaseProjects()
      .then(({ success }) => (success ? closedBoards.send() : undefined))
      .catch((error) => console.warn('[project-sync] failed:', messageOf(error)));
    // The mirror stops retrying after a while, so start it again.
    projectMirror.schedule();
  }
  const refreshIfOutdated = () => {
    if (performance.now() - lastRead > REFRESH_AFTER_MS) refresh();
  };
  const saveAndRefresh = () => {
    for (const session of openBoards.all()) void session.saveNow();
    void projectMirror.run();
    refresh();
  };

  const releaseWindowClose = windowClose.holdWork({ freeze() {}, thaw() {}, drain: saveList });
  refresh();
  addEventListener('focus', refreshIfOutdated);
  // Also sent when the user has signed in again after the session expired.
  addEventListener('online', saveAndRefresh);
  const releases = [
    followInvites({ onMissed: refresh }),
    onMainEvent('board-share:invites-changed', (_event, { reason }) => {
      if (reason === 'changed') void invitations.read();
      // The members of a team may have changed.
      else if (reason === 'team_catalog_changed' || reason === 'resubscribe_required') refresh();
      // Every changed row sends one of these notices, and none of them concerns invitations.
      else readProjects();
    }),
    onMainEvent('board-collaboration:canvases', (_event, { boardId, canvases }) => noteCanvases(boardId, canvases)),
    onMainEvent('project:board-reference-sync-replayed', (_event, receipt) => {
      if (receipt.accountUserId === currentAccount().userId) projects.applyProjectReceipts([receipt]);
    }),
  ];
  return () => {
    stopRememberingPage();
    releaseWindowClose();
    removeEventListener('focus', refreshIfOutdated);
    removeEventListener('online', saveAndRefresh);
    for (const release of releases) release();
  };
}

/** Saves the list, so that the next start is faster. Nothing is lost without it, so a failure doesn't block closing. */
async function saveList(): Promise<void> {
  const { status, ...state } = projects.store.getState();
  if (status !== 'ready') return;
  const session = tabSessions.buildTabSession(state.currentBoardId, state.openTabs);
  const written = projectsStorage.writeProjectsStateForClose(state, session);
  if (!written.ok) console.warn('[Storage] the projects were not kept for the next start:', written.code);
}

/** Keeps unsynced edits on this computer until the same user signs in again. */
export async function leaveAccount(cleanup: AccountCleanup): Promise<void> {
  const { reason } = cleanup;
  const userId = captureAccountScope().userId ?? '';
  await Promise.all(openBoards.all().map((session) => session.saveLocally()));
  forgetLastPage();
  projects.forget();
  if (reason === 'account-deleted') await dropUnsyncedEdits(userId);
  else if (reason === 'signout' && cleanup.hasUnsyncedEdits) await showUnsyncedWorkNotice();
  else if (reason !== 'user-changed') await reportUnsyncedEdits(userId);
  // All other copies can be read from the server again.
  await Promise.all([localBodies.removeSynced(), removeSyncedDocuments()]);
}

async function reportUnsyncedEdits(userId: string): Promise<void> {
  // The list of unsent edits omits the newest ones, so ask the open boards, too.
  const isOpenUnsynced = openBoards.all().some((session) => session.unsyncedEdits() !== null);
  // Unreadable copies and edits can't be reported.
  const [copies, unsent, hasDrafts, hasUploads] = await Promise.all([
    localBodies.list(userId).catch(() => []),
    listUnsentEdits(userId).catch(() => []),
    hasUnsentDrafts(userId).catch(() => false),
    hasWaitingDocuments(userId).catch(() => false),
  ]);
  const isClosedUnsynced = unsent.some(({ isAcknowledged }) => !isAcknowledged);
  const hasUnsyncedCopy = copies.some(({ unsaved, isTrashed }) => unsaved && !isTrashed);
  if ([isOpenUnsynced, isClosedUnsynced, hasUnsyncedCopy, hasDrafts, hasUploads].includes(true))
    await showUnsyncedWorkNotice();
}

/** Nobody can sign in to a deleted account, so its unsynced edits are deleted. */
async function dropUnsyncedEdits(userId: string): Promise<void> {
  const copies = await localBodies.list(userId);
  await Promise.all([...copies.map(localBodies.remove), removeUnsentEdits(userId)]);
}

function newerOf(first: TabSession | null, second: TabSession | null): TabSession | null {
  if (!first || !second) return first ?? second;
  return second.savedAt >= first.savedAt ? second : first;
}
