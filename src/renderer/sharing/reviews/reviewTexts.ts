import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import type { ReviewFailure } from './boardReview.ts';

const TEXTS = {
  absent: 'tools:project.review.absentDetail',
  lost: 'tools:project.review.lostDetail',
  gone: 'tools:project.review.failure.gone',
  'moved-on': 'tools:project.review.failure.movedOn',
  resolved: 'tools:project.review.failure.resolved',
  'read-only': 'tools:project.review.failure.readOnly',
  forbidden: 'tools:project.review.failure.forbidden',
  offline: 'common:changeFailures.offline',
  failed: 'tools:project.review.failure.failed',
} as const satisfies Record<ReviewFailure, string>;

/** Returns true if the change succeeded. Otherwise, shows the reason and returns false. */
export async function checkReviewChange(change: Promise<ReviewFailure | null>): Promise<boolean> {
  const failure = await change;
  if (failure) showReviewFailure(failure);
  return failure === null;
}

export function showReviewFailure(failure: ReviewFailure): void {
  addToast({ type: 'warning', replaceKey: 'board-review', message: textOf(TEXTS[failure]) });
}
