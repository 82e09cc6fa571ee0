/** Updates the project lists of this window from the server. Boards that exist only on this computer are kept. */
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import { isProjectReadOnly } from '../../../shared/board/access/boardAccessMode.ts';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { ProjectRecord } from '../../../shared/board/records.ts';
import { mergeSharedProjectsInMemory, mergeTeamProjectsInMemory } from '../../../shared/board/rows/projectLists.ts';
import type { ReadProjectsOptions } from '../../../shared/channels/project.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import {
  type AccountScope,
  captureAccountScope,
  type InvokeMain,
  invokeMain,
  isAccountMismatch,
  isAccountScopeCurrent,
  isFlagOn,
} from '../../bridge/index.ts';
import { resolveMemberLabels, UNNAMED } from '../access/memberLabels.ts';
import { refreshSharedProjects } from '../access/sharedProjects.ts';
import type { BoardRows } from '../saving/boardRows.ts';
import type { LocalBodies } from '../saving/localBodies.ts';
import type { ProjectStore } from '../state/projectStore.ts';
import { NO_PROJECTS, normalizeProjects, type ProjectsState } from '../state/projectsState.ts';
import type { OpenTab, TabSession, TabSessions } from '../state/tabSession.ts';
import {
  applyBootRecoveryAdoptions,
  applyBootRecoveryConflicts,
  buildBootRecoveryPlan,
  releaseReturnedBoardLatches,
  type Tombstones,
  unlistedBoardIds,
} from './bootRecovery.ts';
import { chooseBootSession, type ResolvedSession, withUnlistedTabs } from './bootSession.ts';
import {
  adoptListedProjects,
  collectTeamProjects,
  keepLastOpenings,
  mergeTeamProjectsPreservingOpenBoards,
} from './projectLists.ts';

export interface SyncResult {
  success: boolean;
  /** True if the result was discarded, because the account or the list changed meanwhile. */
  skipped?: boolean;
  error?: string;
}

export interface OwnedProjectSyncOptions {
  projects: ProjectStore;
  tabSessions: TabSessions;
  rows: BoardRows;
  localBodies: LocalBodies;
  /** Runs the task in the write queue of the mirror. */
  runWithSupabaseMirrorWriteQueue: <Result>(task: () => Promise<Result>) => Promise<Result>;
  /** Counts the changes of this window. A list that was requested before the latest change is outdated. */
  changeCount: () => number;
  /** Open boards check whether their rows have a newer revision. */
  onListed: () => void;
  markStartup: (name: 'homeOwnedSynced') => void;
  invoke?: InvokeMain;
}

const MOST_READS = 3;
const SKIPPED: SyncResult = Object.freeze({ success: true, skipped: true });

export function createOwnedProjectSync(options: OwnedProjectSyncOptions) {
  const { projects, tabSessions, rows, localBodies, changeCount, invoke = invokeMain } = options;
  const { store } = projects;
  const flight = createSingleFlight<SyncResult>();
  /** Increases with every request for the list. */
  let requests = 0;
  /** The latest request whose read found the projects unchanged at its end. Earlier ones are answered, too. */
  let answeredRequest = 0;
  /** The tabs of the last session. The first list shows which of their boards still exist. */
  let preferredSession: TabSession | null | undefined;

  /** Ends the loading state of the screens. */
  function applyProjectState(state: Partial<ProjectsState>, { isOffline = false } = {}): void {
    store.setState({ ...state, status: 'ready', isOffline });
  }

  async function readList(scope: AccountScope, wish: ReadProjectsOptions = {}): Promise<ProjectRecord[] | string> {
    try {
      const answer = await invoke('project:get-all', { expectedUserId: scope.userId, forceRemote: true, ...wish });
      if (Array.isArray(answer)) return normalizeProjects(answer);
      return isAccountMismatch(answer) ? 'account-mismatch' : answer.error;
    } catch (error) {
      return messageOf(error);
    }
  }

  async function syncOwnedProjects(scope: AccountScope, asked: number): Promise<SyncResult> {
    const listed = await readList(scope);
    if (isOvertaken(scope, asked)) return SKIPPED;
    return typeof listed === 'string' ? showLocalCopy(scope, listed) : applyList(scope, asked, listed);
  }

  /** Returns true if the account or the projects have changed since the request. */
  function isOvertaken(scope: AccountScope, asked: number): boolean {
    return !isAccountScopeCurrent(scope) || asked !== changeCount();
  }

  async function applyList(scope: AccountScope, asked: number, listed: readonly ProjectRecord[]): Promise<SyncResult> {
    const { plan, copies } = await planRecovery(scope, listed);
    if (isOvertaken(scope, asked)) return SKIPPED;
    // Remove these copies now. After the trash is emptied, they would look like boards that the server has lost.
    const removed = plan.decisions.filter(({ action }) => action === 'remove').map(({ boardId }) => boardId);
    if (removed.length > 0) void forgetSaved(removed);
    applyBootRecoveryConflicts(plan, rows);
    const recovered = applyBootRecoveryAdoptions(listed, plan, copies);
    releaseReturnedBoardLatches(plan, recovered, rows);
    for (const { id, revision } of recovered.flatMap(({ boards }) => boards)) rows.noteRevision(id, revision);
    const held = store.getState().projects;
    const foreign = held.filter(isProjectReadOnly);
    // Users who only work on boards of others have no projects of their own, but may have open tabs.
    const isEmpty = recovered.length + foreign.length === 0 && (store.getState().isComplete || !lastTabs().length);
    if (isEmpty) return (await applyRemoteEmpty(scope)) ? { success: true } : SKIPPED;

    const next = [...adoptListedProjects(held, recovered), ...foreign];
    applyProjectState({});
    const session = chooseTabs(next, foreign);
    if (session) projects.commitProjectState({ projects: next, ...session });
    else projects.commitProjects(next);
    return { success: true };
  }

  function lastTabs(): readonly OpenTab[] {
    return preferredSession === undefined ? store.getState().openTabs : (preferredSession?.openTabs ?? []);
  }

  /**
   * Restores the last tabs at startup. Later, it only removes tabs of deleted boards, and returns null if there are
   * none.
   */
  function chooseTabs(next: readonly ProjectRecord[], foreign: readonly ProjectRecord[]): ResolvedSession | null {
    const choose = (preferred: TabSession | null) => {
      const choice = { remoteProjects: next, localProjects: foreign, preferredSession: preferred };
      const { session } = chooseBootSession(choice);
      return preferred && !store.getState().isComplete ? withUnlistedTabs(session, preferred) : session;
    };
    if (preferredSession !== undefined) {
      const session = choose(preferredSession);
      preferredSession = undefined;
      return session;
    }
    const { openTabs, currentBoardId } = store.getState();
    if (openTabs.length === 0) return null;
    const session = choose(tabSessions.buildTabSession(currentBoardId, openTabs));
    return isSameValue(session.openTabs, openTabs) ? null : session;
  }

  /** Removes the tabs that are in none of the lists. */
  function closeUnlistedTabs(): void {
    const session = chooseTabs(store.getState().projects, []);
    if (session) projects.commitProjectState({ ...session });
  }

  async function planRecovery(scope: AccountScope, listed: readonly ProjectRecord[]) {
    const copies = await localBodies.list(scope.userId ?? '').catch(() => []);
    const boardIds = unlistedBoardIds(listed, copies);
    const tombstones = boardIds.length > 0 ? await readTombstones(scope, boardIds) : null;
    return { copies, plan: buildBootRecoveryPlan({ listed, copies, tombstones }) };
  }

  function forgetSaved(boardIds: readonly string[]): Promise<void> {
    return localBodies
      .removeSynced(({ boardId }) => boardIds.includes(boardId))
      .catch((error) => console.warn('[project-sync] copies of deleted projects stay:', messageOf(error)));
  }

  async function readTombstones({ userId }: AccountScope, boardIds: string[]): Promise<Tombstones | null> {
    const answer = await invoke('project:list-deleted-board-ids', { expectedUserId: userId ?? '', boardIds }).catch(
      () => null,
    );
    return answer?.success ? answer : null;
  }

  /** Clears the list if neither the server nor this computer has any projects. */
  async function applyRemoteEmpty(scope: AccountScope): Promise<boolean> {
    if (!isAccountScopeCurrent(scope)) return false;
    const asked = changeCount();
    const session = tabSessions.buildTabSession(null, [], { reason: 'remote-empty' });
    tabSessions.commitTabSessionSync(session);
    await tabSessions.persistBackendTabSession(session);
    if (isOvertaken(scope, asked)) return false;
    preferredSession = undefined;
    applyProjectState(NO_PROJECTS);
    projects.saveProjectsState(NO_PROJECTS, { scheduleSupabaseMirror: false, tabSession: session });
    return true;
  }

  /** The server could not be reached. Keeps the current list, or loads the local copy of the main process. */
  async function showLocalCopy(scope: AccountScope, error: string): Promise<SyncResult> {
    if (error === 'account-mismatch') return SKIPPED;
    const failure: SyncResult = { success: false, error };
    if (store.getState().status === 'ready') {
      store.setState({ isOffline: true });
      return failure;
    }
    const local = await readList(scope, { forceRemote: false });
    if (!isAccountScopeCurrent(scope)) return SKIPPED;
    const isUsable = typeof local !== 'string' && local.length > 0;
    if (isUsable) applyProjectState({ projects: local }, { isOffline: true });
    else store.setState({ status: 'failed', isOffline: true });
    return failure;
  }

  /** Returns false if the list could not be read. */
  async function syncTeamProjects(scope: AccountScope): Promise<boolean> {
    if (!isFlagOn('TEAM_PLAN_ENABLED')) return true;
    const asked = changeCount();
    const listed = await readList(scope, { allowTeam: true });
    // Without this check, a project that was created meanwhile would disappear, and its open board would close.
    if (isOvertaken(scope, asked)) return false;
    const { projects: currentProjects, openTabs } = store.getState();
    const teamProjects = collectTeamProjects(listed);
    const { remoteProjects } = mergeTeamProjectsPreservingOpenBoards({ currentProjects, openTabs, teamProjects });
    if (remoteProjects) {
      const teams = keepLastOpenings(currentProjects, remoteProjects);
      projects.commitProjects(mergeTeamProjectsInMemory(currentProjects, teams));
    }
    return remoteProjects !== null;
  }

  function syncSharedProjects({ userId }: AccountScope): Promise<boolean> {
    return refreshSharedProjects(userId, {
      captureAccountScope,
      isAccountScopeCurrent,
      readSharedProjects: (question) => invoke('project:get-all', question),
      commitSharedProjects(shared) {
        const held = store.getState().projects;
        projects.commitProjects(mergeSharedProjectsInMemory(held, keepLastOpenings(held, shared)));
        void nameOwners(shared);
        return true;
      },
    }).catch((error) => {
      console.warn('[project-sync] boards shared with the account could not be read:', messageOf(error));
      return false;
    });
  }

  /** Loads the names of the owners, because the list contains only their ids. */
  async function nameOwners(shared: readonly ProjectRecord[]): Promise<void> {
    const scope = captureAccountScope();
    const boards = shared.flatMap((project) => project.boards);
    for (const [ownerId, owned] of Map.groupBy(boards, ({ sharedOwnerUserId }) => sharedOwnerUserId)) {
      const [first] = owned;
      if (!first || typeof ownerId !== 'string') continue;
      const [sharedOwnerDisplayName] = await resolveMemberLabels({
        accountUserId: scope.userId ?? '',
        board: { boardId: first.id, userIds: [ownerId] },
        kind: 'shared',
        listProfiles: (question) => invoke('board-share:list-profiles', question),
      });
      if (!isAccountScopeCurrent(scope) || sharedOwnerDisplayName === UNNAMED) continue;
      projects.patchBoards(owned.map(({ id }) => ({ id, sharedOwnerDisplayName })));
    }
  }

  async function sync(scope: AccountScope, asked: number): Promise<SyncResult> {
    const owned = await options
      .runWithSupabaseMirrorWriteQueue(() => syncOwnedProjects(scope, asked))
      .finally(() => options.markStartup('homeOwnedSynced'));
    if (!owned.success || owned.skipped) return owned;
    // Also without projects of their own, users may have a shared board open that they can access again.
    options.onListed();
    const hasShared = await syncSharedProjects(scope);
    const hasTeams = await syncTeamProjects(scope);
    if (hasShared && hasTeams) {
      store.setState({ isComplete: true });
      closeUnlistedTabs();
    }
    return owned;
  }

  async function syncOnce(scope: AccountScope): Promise<SyncResult> {
    const asked = changeCount();
    const latestRequest = requests;
    const result = await sync(scope, asked);
    if (asked === changeCount()) answeredRequest = latestRequest;
    return result;
  }

  return {
    /**
     * Simultaneous requests share one read. If that read had already started, or if the projects changed meanwhile, the
     * list is read again, so that every caller gets its own changes.
     */
    async syncSupabaseProjects(): Promise<SyncResult> {
      const scope = captureAccountScope();
      if (!scope.userId) return { success: false, skipped: true };
      requests += 1;
      const request = requests;
      for (let read = 1; ; read += 1) {
        const result = await flight.run(scope.userId, () => syncOnce(scope));
        if (answeredRequest >= request || read === MOST_READS || !isAccountScopeCurrent(scope)) return result;
      }
    },
    applyRemoteEmpty,
    /** Shows the stored projects until the first list arrives. */
    begin(state: ProjectsState | null, session: TabSession | null): void {
      preferredSession = session;
      if (state && state.projects.length > 0) store.setState({ ...state, status: 'ready', isComplete: false });
    },
  };
}
