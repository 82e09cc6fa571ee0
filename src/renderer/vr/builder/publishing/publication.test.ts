/*
 * Drives the publication store through its public functions, with the bridge, the translations and
 * the toasts mocked. Each test decides what invokeMain answers, starts a publication, then checks
 * the store, the toasts or the order of the calls. The store, the watched tour, the unfinished
 * request and the tour session live in modules and are shared by the tests, so a publication has
 * to end before the next test starts.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import { addToast } from '../../../ui/index.ts';
import { tourSession } from '../tour/tourSession.ts';
import {
  cancelPublication,
  publication,
  startPublication,
  unfinishedRequestOf,
  watchPublication,
} from './publication.ts';

/**
 * The mock factories run before the imports of this module, so the object they return has to be
 * hoisted with them.
 */
const bridge = vi.hoisted(() => ({
  invokeMain: vi.fn(),
  onMainEvent: vi.fn((..._args: unknown[]) => () => {}),
}));
vi.mock('../../../bridge/index.ts', () => bridge);
// Translations return their key, which lets the tests compare toast titles without a language
// file.
vi.mock('../../../locales/index.ts', () => ({ i18n: { t: (key: string) => key } }));
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn() }));
afterEach(() => void vi.useRealTimers());

it('repeats a request to cancel until the main process accepts it', async () => {
  vi.useFakeTimers();
  // Replaced as soon as the start request creates its promise. Calling it then ends the
  // publication.
  let finish = (_answer: object) => {};
  const answers = [false, false, true];
  bridge.invokeMain.mockImplementation((channel: string) => {
    if (channel !== 'vr-builder:publish-v2-cancel') return new Promise((resolve) => (finish = resolve));
    return Promise.resolve({ success: true, cancelRequested: answers.shift() });
  });
  const publishing = startPublication({ projectId: 'vr_project_1', slug: 'loft', months: 1, mode: 'new' });
  // Lets the pending promises run, so that the start request is waiting before the cancellation
  // begins.
  await vi.advanceTimersByTimeAsync(0);
  const canceling = cancelPublication();
  // The requests go out after 0, 500 and 1000 ms, so this covers both refusals and the accepted
  // one.
  await vi.advanceTimersByTimeAsync(5_000);
  await canceling;
  expect(answers).toEqual([]);
  finish({ success: false, code: 'vr_publish_cancelled' });
  await publishing;
  expect(publication.getState()).toEqual({ status: 'idle' });
});

it('can cancel a publication that a closed window has started, until the page is online', async () => {
  const answer = Promise.withResolvers<object>();
  bridge.invokeMain.mockReturnValue(answer.promise);
  const request = { projectId: 'vr_project_1', slug: 'loft', months: 1, mode: 'new' } as const;
  const followed = startPublication({ ...request, follow: true });
  // A followed publication neither saves nor reloads the tour, so the state and the listener exist
  // without waiting.
  expect(publication.getState()).toMatchObject({ status: 'running', canCancel: true });
  // The second argument of the newest onMainEvent call is the progress listener.
  const report = bridge.onMainEvent.mock.lastCall?.[1] as (event: null, progress: object) => void;
  report(null, { stage: 'finalizing', percent: 100 });
  // Preparing after finalizing starts round 2, which rules out canceling. Since the publication is
  // followed, the percentage stays 10 instead of (100 + 10) / 2 = 55.
  report(null, { stage: 'preparing', percent: 10 });
  expect(publication.getState()).toMatchObject({ canCancel: false, percent: 10 });
  answer.resolve({ success: false, code: 'vr_publish_cancelled' });
  await followed;
});

it('notifies the user of a failure only if the dialog is closed', async () => {
  const request = { projectId: 'vr_project_1', slug: 'loft', months: 1, mode: 'republish' } as const;
  bridge.invokeMain.mockResolvedValue({ success: false, code: 'vr_publish_unavailable' });
  watchPublication(request.projectId);
  await startPublication(request);
  // The mock still holds the calls of earlier tests. Those end in a cancellation, which shows no
  // toast, so none is expected here.
  expect(addToast).not.toHaveBeenCalled();
  watchPublication(null);
  await startPublication(request);
  expect(addToast).toHaveBeenCalledWith(expect.objectContaining({ type: 'error' }));
  // The dialog would otherwise show this result instead of the form when it is opened again.
  expect(publication.getState()).toEqual({ status: 'idle' });
});

it.each([
  ['new', 'vrPublishing:done'],
  ['republish', 'vrPublishing:updated'],
] as const)('notifies the user of the result in mode %s', async (mode, title) => {
  bridge.invokeMain.mockResolvedValue({ success: true, publishUrl: 'https://tours.example/loft/' });
  await startPublication({ projectId: 'vr_project_1', slug: 'loft', months: 1, mode });
  // Toasts of earlier tests are still recorded, so only the last call counts.
  expect(addToast).toHaveBeenLastCalledWith(expect.objectContaining({ type: 'success', title }));
});

it('remembers the chosen address until the publication succeeds', async () => {
  const request = { projectId: 'vr_project_1', slug: 'kim-villa', months: 3, mode: 'new' } as const;
  bridge.invokeMain.mockResolvedValue({ success: false, code: 'network_unavailable' });
  await startPublication(request);
  // A failure keeps the request, but only for its own tour. The success below clears it.
  expect(unfinishedRequestOf('vr_project_1')).toEqual(request);
  expect(unfinishedRequestOf('vr_project_2')).toBeNull();
  bridge.invokeMain.mockResolvedValue({ success: true, publishUrl: 'https://tours.example/kim-villa/' });
  await startPublication(request);
  expect(unfinishedRequestOf('vr_project_1')).toBeNull();
});

it('opens the newest version before publishing if the tour was locked by another editor', async () => {
  const project = createEmptyVrProject('Old');
  // The editor is what triggers the reload before publishing. Its content does not matter here, so
  // the cast skips the other fields.
  tourSession.open({ project, readOnly: true, editor: { userId: 'jun' } as never });
  const answers = { 'vr-builder:load-project': { project: { ...project, title: 'New' } } } as Record<string, object>;
  const calls: string[] = [];
  bridge.invokeMain.mockImplementation(async (channel: string) => {
    calls.push(channel);
    // A channel without an entry gets a plain success, because spreading undefined adds nothing.
    return { success: true, ...answers[channel] };
  });
  await startPublication({ projectId: project.id, slug: 'loft', months: 1, mode: 'republish' });
  expect(calls).toEqual(['vr-builder:load-project', 'vr-builder:publish-v2-start']);
  expect(tourSession.store.getState()).toMatchObject({ project: { title: 'New' }, source: { readOnly: undefined } });
  // The session is shared, so it must not keep this tour open.
  tourSession.close();
});
