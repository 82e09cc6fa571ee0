/** Runs a publication. It continues while its dialog is closed, and the dialog shows it again when it is opened. */

import { createStore } from 'zustand/vanilla';
import { pause } from '../../../../shared/async/pause.ts';
import type { VrPublishProgress, VrPublishRequest } from '../../../../shared/channels/vrBuilder.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { TourId } from '../../../../shared/ids.ts';
import { invokeMain, onMainEvent } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { openExternalLink } from '../../../platform/openExternalLink.ts';
import { addToast } from '../../../ui/index.ts';
import { requireAllFiles } from '../tour/importFiles.ts';
import { releaseTour } from '../tour/openTour.ts';
import { targetOf, tourSession } from '../tour/tourSession.ts';
import { publishAnswerOf, publishFailureText } from './publishCalls.ts';

export interface PublishRequest extends VrPublishRequest {
  /** Shows the progress and the result of a publication that was started by a window that has closed since. */
  follow?: boolean;
}

export type PublicationState =
  | { status: 'idle' }
  | {
      status: 'running';
      projectId: TourId;
      stage: VrPublishProgress['stage'];
      percent: number;
      files: { completed: number; total: number } | null;
      isCanceling: boolean;
      canCancel: boolean;
    }
  | { status: 'done'; url: string; isUpdate: boolean; isPaused: boolean }
  | { status: 'failed'; code: string };

export const publication = createStore<PublicationState>(() => ({ status: 'idle' }));

const CANCEL_RETRY_MS = 500;

/** The tour whose publish dialog is open. The dialog shows the result itself. */
let watchedProjectId: string | null = null;

/** The last request until it succeeds. */
let unfinishedRequest: PublishRequest | null = null;

/**
 * Returns what the user chose for a publication that failed or was canceled. Without it, the form would propose another
 * address, and the next attempt could replace the wrong page.
 */
export function unfinishedRequestOf(tourId: TourId): PublishRequest | null {
  return unfinishedRequest?.projectId === tourId ? unfinishedRequest : null;
}

/** A new page is published in two rounds, and the main process reports each of them from 0 to 100 percent. */
export function overallPercent(percent: number, round: number, rounds: number): number {
  return Math.round(((round - 1) * 100 + Math.min(100, percent)) / rounds);
}

export async function startPublication({ follow = false, ...request }: PublishRequest): Promise<void> {
  const { projectId: tourId, mode, isPaused = false } = request;
  unfinishedRequest = request;
  const rounds = mode === 'new' ? 2 : 1;
  let round = 1;
  let last: VrPublishProgress['stage'] = 'preparing';
  const show = ({ stage, percent, completed, total }: VrPublishProgress) => {
    if (last === 'finalizing' && stage === 'preparing') round = Math.min(rounds, round + 1);
    last = stage;
    const held = publication.getState();
    // In the second round, a new page is already online. If a followed publication was already in it, the main process
    // refuses to cancel.
    const canCancel = stage !== 'finalizing' && stage !== 'completed' && round === 1;
    publication.setState({
      status: 'running',
      projectId: tourId,
      stage,
      canCancel,
      isCanceling: canCancel && held.status === 'running' && held.isCanceling,
      // Nobody knows in which round a followed publication was, so each round is shown from 0 to 100 percent.
      percent: follow ? overallPercent(percent, 1, 1) : overallPercent(percent, round, rounds),
      files: stage === 'uploading' && total > 0 ? { completed, total } : null,
    });
  };
  show({ stage: 'preparing', percent: 0, completed: 0, total: 0 });
  const stopListening = onMainEvent('vr-builder:publish-v2-progress', (_event, progress) => show(progress));
  try {
    if (!follow) {
      requireAllFiles();
      if (!(await tourSession.flush())) throw new Error('vr_save_failed');
      await openAgainIfLocked(tourId);
    }
    const answer = await invokeMain('vr-builder:publish-v2-start', { ...request, ...(follow && { follow }) });
    const { personalSourceSession } = answer;
    if (personalSourceSession) {
      const isOpen = tourSession.store.getState().project?.id === tourId;
      if (isOpen) tourSession.attachSource(personalSourceSession);
      // The user has closed the tour in the meantime. It must not stay locked for other computers.
      else await releaseTour(tourId);
    }
    const result = publishAnswerOf(answer);
    unfinishedRequest = null;
    const isUpdate = mode === 'republish';
    publication.setState({ status: 'done', url: result.publishUrl ?? '', isUpdate, isPaused }, true);
  } catch (error) {
    const code = messageOf(error);
    publication.setState(code === 'vr_publish_cancelled' ? { status: 'idle' } : { status: 'failed', code }, true);
  } finally {
    stopListening();
  }
  if (tourId !== watchedProjectId) notifyResult();
}

/**
 * The lock of a tour is only checked every 30 seconds. Another editor may have left since, and the tour can then be
 * published in its newest version.
 */
async function openAgainIfLocked(tourId: TourId): Promise<void> {
  const { project, source, isLoading } = tourSession.store.getState();
  if (project?.id !== tourId || !source.editor || isLoading) return;
  // If this fails, the publication will tell the user why.
  await tourSession.load(targetOf(project)).catch(() => undefined);
}

/** Call this with the tour whose publish dialog is open, and with null when it closes. */
export function watchPublication(tourId: TourId | null): void {
  watchedProjectId = tourId;
}

/** Without this, users who have closed the dialog would not notice that the publication has failed. */
function notifyResult(): void {
  const result = publication.getState();
  if (result.status === 'done') {
    addToast({
      type: 'success',
      duration: 12_000,
      title: i18n.t(result.isUpdate ? 'vrPublishing:updated' : 'vrPublishing:done'),
      message: result.url,
      actions: [{ label: i18n.t('vrPublishing:open'), onClick: () => void openExternalLink(result.url) }],
    });
  } else if (result.status === 'failed') {
    addToast({ type: 'error', title: i18n.t('vrPublishing:failures.title'), message: publishFailureText(result.code) });
  }
  // Otherwise, the dialog would show this result when the user wants to publish later edits, as if they were online.
  dismissPublication();
}

/** Cancels the publication. The main process ignores requests between two steps, so they are repeated. */
export async function cancelPublication(): Promise<void> {
  const running = publication.getState();
  if (running.status !== 'running' || !running.canCancel) return;
  publication.setState({ ...running, isCanceling: true });
  for (;;) {
    const { projectId: tourId } = running;
    const answer = await invokeMain('vr-builder:publish-v2-cancel', { projectId: tourId }).catch(() => null);
    if (answer?.success && answer.cancelRequested) return;
    await pause(CANCEL_RETRY_MS);
    const newest = publication.getState();
    if (newest.status !== 'running' || !newest.isCanceling) return;
  }
}

export function dismissPublication(): void {
  if (publication.getState().status !== 'running') publication.setState({ status: 'idle' }, true);
}
