/*
 * Turns the state of the automatic correction into a translated label and a warning flag. An error
 * takes priority, even if an earlier result is still present.
 */
import { textOf } from '../../../locales/index.ts';
import type { AutoPerspective } from './autoPerspective.ts';

export interface AutoState {
  status: 'idle' | 'running' | 'ready' | 'error';
  lastResult?: AutoPerspective;
}

const LABELS = {
  high: 'tools:perspective.auto.confidenceHigh',
  medium: 'tools:perspective.auto.confidenceMedium',
  low: 'tools:perspective.auto.confidenceLow',
} as const;

/** Returns how reliable the automatic result is, or null if there is no result. */
export function perspectiveConfidenceLabel({ status, lastResult }: AutoState) {
  if (status === 'error') return { text: textOf('tools:perspective.auto.failed'), isWarning: true };
  if (status !== 'ready' || !lastResult) return null;
  // A correction cut off at its limit leaves the picture leaning, so it counts as low even if the
  // edges agreed.
  const level = lastResult.clamped ? 'low' : lastResult.confidence.level;
  return { text: textOf(LABELS[level]), isWarning: level === 'low' };
}
