import { expect, it, onTestFinished, vi } from 'vitest';
import type { InvokeMain } from '../../bridge/index.ts';
import { createHelpGuide } from './helpGuide.ts';
import {
  normalizeHelpGuideState,
  pickNextTip,
  resolveTourStep,
  type TargetState,
  type TipBundle,
} from './helpRules.ts';

const rules = (states: Record<string, TargetState>) => ({
  platform: 'linux' as const,
  targetState: (target: string) => states[target] ?? 'missing',
});
const tour: TipBundle = {
  tour: true,
  tips: [0, 1, 2, 3].map((step) => ({ id: `s${step}`, surface: step < 3 ? 'home' : 'board', target: `t${step}` })),
};

it.each([
  ['the next step with a visible control', 0, { t0: 'missing', t1: 'visible' }, { index: 1, fallback: false }],
  ['nothing while the control of the next step is covered', 1, { t1: 'hidden', t2: 'visible' }, null],
  ['the previous step if the next control is missing', 2, { t1: 'visible' }, { index: 1, fallback: true }],
  ['nothing if the previous control is missing, too', 2, { t1: 'missing' }, null],
  ['the first step only once', 1, { t0: 'visible', t1: 'missing' }, null],
  ['nothing after the last step', 4, { t3: 'visible' }, null],
] as const)('a tour shows %s', (_case, startStep, states, step) => {
  expect(
    resolveTourStep({ tour, startStep, isSurfaceActive: (surface) => surface === 'home', ...rules(states) }),
  ).toEqual(step);
});

it('a tip whose control is covered delays the following tips', () => {
  const bundles: TipBundle[] = [tour, { tips: ['a', 'b'].map((id) => ({ id, surface: 'home', target: id })) }];
  const pick = (states: Record<string, TargetState>, seen = {}, shownCount = 0) => {
    const choice = pickNextTip({ bundles, surface: 'home', seen, shownCount, ...rules(states) });
    return choice && [choice.tip.id, choice.n, choice.m];
  };
  expect(pick({ a: 'hidden', b: 'visible' })).toBeNull();
  expect(pick({ a: 'hidden', b: 'visible' }, { a: 'then' })).toEqual(['b', 2, 2]);
  expect(pick({ a: 'missing', b: 'visible' })).toEqual(['b', 1, 1]);
  expect(pick({ a: 'visible' }, {}, 99)).toBeNull();
});

it('ignores invalid values in the stored progress', () => {
  expect(normalizeHelpGuideState([])).toBeNull();
  const seen = { folders: '2026-12-26T00:00:00.000Z', 'No id': '2026-12-26T00:00:00.000Z', other: 3 };
  expect(normalizeHelpGuideState({ on: 'no', startStep: -3, updatedAt: 1.5, seen })).toEqual({
    on: true,
    startStep: 0,
    updatedAt: 0,
    seen: { folders: '2026-12-26T00:00:00.000Z' },
  });
});

it('a repeated step can be confirmed again', async () => {
  const invoke = async () => ({ success: true, helpGuide: { startStep: 1 } });
  const guide = createHelpGuide('u', { invoke: invoke as unknown as InvokeMain });
  await guide.load();
  guide.finishStep(0);
  expect(guide.store.getState()).toMatchObject({ state: { startStep: 1 }, leadsOnTo: 1 });
  guide.finishStep(1);
  expect(guide.store.getState().state?.startStep).toBe(2);
});

it('retries saving the progress after a failure', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answers = [{ success: false, error: 'offline' }, { success: true }];
  const saved: unknown[] = [];
  const invoke = async (channel: string, { helpGuide }: { helpGuide?: { on: boolean } }) => {
    if (channel === 'help-guide:get') return { success: true, helpGuide: null };
    saved.push(helpGuide?.on);
    return answers.shift();
  };
  const guide = createHelpGuide('u', { invoke: invoke as unknown as InvokeMain });
  await guide.load();
  guide.setOn(false);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(saved).toEqual([false, false]);
});

it('keeps the tips disabled that another computer has disabled', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let stored: unknown = null;
  const invoke = async (channel: string, { helpGuide }: { helpGuide?: object }) => {
    if (channel === 'help-guide:save') stored = helpGuide;
    return { success: true, helpGuide: stored };
  };
  const guide = createHelpGuide('u', { invoke: invoke as unknown as InvokeMain });
  await guide.load();
  stored = { on: false, seen: {} };
  guide.markSeen('ai-connect');
  await vi.advanceTimersByTimeAsync(5_000);
  expect(stored).toMatchObject({ on: false, seen: { 'ai-connect': expect.any(String) } });
});
