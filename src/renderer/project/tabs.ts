/** Open boards as tabs of the top bar. Closing one saves its board first. */

import { isBoardReadOnly, isTeamProjectAccess } from '../../shared/board/access/boardAccessMode.ts';
import { resolveBoardAuthority } from '../../shared/board/access/boardAuthority.ts';
import { codeOf } from '../../shared/errors/codedError.ts';
import type { ProjectId } from '../../shared/ids.ts';
import { i18n } from '../locales/index.ts';
import { commonFailureTextOr } from '../platform/errors/commonFailures.ts';
import { openPage, openPageAutomatically, type Place, placeOf } from '../platform/pages/navigation.ts';
import { showTopBarTabs, type TopBarTab } from '../platform/topBarTabs.ts';
import { addToast } from '../ui/index.ts';
import { projectRightsOf } from './access/editRights.ts';
import { renameProject } from './commands/projectCommands.ts';
import { teamNameOf } from './folderNames.ts';
import { openBoards, projectActions, projects } from './index.ts';
import { lostEditsOf } from './live/lostEdits.ts';
import { isOwnRemoval } from './ownRemovals.ts';
import { isConflict } from './saving/privateBody.ts';
import { stampLastOpened } from './state/projectChanges.ts';
import { findBoard, type PlacedBoard, type ProjectsState } from './state/projectsState.ts';
import { lostBoards, planTabClose, withTab } from './state/tabPlans.ts';
import type { OpenTab } from './state/tabSession.ts';

/** Closes a board that has left the screen and has no tab, because nothing else would close it. */
export function leaveBoard(boardId: ProjectId): void {
  const { openTabs } = projects.store.getState();
  if (openTabs.some((tab) => tab.boardId === boardId)) return;
  openBoards.close(boardId).catch((error) => console.warn('[boards] a board without a tab stays open:', codeOf(error)));
}

/** Adds a tab for the board that is shown. */
export function showBoardTab(boardId: ProjectId): void {
  const { projects: listed, currentBoardId, openTabs } = projects.store.getState();
  const place = findBoard(listed, boardId);
  if (!place) return;
  if (currentBoardId !== boardId || !openTabs.some((tab) => tab.boardId === boardId)) {
    const projId = place.project.id;
    projects.commitProjectState(
      { currentProjectId: projId, currentBoardId: boardId, openTabs: withTab(openTabs, { boardId, projId }) },
      { scheduleSupabaseMirror: false },
    );
  }
  noteProjectOpened(boardId);
}

const DOCUMENT_PAGES = ['pages', 'sheets', 'slides'];

/** Updates `lastOpenedAt` of projects whose documents are shown. Returns the function that ends this. */
export function followLastOpened(): () => void {
  const note = () => {
    const { route, params } = placeOf(location.hash);
    if (params.id && DOCUMENT_PAGES.includes(route)) noteProjectOpened(params.id);
  };
  note();
  // The list may not be loaded yet.
  const release = projects.store.subscribe(note);
  addEventListener('hashchange', note);
  return () => {
    release();
    removeEventListener('hashchange', note);
    // The next account may open the same project.
    latestOpened = null;
  };
}

let latestOpened: ProjectId | null = null;

/** Updates `lastOpenedAt`. Does nothing if the project is still the one that was opened last. */
function noteProjectOpened(boardId: ProjectId): void {
  if (latestOpened === boardId) return;
  const { projects: listed } = projects.store.getState();
  const place = findBoard(listed, boardId);
  if (!place) return;
  latestOpened = boardId;
  projects.commitProjects(stampLastOpened(listed, { currentProjectId: place.project.id, currentBoardId: boardId }));
  // The server rejects this update for rows that belong to other users or teams.
  if (resolveBoardAuthority(place).ownership !== 'owned') return;
  projectActions
    .noteOpened(boardId)
    .catch((error) => console.warn('[projects] last opening not noted:', codeOf(error)));
}

export async function closeBoardTab(boardId: ProjectId, open = openPage): Promise<void> {
  const wasShown = isShown(boardId);
  try {
    await openBoards.close(boardId);
  } catch (error) {
    addToast({ type: 'error', message: commonFailureTextOr(error, i18n.t('common:board.closeFailed')) });
    return;
  }
  // On a slow connection, saving takes seconds. The user has clicked the tab again in the meantime.
  if (!wasShown && isShown(boardId)) return;
  const fallbackTab = removeTab(boardId);
  if (!isShown(boardId)) return;
  if (fallbackTab) open('board', { id: fallbackTab.boardId });
  else open('home');
}

/** Returns the tab that replaces the removed one if that was active. */
function removeTab(boardId: ProjectId): OpenTab | null {
  const plan = planTabClose({ ...projects.store.getState(), boardId });
  projects.commitProjectState({
    openTabs: plan.nextOpenTabs,
    currentProjectId: plan.nextProjectId,
    currentBoardId: plan.nextBoardId,
  });
  return plan.fallbackTab;
}

/** Updates the tabs in the top bar when the open boards or the current page change. */
export function followTabs(): () => void {
  const show = (state: Pick<ProjectsState, 'openTabs' | 'projects'>) =>
    showTopBarTabs(state.openTabs.flatMap((tab) => tabOf(tab, state.projects)));
  const refresh = () => show(projects.store.getState());
  refresh();
  const release = projects.store.subscribe((state, before) => {
    if (state.openTabs !== before.openTabs || state.projects !== before.projects) show(state);
    if (state.projects === before.projects) return;
    const lost = lostBoards(before, state);
    for (const place of lost) void closeLostBoard(place, state);
    if (!lost.some(({ board }) => board.id === placeOf(location.hash).params.id)) leaveLostDocuments(before, state);
  });
  addEventListener('hashchange', refresh);
  return () => {
    release();
    removeEventListener('hashchange', refresh);
    showTopBarTabs([]);
  };
}

/**
 * Closes a board that the user can't access any more, together with its pages and slides. If the user is looking at it, a
 * shared board stays visible with a notice, and a team's board only if the server doesn't have all edits. The home screen
 * lists the unsent edits of the others.
 */
async function closeLostBoard(place: PlacedBoard, now: Pick<ProjectsState, 'projects'>): Promise<void> {
  const { id } = place.board;
  const { route, params } = placeOf(location.hash);
  const session = openBoards.get(id);
  // The schedule also asks what to do with the user's version, and opens the new project afterwards.
  const isInConflict = session !== null && isConflict(session.saving.getState());
  const isOnScreen = params.id === id && (route === 'board' || (route === 'planning' && isInConflict));
  // The home screen can't list edits that only deleted something.
  const hasLostEdits = session !== null && lostEditsOf(session) !== null;
  if (isOnScreen && (!isTeamProjectAccess(place.project) || hasLostEdits)) {
    // Without a tab, `leaveBoard` closes it, and it can't come back as the next tab.
    removeTab(id);
    return;
  }
  const open = openerAfterLossOf(place);
  showLostAccessNotice(place, now, hasLostEdits);
  await closeBoardTab(id, open);
  if (placeOf(location.hash).params.id === id) open('home');
}

/**
 * Leaves the pages and slides of a lost project. Its board stays visible and shows a notice, but the other pages would
 * look unchanged.
 */
function leaveLostDocuments(before: Pick<ProjectsState, 'projects'>, now: Pick<ProjectsState, 'projects'>): void {
  const { route, params } = placeOf(location.hash);
  const place = route === 'board' ? null : findBoard(before.projects, params.id);
  if (!place || !isBoardReadOnly(place.board) || findBoard(now.projects, params.id)) return;
  const open = openerAfterLossOf(place);
  showLostAccessNotice(place, now);
  open('home');
}

/** A user who has removed the project here is not typing into it any more. */
const openerAfterLossOf = (place: PlacedBoard) => (isRemovedHere(place) ? openPage : openPageAutomatically);

const isRemovedHere = ({ board, project }: PlacedBoard) =>
  [board.id, project.organizationId, board.membershipSourceInviteId].some(isOwnRemoval);

function showLostAccessNotice(
  place: PlacedBoard,
  { projects: left }: Pick<ProjectsState, 'projects'>,
  hasUnsyncedEdits = false,
) {
  if (isRemovedHere(place)) return;
  const { board, project } = place;
  const { organizationId } = project;
  const isTeamGone = organizationId && !left.some((folder) => folder.organizationId === organizationId);
  const reason = isTeamGone
    ? i18n.t('common:board.teamEnded', { team: teamNameOf(project) })
    : i18n.t('common:board.accessEnded');
  addToast({
    type: 'warning',
    title: board.name,
    message: [reason, hasUnsyncedEdits && i18n.t('common:board.unsentOnHome')].filter(Boolean).join(' '),
    duration: 0,
    replaceKey: `lost-access:${board.id}`,
  });
}

function tabOf({ boardId }: OpenTab, folders: ProjectsState['projects']): TopBarTab[] {
  const place = findBoard(folders, boardId);
  if (!place) return [];
  return [
    {
      id: boardId,
      title: place.board.name,
      current: isShown(boardId),
      open: () => openPage('board', { id: boardId }),
      close: () => void closeBoardTab(boardId),
      ...(projectRightsOf({ board: place.board, folder: place.project }).rename && {
        rename: (name) => void renameProject(boardId, name),
      }),
    },
  ];
}

function isShown(boardId: ProjectId): boolean {
  const { route, params }: Place = placeOf(location.hash);
  return ['board', 'project', 'planning'].includes(route) && params.id === boardId;
}
