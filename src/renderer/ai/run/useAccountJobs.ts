/** Watches the account's AI jobs while this window is open, and adds their results to the boards. */

import { useEffect } from 'react';
import type { BoardNode } from '../../../shared/board/model.ts';
import { isModel3dAsset } from '../../../shared/board/nodes/mediaKinds.ts';
import type { RendererJob } from '../../../shared/channels/job.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { i18n, type TextKey, textOf } from '../../locales/index.ts';
import { openPage, placeOf } from '../../platform/pages/navigation.ts';
import { openBoards, projects } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { addToast } from '../../ui/index.ts';
import { measurePicture } from '../board/pictureFacts.ts';
import { showOnBoard } from '../board/showOnBoard.ts';
import { isRunShown } from '../kit/page/toolState.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { aiToolOf, toolRoute } from '../tools/registry.ts';
import { destinationOf, onDestination } from './destinations.ts';
import { jobFailureText } from './failures.ts';
import { isRunInItem, itemRunsOf } from './itemRuns.ts';
import { aiJobs } from './jobs.ts';
import { isSessionOpen, waitingBoardOf } from './openSessions.ts';
import { createResultDelivery } from './resultDelivery.ts';
import { createResults } from './results.ts';
import { discardRun } from './runs.ts';
import { boardOfRun, listSavedRuns, readSavedRun, type SavedRun, savedRuns } from './savedRuns.ts';
import { recoverPendingVideoJobs } from './videoRecovery.ts';

const results = createResults({
  jobs: aiJobs,
  async measure(assetId, boardId) {
    const address = URL.createObjectURL(await readPictureFile(assetsOfBoard(boardId), assetId));
    return measurePicture(address).finally(() => URL.revokeObjectURL(address));
  },
  async createThumbnail(job) {
    if (job.assetType === 'video') return (await import('../videos/depictVideo.ts')).depictVideo(job);
    return isModel3dAsset(job) ? (await import('../models/depictModel.ts')).depictModel(job) : null;
  },
  onPlaced: (boardId, job) => void notifyElsewhere(boardId, job.resultAssetId),
  onBoardLost: () => void notifyAboutLostBoard(),
});

const delivery = createResultDelivery({
  jobs: aiJobs,
  onPlaced: (run) => void notifyAboutRun(run),
  onGone(run) {
    const boardId = boardOfRun(run);
    if (boardId && projects.isDeleted(boardId)) void notifyAboutLostBoard();
  },
  onFailed: (run, job) => void notifyAboutFailure(run, job),
});

export function useAccountJobs(): void {
  useEffect(() => {
    const followed = new Set<BoardSession>();
    const settle = (session: BoardSession) => {
      results.settle(waitingBoardOf(session));
      for (const { jobId, destination } of itemRunsOf(session)) {
        if (destination.kind === 'feature') aiJobs.find({ jobId, boardId: destination.boardId });
      }
    };
    const settleAll = () => {
      for (const session of openBoards.all()) settle(session);
    };
    const discardOrphans = () => {
      for (const job of aiJobs.store.getState().jobs.values()) {
        if (job.boardId && projects.isDeleted(job.boardId)) results.discard(job);
      }
    };
    const forgetCanceledRuns = (nodes: readonly BoardNode[], before: readonly BoardNode[]) => {
      for (const jobId of aiJobs.store.getState().missing) {
        // Another computer has canceled or finished the run. This one would offer to repeat it until the next start.
        if (isRunInItem(before, jobId) && !isRunInItem(nodes, jobId)) aiJobs.noteDiscarded(jobId);
      }
    };
    const followBoards = () => {
      for (const session of openBoards.all()) {
        if (followed.has(session)) continue;
        followed.add(session);
        session.board.store.subscribe((view, before) => {
          const isNews = view.content.nodes !== before.content.nodes || view.editable !== before.editable;
          forgetCanceledRuns(view.content.nodes, before.content.nodes);
          if (isNews && isSessionOpen(session)) settle(session);
          else if (!isSessionOpen(session)) followed.delete(session);
        });
      }
      settleAll();
      // A run of another computer is found when the board with its item is opened.
      delivery.settle();
    };
    const readList = () => {
      results.allowRetries();
      settleAll();
      void aiJobs.readList();
      void findSavedRuns();
      void recoverPendingVideoJobs('job-list');
    };
    const releases = [
      aiJobs.begin(),
      aiJobs.store.subscribe(({ jobs, missing }, before) => {
        if (missing !== before.missing && missing.size > 0) {
          void discardUnseenRuns(missing);
          // Another computer may have canceled or finished them. Only the newest version of the board shows that.
          for (const session of openBoards.all()) void session.loadLatest();
        }
        settleAll();
        delivery.settle();
        for (const job of jobs.values()) {
          const { id, status, boardId } = job;
          const isFresh = status === 'success' && (before.jobs.get(id)?.status ?? status) !== status;
          const isAway = boardId && !openBoards.get(boardId) && findBoard(projects.store.getState().projects, boardId);
          if (isFresh && isAway) void notifyAboutClosedBoard(job, boardId);
        }
        discardOrphans();
      }),
      onDestination(delivery.settle),
      projects.store.subscribe(discardOrphans),
      openBoards.opened.subscribe(followBoards),
    ];
    // Also sent when the user has signed in again after the session expired.
    addEventListener('online', readList);
    followBoards();
    readList();
    return () => {
      removeEventListener('online', readList);
      for (const release of releases) release();
    };
  }, []);
}

/** The server's list lacks the jobs of team boards, and this computer forgets them when the user signs out. */
async function findSavedRuns(): Promise<void> {
  const userId = currentExpectedUserId();
  if (!userId) return;
  for (const run of await listSavedRuns(userId)) aiJobs.find({ jobId: run.jobId, boardId: boardOfRun(run) });
}

/**
 * Forgets runs that were never sent and whose page was closed with the window. Nothing shows them, so nobody could submit
 * them again.
 */
async function discardUnseenRuns(missing: ReadonlySet<string>): Promise<void> {
  for (const jobId of missing) {
    const run = readSavedRun(await savedRuns.of(jobId).read());
    if (run?.destination.kind === 'window') await discardRun(jobId);
  }
}

async function notifyAboutClosedBoard({ id, resultAssetId }: RendererJob, boardId: ProjectId): Promise<void> {
  const destination = readSavedRun(await savedRuns.of(id).read())?.destination;
  if (destination?.kind === 'feature' && destinationOf(destination.name)?.notifies) return;
  await notifyElsewhere(boardId, resultAssetId);
}

/** Notifies the user if another page is open. */
async function notifyElsewhere(boardId: ProjectId, assetId?: string | null): Promise<void> {
  const { route, params } = placeOf(location.hash);
  // The image editor already shows its results as layers.
  if (route.startsWith('ai/') || route === 'imageEditor' || (route === 'board' && params.id === boardId)) return;
  await notify({ message: 'activity:arrived', label: 'activity:openBoard' }, () => showOnBoard(boardId, assetId));
}

/** The project was deleted, or its owner has removed the account. Otherwise, the user would miss a result they paid for. */
async function notifyAboutLostBoard(): Promise<void> {
  await i18n.loadNamespaces('activity');
  addToast({
    type: 'warning',
    message: textOf('activity:boardLost'),
    duration: 0,
    actions: [{ label: textOf('activity:openTool'), onClick: () => openPage('history') }],
    replaceKey: 'ai-board-lost',
  });
}

/** The result is only in the history, which the page of the tool shows. */
async function notifyAboutRun(run: SavedRun): Promise<void> {
  const { tool } = run.generation;
  const boardId = boardOfRun(run);
  if (boardId) return notifyElsewhere(boardId);
  const { route } = placeOf(location.hash);
  if (route === toolRoute(tool) || !aiToolOf(tool)?.page) return;
  await notify({ message: 'activity:ready', label: 'activity:openTool' }, () => openPage(toolRoute(tool)));
}

/** The run is on no board, so only the page of its tool shows that it has failed. */
async function notifyAboutFailure({ generation: { tool } }: SavedRun, { id, error }: RendererJob): Promise<void> {
  if (isRunShown(tool, id)) return;
  await i18n.loadNamespaces('activity');
  addToast({
    type: 'error',
    title: textOf('activity:failed'),
    message: jobFailureText(error || 'failed'),
    duration: 0,
    ...(aiToolOf(tool)?.page && {
      actions: [{ label: textOf('activity:openTool'), onClick: () => openPage(toolRoute(tool)) }],
    }),
  });
}

async function notify(texts: { message: TextKey; label: TextKey }, open: () => void): Promise<void> {
  await i18n.loadNamespaces('activity');
  addToast({
    type: 'success',
    message: textOf(texts.message),
    actions: [{ label: textOf(texts.label), onClick: open }],
  });
}
