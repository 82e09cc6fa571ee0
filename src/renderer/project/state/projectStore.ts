/** The only store for the account's projects in this window. All changes are committed here. */

import { createStore } from 'zustand/vanilla';
import { hasBoardBodyChanged } from '../../../shared/board/content/fingerprint.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import { isBoardBodyLoaded, stripBoardBodyFields } from '../../../shared/board/rows/boardBodyLoadState.ts';
import { openBoardCanvasId, primaryBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { FolderId, ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { replaceBoardInProjects, resolveBoardThumbnailAssetId } from '../records/boardRecord.ts';
import { saveBoardGuarded, saveBoardToProjects } from '../saving/bodyPipeline.ts';
import { canvasLists } from './canvasLists.ts';
import { type ProjectsStorage, readBestLocalTabSession } from './projectsPayload.ts';
import { findBoard, NO_PROJECTS, type ProjectsState } from './projectsState.ts';
import { planBoardDeleteTabs } from './tabPlans.ts';
import type { TabSession, TabSessions } from './tabSession.ts';

export interface ProjectsView extends ProjectsState {
  status: 'loading' | 'ready' | 'failed';
  /** True if the server could not be reached and the local copy is shown. */
  isOffline: boolean;
  /** True once the lists of own, shared and team projects were all read. They arrive one after another. */
  isComplete: boolean;
}

export interface CommitOptions {
  /** Pass false for changes that came from the server. */
  scheduleSupabaseMirror?: boolean;
}

export interface SaveOptions extends CommitOptions {
  /** The tabs that belong to this state. Without it, the stored tabs are kept. */
  tabSession?: TabSession;
}

type BoardPatch = Partial<BoardRecord> & { id: string };

export interface ProjectStoreOptions {
  tabSessions: TabSessions;
  storage: ProjectsStorage;
  /** Sends unsynced edits to the server. */
  mirror: { schedule(): void; run(): Promise<{ success: boolean; failed?: unknown; error?: unknown }> };
}

const NOTHING_YET: ProjectsView = { ...NO_PROJECTS, status: 'loading', isOffline: false, isComplete: false };

export type ProjectStore = ReturnType<typeof createProjectStore>;

export function createProjectStore({ tabSessions, storage, mirror }: ProjectStoreOptions) {
  const store = createStore<ProjectsView>(() => NOTHING_YET);
  const getProjects = () => store.getState().projects;

  function saveProjectsState(
    state: ProjectsState,
    { scheduleSupabaseMirror = true, tabSession }: SaveOptions = {},
  ): void {
    try {
      const session = tabSession ?? readBestLocalTabSession(storage.loadFromStorage());
      storage.writeDeferred(storage.buildProjectStoragePayload(state, session));
    } catch (error) {
      console.error('[Storage] Save failed:', messageOf(error), '(the storage may be full)');
    }
    if (scheduleSupabaseMirror) mirror.schedule();
  }

  /** Writes the tabs first and synchronously, so that they are restored even if the window is killed. */
  function commitProjectState(change: Partial<ProjectsState>, options: CommitOptions = {}): void {
    const next = { ...stateOf(store.getState()), ...change };
    const session = tabSessions.buildTabSession(next.currentBoardId, next.openTabs, { reason: 'project-state' });
    const { currentProjectId, currentBoardId, openTabs } = commitTabs(session);
    const committed = { ...next, currentProjectId, currentBoardId, openTabs };
    store.setState(committed);
    saveProjectsState(committed, { ...options, tabSession: session });
    storage.flush();
    if (options.scheduleSupabaseMirror === false) return;
    void mirror.run().then(({ success, failed, error }) => {
      if (!success) console.warn('[project-state] immediate Supabase mirror failed:', failed ?? error);
    });
  }

  function commitTabs(session: TabSession): TabSession {
    tabSessions.commitTabSessionSync(session);
    void tabSessions.persistBackendTabSession(session);
    return session;
  }

  /** Updates the screen at once. The storage is written later. */
  function commitProjects(projects: readonly ProjectRecord[]): void {
    store.setState({ projects });
    saveProjectsState(stateOf(store.getState()), { scheduleSupabaseMirror: false });
  }

  /** Ignores rows that are no longer listed. Commits once, because every commit prepares the whole list for storage. */
  function patchBoards(patches: readonly BoardPatch[]): void {
    const before = getProjects();
    const projects = patches.reduce((list, patch) => replaceBoardInProjects(list, patch).projects, before);
    if (projects !== before) commitProjects(projects);
  }

  return {
    store,
    /** Returns false while the board could still be in a list that was not read yet. */
    isDeleted(boardId: ProjectId): boolean {
      const { isOffline, isComplete, projects } = store.getState();
      return isComplete && !isOffline && !findBoard(projects, boardId);
    },
    saveProjectsState,
    commitProjectState,
    commitTabs,
    commitProjects,
    patchBoard: (patch: BoardPatch): void => patchBoards([patch]),
    patchBoards,
    /** The server has processed the images of these revisions. Ignores boards that have a newer revision. */
    applyProjectReceipts(receipts: readonly { boardId: ProjectId; revision: number }[]): void {
      let projects = getProjects();
      for (const { boardId, revision } of receipts) {
        if (findBoard(projects, boardId)?.board.revision !== revision) continue;
        projects = replaceBoardInProjects(projects, { id: boardId, referencesSyncedRevision: revision }).projects;
      }
      if (projects !== getProjects()) commitProjects(projects);
    },
    /** Copies the canvas content into the list, for thumbnails and for tools that work on boards. */
    takeBody(boardId: ProjectId, content: BoardContent): void {
      const projects = getProjects();
      const storedBoard = findBoard(projects, boardId)?.board;
      if (!hasBoardBodyChanged({ boardId, storedBoard, ...content })) return;
      const runtime = { ...content, boardId, runtimeAvailable: true };
      const saved = saveBoardGuarded(projects, boardId, runtime, { saveBoardToProjects });
      if (saved.ok) commitProjects(saved.nextProjects);
    },
    /** Removes the content of a closed board from the list, but keeps its thumbnail. */
    dropBody(boardId: ProjectId): void {
      const projects = getProjects();
      const board = findBoard(projects, boardId)?.board;
      if (!board || !isBoardBodyLoaded(board)) return;
      // Lists show the first board of a project, so the image of another one must not replace it.
      const firstId = memberOf(canvasLists.getState(), boardId)?.[0]?.id ?? primaryBoardCanvasId(boardId);
      const isFirst = openBoardCanvasId(board) === firstId;
      const catalogThumbnailAssetId = isFirst
        ? resolveBoardThumbnailAssetId(board)
        : (board.catalogThumbnailAssetId ?? null);
      const bare = { ...stripBoardBodyFields(board), catalogThumbnailAssetId, bodyLoaded: false };
      const withoutBody = (project: ProjectRecord) => ({
        ...project,
        boards: project.boards.map((one) => (one === board ? bare : one)),
      });
      commitProjects(projects.map((project) => (project.boards.includes(board) ? withoutBody(project) : project)));
    },
    /** Moves the row to another folder. */
    moveBoard(boardId: ProjectId, folderId: FolderId): void {
      const projects = getProjects();
      const moved = findBoard(projects, boardId);
      if (!moved || moved.project.id === folderId || !projects.some(({ id }) => id === folderId)) return;
      const board = { ...moved.board, projectId: folderId, boardFolderId: folderId };
      commitProjects(
        projects.map((project) => {
          const boards = project.boards.filter(({ id }) => id !== boardId);
          if (project.id === folderId) return { ...project, boards: [board, ...boards] };
          return project === moved.project ? { ...project, boards } : project;
        }),
      );
    },
    /** Removes the board and its tab. */
    removeBoard(boardId: ProjectId): void {
      const state = store.getState();
      const place = findBoard(state.projects, boardId);
      if (!place) return;
      const plan = planBoardDeleteTabs({ ...state, projId: place.project.id, boardId });
      const boards = place.project.boards.filter(({ id }) => id !== boardId);
      commitProjectState(
        {
          projects: state.projects.map((project) => (project === place.project ? { ...project, boards } : project)),
          openTabs: plan.nextTabs,
          currentProjectId: plan.nextProjectId,
          currentBoardId: plan.nextBoardId,
        },
        { scheduleSupabaseMirror: false },
      );
    },
    forget(): void {
      storage.clear();
      store.setState(NOTHING_YET, true);
    },
  };
}

function stateOf({ status: _, isOffline: __, isComplete: ___, ...state }: ProjectsView): ProjectsState {
  return state;
}
