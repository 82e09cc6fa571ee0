import { expect, test } from 'vitest';
import { buildPlacementRecord, buildSentRunRecord, type EditorRun } from './sentRuns.ts';

const run: EditorRun = {
  tool: 'imgEdit',
  sourceId: null,
  width: 40,
  height: 30,
  box: { x: 1, y: 2, width: 40, height: 30 },
};
const jobId = '0f3a2c1e-5b7d-4c2a-9e8f-1a2b3c4d5e6f';
const now = () => new Date('2026-01-02T03:04:05Z');

test('saves what is needed to place the result of a run', () => {
  expect(buildSentRunRecord({ ...run, ownSource: false, whole: false }, jobId, null, now)).toEqual({
    ...run,
    jobId,
    sourceless: false,
    optionLabel: null,
    notOwnSource: true,
    place: {},
    sentAt: '2026-01-02T03:04:05.000Z',
  });
  expect(buildSentRunRecord({ ...run, ownSource: true }, jobId, null, now)).not.toHaveProperty('notOwnSource');
  expect(buildSentRunRecord(run, '../..', null, now)).toBeNull();
});

test('saves only the placement options that were set', () => {
  const change = { name: 'Oak', team: 'x', keepMask: true };
  expect(
    buildPlacementRecord({ at: { x: 3, y: 4, height: 9 }, ownSize: false, mime: 'm'.repeat(100), change }),
  ).toEqual({
    at: { x: 3, y: 4 },
    mime: 'm'.repeat(60),
    change: { name: 'Oak' },
  });
});
