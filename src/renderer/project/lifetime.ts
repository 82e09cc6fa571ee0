/** Begins and ends the account's projects in this window, and looks for news from other computers. */
import type { AccountCleanup } from '../../shared/channels/auth.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { captureAccountScope, currentAccount, onMainEvent, subscribeAccount } from '../bridge/index.ts';
import { recall, remember } from '../bridge/remembered.ts';
import { windowClose } from '../platform/closing/index.ts';
import { followInvites } from './access/inviteNotices.ts';
import { invitations, openBoards, projectMirror, projectSync, projects } from './index.ts';
import { localBodies } from './saving/localBodies.ts';
import { tellOfWorkLeftHere } from './savingNotices.ts';
import { noteCanvases } from './state/canvasLists.ts';
import { projectsStorage, readBestLocalTabSession } from './state/projectsPayload.ts';
import { type TabSession, tabSessions } from './state/tabSession.ts';

/** Coming back to the window asks for the list again, but not with every glance at another one. */
const LOOK_AGAIN_AFTER_MS = 30_000;

const PLACE_KEY = 'tarvexbrd.place';

/** A program that is started again shows what it showed last. A reloaded page has its own address still. */
function returnToPlace(): () => void {
  const last = recall(PLACE_KEY);
  if (!location.hash && typeof last === 'string' && last) location.replace(last);
  const note = () => remember(PLACE_KEY, location.hash);
  addEventListener('hashchange', note);
  return () => removeEventListener('hashchange', note);
}

/** Returns the function that ends it. */
export function beginProjects(): () => void {
  const leavePlace = returnToPlace();
  const stored = projectsStorage.loadFromStorage();
  projectSync.begin(stored, newerOf(readBestLocalTabSession(stored), tabSessions.readTabSessionSync()));
  let asked = Number.NEGATIVE_INFINITY;

  function look(): void {
    readProjects();
    void invitations.read();
  }
  function readProjects(): void {
    asked = performance.now();
    projectSync.syncSupabaseProjects().catch((error) => console.warn('[project-sync] failed:', messageOf(error)));
    // It gives up on a server that stays away.
    projectMirror.schedule();
  }
  const lookAgain = () => {
    if (document.visibilityState === 'visible' && performance.now() - asked > LOOK_AGAIN_AFTER_MS) look();
  };
  const saveAndLook = () => {
    for (const session of openBoards.all()) void session.saveNow();
    void projectMirror.run();
    look();
  };

  const letGo = windowClose.holdWork({ freeze() {}, thaw() {}, drain: keepList });
  look();
  addEventListener('focus', lookAgain);
  addEventListener('online', saveAndLook);
  const releases = [
    followInvites({ onMissed: look }),
    onMainEvent('board-share:invites-changed', (_event, { reason }) => {
      if (reason === 'changed') void invitations.read();
      // The people of a team may be others now.
      else if (reason === 'team_catalog_changed' || reason === 'resubscribe_required') look();
      // Every changed row causes one of these notices, and none of them is about an invitation.
      else readProjects();
    }),
    onMainEvent('board-collaboration:canvases', (_event, { boardId, canvases }) => noteCanvases(boardId, canvases)),
    onMainEvent('project:board-reference-sync-replayed', (_event, receipt) => {
      if (receipt.accountUserId === currentAccount().userId) projects.applyProjectReceipts([receipt]);
    }),
    // Somebody whose sign-in had run out is back.
    subscribeAccount(() => currentAccount().signedIn && saveAndLook()),
  ];
  return () => {
    leavePlace();
    letGo();
    removeEventListener('focus', lookAgain);
    removeEventListener('online', saveAndLook);
    for (const release of releases) release();
  };
}

/** For a quick next start. Nothing is lost without it, so it never holds a window. */
async function keepList(): Promise<void> {
  const { status, ...state } = projects.store.getState();
  if (status !== 'ready') return;
  const session = tabSessions.buildTabSession(state.currentBoardId, state.openTabs);
  const written = projectsStorage.writeProjectsStateForClose(state, session);
  if (!written.ok) console.warn('[Storage] the projects were not kept for the next start:', written.code);
}

/** Work that the server has not taken yet stays on this computer until the same person signs in again. */
export async function leaveAccount({ reason }: AccountCleanup): Promise<void> {
  const userId = captureAccountScope().userId ?? '';
  await Promise.all(openBoards.all().map((session) => session.saveLocally()));
  localStorage.removeItem(PLACE_KEY);
  projects.forget();
  if (reason === 'account-deleted') await dropUnsavedBodies(userId);
  else if (reason !== 'user-changed') await lookForWorkLeftHere(userId);
  // The server has the others.
  await localBodies.removeSynced();
}

async function lookForWorkLeftHere(userId: string): Promise<void> {
  const copies = await localBodies.list(userId).catch(() => []); // What cannot be read cannot be told of.
  if (copies.some(({ unsaved }) => unsaved)) await tellOfWorkLeftHere();
}

/** Nobody will come back for the work of a deleted account. */
async function dropUnsavedBodies(userId: string): Promise<void> {
  const copies = await localBodies.list(userId);
  await Promise.all(copies.map(localBodies.remove));
}

function newerOf(first: TabSession | null, second: TabSession | null): TabSession | null {
  if (!first || !second) return first ?? second;
  return second.savedAt >= first.savedAt ? second : first;
}
