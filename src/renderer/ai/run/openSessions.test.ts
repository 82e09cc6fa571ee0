/*
 * Checks that the end of a job survives a save conflict on a private board. The jobs, the results
 * and the session work together on a simulated row, which gets a newer version from elsewhere just
 * before the job is settled. `openSessions` resolves the conflict by taking that version, which
 * drops the automatic edit, so the edit has to be made again on top of it.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { board, node } from '../../../shared/board/testBoards.ts';
import type { RendererJob } from '../../../shared/channels/job.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { createTestLocalBodies, createTestRow } from '../../project/saving/testRow.ts';
import { type BoardSession, createRowStorage, createWorkSession } from '../../project/session/boardSession.ts';
import { createTestWindow } from '../../project/testWindow.ts';

/**
 * `vi.mock` is hoisted above the imports, so the object that its factory reads has to be hoisted
 * too. The test fills in the session later.
 */
const open = vi.hoisted(() => ({ session: null as BoardSession | null }));
vi.mock('../../project/index.ts', () => ({
  openBoards: { get: () => open.session, opened: createStore(() => 0) },
}));

import { fingerprintOf } from '../../project/saving/bodyFingerprints.ts';
import { createJobs } from './jobs.ts';
import { waitingBoardOf } from './openSessions.ts';
import { createResults } from './results.ts';
import { newWaitingNode } from './waitingNode.ts';

test.each([
  ['success', { id: 'media_job' }],
  ['failed', { data: { failure: 'no credit left' } }],
  ['cancelled', null],
])('saves the end of a %s job on a private board that another computer is editing', async (status, shown) => {
  // Must come before the session is created, so that its timers run on the fake clock that is
  // advanced below.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  const waiting = newWaitingNode({
    jobId: 'job',
    tempTaskId: 'task_1',
    ownerUserId: 'u',
    generation: { tool: 'create', settings: {}, source: null },
    rect: { x: 0, y: 0, width: 360, height: 360 },
  });
  const row = createTestRow(board({ nodes: [waiting] }));
  const { rows } = createTestWindow();
  const place = { userId: 'u', boardId: 'b', canvasId: 'b' };
  const saving = {
    place,
    rows,
    localBodies: createTestLocalBodies(),
    save: row.save,
    read: row.read,
    row: () => ({ name: 'House', projectId: 'p' }),
    isListed: () => true,
    mayWrite: () => true,
    onSharingUnknown() {},
    onMoved() {},
    onSaved() {},
    onConflict: vi.fn(),
  };
  const opened = { ...row.held, ancestors: [fingerprintOf('b', row.held.content)], unsaved: false };
  const session = createWorkSession(saving, createRowStorage({ ...saving, opened }));
  onTestFinished(session.end);
  // Without this, `isSessionOpen` returns false, and `waitUntilSaved` gives up instead of
  // resolving the conflict.
  open.session = session;

  const result = { resultAssetId: 'chair', error: 'no credit left' };
  // The asset and the error are set for all three statuses, so only the status can decide what the
  // board shows.
  const job = { id: 'job', ownerUserId: 'u', status, ...result, meta: {} } as RendererJob;
  const invoke = vi.fn(async (channel: string) => (channel === 'job:list' ? [job] : { success: true }));
  const jobs = createJobs({ invoke: invoke as unknown as InvokeMain, onEvent: () => () => {} });
  const results = createResults({ jobs, measure: async () => null, invoke: invoke as unknown as InvokeMain });
  await jobs.readList();
  // This version still has the placeholder, so the edit can be repeated after the conflict.
  row.writeElsewhere(board({ nodes: [waiting, node('floor')] }));
  results.settle(waitingBoardOf(session));
  await vi.advanceTimersByTimeAsync(60_000);

  expect(row.held.content.nodes.filter(({ id }) => id !== 'floor')).toMatchObject(shown ? [shown] : []);
  expect(row.held.content.nodes.map(({ id }) => id)).toContain('floor');
  expect(session.saving.getState()).toEqual({ status: 'saved' });
  // The conflict must be resolved without asking the user.
  expect(saving.onConflict).not.toHaveBeenCalled();
  expect(jobs.get('job')).toBeNull();
});
