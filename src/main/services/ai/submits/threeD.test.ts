/*
 * Runs the 3D submit against a scripted host, and compares the answer with the jobs that were
 * submitted and watched. The tests cover how loose views and options are tidied, how a job is
 * found again after its answer was lost, and which requests are refused before anything is
 * submitted.
 */
import { expect, it, vi } from 'vitest';
import type { ThreeDRequest } from '../../../../shared/channels/ai.ts';
import { createTestHost, type HostScript, serverFailure, USER } from './testHost.ts';
import { createThreeDSubmit } from './threeDSubmit.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

async function submit(script: HostScript, more: Partial<ThreeDRequest> = {}) {
  const test = createTestHost(script);
  const request = { expectedUserId: USER, jobId: 'job-1', boardId: 'board', sourceAssetId: 'photo', ...more };
  return { ...test, answer: await createThreeDSubmit(test.host)(request) };
}

it('sends only valid additional views and options', async () => {
  const viewAssets = { left: { assetId: ' ' }, back: { assetId: 'rear' } };
  // Text is not accepted as a boolean, so `'true'` gives false, while the numeric text `'20000'`
  // becomes a number. The blank model version is dropped, and `autoSize` is true without being
  // asked for.
  const options = { autoScale: true, quadMesh: 'true' as never, faceLimit: '20000', modelVersion: ' ' };
  const { sent } = await submit({}, { viewAssets, options });
  expect(sent).toMatchObject([{ sourceAssetId: 'photo', viewAssetIds: { back: 'rear' } }]);
  expect(sent[0]?.options).toEqual({ quadMesh: false, autoSize: true, autoScale: true, faceLimit: 20_000 });
  // Without additional views the key itself must be missing, not just empty.
  expect((await submit({})).sent[0]).not.toHaveProperty('viewAssetIds');
});

it('watches a model whose answer was lost, and no other', async () => {
  const submits = [serverFailure('timeout', 'late')];
  const status = { success: true, jobId: 'job-1', status: 'running' };
  const found = await submit({ submits, status });
  expect(found.answer).toMatchObject({ success: true, recoveredAfterSubmitError: true });
  expect(found.watched).toHaveLength(1);
  // The same timeout without a known status remains a failure. A lost answer alone doesn't prove
  // that a job exists.
  expect((await submit({ submits })).answer).toMatchObject({ success: false, error: 'late' });
});

// A source id of only spaces counts as missing, and a team board without a team scope is refused.
it.each<[object, HostScript, Partial<ThreeDRequest>]>([
  [{ error: 'paid_ai_server_not_configured' }, { isConfigured: false }, {}],
  [{ error: 'missing_source_asset' }, {}, { sourceAssetId: ' ' }],
  [{ error: 'team_ai_scope_invalid' }, {}, { boardId: 'teamboard_1' }],
])('sends no request: %o', async (refusal, script, more) => {
  const { answer, sent } = await submit(script, more);
  expect(answer).toMatchObject({ success: false, notAccepted: true, ...refusal });
  expect(sent).toEqual([]);
});
