/**
 * Selects the next tip or tour step. It waits while its control is covered, and is skipped if its control is missing.
 */
import { isRecord } from '../../../shared/records/looseValues.ts';

export type Surface = 'home' | 'project' | 'board';
export type Platform = 'mac' | 'windows' | 'linux';
export type TargetState = 'visible' | 'hidden' | 'missing';

export interface Tip {
  id: string;
  /** The part of the program where the tip is shown. */
  surface: Surface;
  /** The `data-help` attribute of the control that the tip describes. */
  target?: string;
  platforms?: readonly Platform[];
}

export interface TipBundle {
  tips: readonly Tip[];
  /** The tips are steps that are shown in order. The tour continues where it stopped. */
  tour?: true;
}

export interface HelpGuideState {
  on: boolean;
  /** The time when each tip was seen. */
  seen: Readonly<Record<string, string>>;
  startStep: number;
  updatedAt: number;
}

const TIP_ID = /^[a-z][a-z0-9-]{1,63}$/;
const SEEN_AT = /^\d{4}-\d{2}-\d{2}T[\d:.]{5,15}Z$/;
const MOST_SEEN_TIPS = 200;
const LAST_START_STEP = 100;
/** The maximum number of tips in one session. */
export const MOST_TIPS_SHOWN = 6;

export function normalizeHelpGuideState(value: unknown): HelpGuideState | null {
  if (!isRecord(value)) return null;
  const { on, seen, startStep, updatedAt } = value;
  const entries = Object.entries(isRecord(seen) ? seen : {}).slice(0, MOST_SEEN_TIPS);
  return {
    on: typeof on === 'boolean' ? on : true,
    seen: Object.fromEntries(
      entries.filter((entry): entry is [string, string] => TIP_ID.test(entry[0]) && SEEN_AT.test(String(entry[1]))),
    ),
    startStep: Number.isInteger(startStep) ? Math.min(Math.max(Number(startStep), 0), LAST_START_STEP) : 0,
    updatedAt: Number.isInteger(updatedAt) && Number(updatedAt) > 0 ? Number(updatedAt) : 0,
  };
}

export function resolveTourStep({
  tour,
  startStep,
  isSurfaceActive,
  targetState,
  platform,
}: {
  tour: TipBundle;
  startStep: number;
  isSurfaceActive: (surface: Surface) => boolean;
  targetState: (target: string) => TargetState;
  platform: Platform;
}): { index: number; fallback: boolean } | null {
  const { tips } = tour;
  if (startStep >= tips.length) return null;
  for (let index = startStep; index < tips.length; index += 1) {
    const tip = tips[index] as Tip;
    if (!qualifies(tip, platform)) continue;
    if (!isSurfaceActive(tip.surface)) break;
    const state = tip.target ? targetState(tip.target) : 'visible';
    if (state === 'visible') return { index, fallback: false };
    if (state === 'hidden') return null;
  }
  // If the next control is not on this screen, repeat the previous step, which explains how to get there. The first
  // step is never repeated.
  const index = startStep - 1;
  const before = tips[index];
  const leadsOn =
    index >= 1 &&
    before?.target !== undefined &&
    qualifies(before, platform) &&
    isSurfaceActive(before.surface) &&
    targetState(before.target) === 'visible';
  return leadsOn ? { index, fallback: true } : null;
}

export function pickNextTip({
  bundles,
  surface,
  seen,
  shownCount,
  targetState,
  platform,
}: {
  bundles: readonly TipBundle[];
  surface: Surface;
  seen: HelpGuideState['seen'];
  shownCount: number;
  targetState: (target: string) => TargetState;
  platform: Platform;
}): { bundle: TipBundle; tip: Tip; n: number; m: number } | null {
  if (shownCount >= MOST_TIPS_SHOWN) return null;
  for (const bundle of bundles.filter(({ tour }) => !tour)) {
    const states = bundle.tips
      .filter((tip) => tip.surface === surface && qualifies(tip, platform))
      .map((tip) => ({ tip, state: tip.target ? targetState(tip.target) : 'visible' }))
      .filter(({ state }) => state !== 'missing');
    const position = states.findIndex(({ tip }) => !(tip.id in seen));
    const next = states[position];
    if (next) return next.state === 'visible' ? { bundle, tip: next.tip, n: position + 1, m: states.length } : null;
  }
  return null;
}

function qualifies({ platforms }: Tip, platform: Platform): boolean {
  return !platforms || platforms.includes(platform);
}
