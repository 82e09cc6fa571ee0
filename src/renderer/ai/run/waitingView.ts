/** The states of a placeholder. */
import type { RendererJob } from '../../../shared/channels/job.ts';
import type { TextKey } from '../../locales/index.ts';
import { generationStageOf, isModelDownload, jobActivityText } from './jobStage.ts';
import { NEVER_SENT } from './jobs.ts';
import type { Waiting } from './waitingNode.ts';

export type WaitingView =
  | { kind: 'running'; text: TextKey; percent: number | null; canCancel: boolean }
  /** It is unknown whether the server has received the job. Submitting it again doesn't create a duplicate. */
  | { kind: 'unconfirmed'; reason: string | null }
  | { kind: 'failed'; reason: string }
  /** Another user has started the job. Only their computer knows its progress. */
  | { kind: 'others' }
  /** Their request has not reached the server. Only they can send it again. */
  | { kind: 'unsentOthers' }
  /** Their result is late. They may have lost access to the board, or closed the program. */
  | { kind: 'lateOthers' };

export function waitingViewOf(
  { ownerUserId, failure, isUnsent }: Pick<Waiting, 'ownerUserId' | 'failure'> & Partial<Pick<Waiting, 'isUnsent'>>,
  job: RendererJob | null,
  { userId, isMissing, isLate = false }: { userId: string | null; isMissing: boolean; isLate?: boolean },
): WaitingView {
  if (failure) return { kind: 'failed', reason: failure };
  if (ownerUserId !== userId) return { kind: isUnsent ? 'unsentOthers' : isLate ? 'lateOthers' : 'others' };
  if (job?.meta.isUnconfirmed === true) return { kind: 'unconfirmed', reason: job.error };
  if (!job && isMissing) return { kind: 'unconfirmed', reason: NEVER_SENT };
  const isAccepted = generationStageOf(job) !== 'preparing';
  const canCancel = isAccepted && job?.status !== 'success' && job?.meta.cancellable !== false;
  return {
    kind: 'running',
    text: jobActivityText(job),
    percent: isAccepted || isModelDownload(job) ? (job?.progress ?? null) : null,
    canCancel,
  };
}
