// @vitest-environment jsdom
import { afterEach, expect, it, vi } from 'vitest';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import { IDLE_MS, releaseWhenIdle } from './idleTour.ts';
import { tourSession } from './tourSession.ts';

const bridge = vi.hoisted(() => ({ invokeMain: vi.fn() }));
vi.mock('../../../bridge/index.ts', () => bridge);
vi.mock('../../../ui/index.ts', () => ({}));
afterEach(() => {
  tourSession.close();
  bridge.invokeMain.mockReset();
  vi.useRealTimers();
});

it.each(['pointermove', 'dragenter'])('releases an idle tour, and opens it again on %s', async (input) => {
  vi.useFakeTimers();
  const personalSource = { userId: 'ann', revision: 1, assetIds: {}, assetHashes: {} };
  const project = { ...createEmptyVrProject('Loft'), personalSource };
  bridge.invokeMain.mockResolvedValue({ success: true, project, readOnly: false });
  tourSession.open({ project, readOnly: false });
  const stop = releaseWhenIdle();
  await vi.advanceTimersByTimeAsync(IDLE_MS - 1);
  dispatchEvent(new Event('keydown'));
  await vi.advanceTimersByTimeAsync(IDLE_MS - 1);
  expect(bridge.invokeMain).not.toHaveBeenCalled();

  await vi.advanceTimersByTimeAsync(1);
  const released = { action: 'release', projectId: project.id };
  expect(bridge.invokeMain.mock.calls).toEqual([['vr-builder:team-source', released]]);
  expect(tourSession.store.getState().source.readOnly).toBe(true);

  const offline = { success: true, project, readOnly: true, error: 'vr_source_unreachable' };
  bridge.invokeMain.mockResolvedValueOnce(offline);
  dispatchEvent(new Event(input));
  await vi.advanceTimersByTimeAsync(0);
  expect(tourSession.store.getState().source).toMatchObject({ readOnly: true });
  dispatchEvent(new Event('online'));
  await vi.advanceTimersByTimeAsync(0);
  expect(bridge.invokeMain).toHaveBeenLastCalledWith('vr-builder:load-project', { projectId: project.id });
  expect(tourSession.store.getState().source.readOnly).toBe(false);
  stop();
});

it('saves a name that is still being typed before it releases the tour', async () => {
  vi.useFakeTimers();
  const project = { ...createEmptyVrProject('Loft'), personalSource: {} as never };
  bridge.invokeMain.mockResolvedValue({ success: true });
  tourSession.open({ project, readOnly: false });
  const stop = releaseWhenIdle();
  const field = document.body.appendChild(document.createElement('input'));
  field.addEventListener('blur', () => tourSession.edit((tour) => ({ ...tour, title: 'Attic' })));
  field.focus();
  await vi.advanceTimersByTimeAsync(IDLE_MS);
  expect(bridge.invokeMain.mock.calls).toMatchObject([
    ['vr-builder:save-config', { project: { title: 'Attic' } }],
    ['vr-builder:team-source', { action: 'release' }],
  ]);
  field.remove();
  stop();
});

it('leaves a released tour to others when the connection returns', async () => {
  vi.useFakeTimers();
  const project = { ...createEmptyVrProject('Loft'), personalSource: {} as never };
  bridge.invokeMain.mockResolvedValue({ success: true, project, readOnly: false });
  // The connection was lost while the tour was open.
  tourSession.open({ project, readOnly: false, error: 'vr_source_unreachable' });
  const stop = releaseWhenIdle();
  await vi.advanceTimersByTimeAsync(IDLE_MS);
  dispatchEvent(new Event('online'));
  await vi.advanceTimersByTimeAsync(0);
  expect(bridge.invokeMain.mock.calls.map(([channel]) => channel)).toEqual(['vr-builder:team-source']);
  stop();
});

it('keeps edits that are not saved yet when the connection returns', async () => {
  vi.useFakeTimers();
  const project = { ...createEmptyVrProject('Loft'), personalSource: {} as never };
  bridge.invokeMain.mockResolvedValue({ success: true, project, readOnly: false });
  tourSession.open({ project, readOnly: false });
  const stop = releaseWhenIdle();
  tourSession.edit((tour) => ({ ...tour, title: 'Attic' }));
  // The lease of the tour has expired offline.
  tourSession.store.setState({ source: { readOnly: true, error: 'vr_source_unreachable' } });
  dispatchEvent(new Event('online'));
  await vi.advanceTimersByTimeAsync(0);
  expect(tourSession.store.getState().project?.title).toBe('Attic');
  stop();
});

it('checks the connection as soon as it returns, although the tour can still be edited', async () => {
  vi.useFakeTimers();
  const project = { ...createEmptyVrProject('Loft'), personalSource: {} as never };
  bridge.invokeMain.mockResolvedValue({ success: true, status: { readOnly: false, error: null } });
  tourSession.open({ project, readOnly: false, error: 'vr_source_unreachable' });
  const stop = releaseWhenIdle();
  dispatchEvent(new Event('online'));
  await vi.advanceTimersByTimeAsync(0);
  expect(bridge.invokeMain.mock.calls.map(([, { action }]) => action)).toEqual(['heartbeat', 'flush', 'status']);
  expect(tourSession.store.getState().source.error).toBeNull();
  stop();
});
