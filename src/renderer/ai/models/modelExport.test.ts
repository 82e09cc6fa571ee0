/*
 * Checks how a team conversion is followed to its end and which formats are offered. The
 * conversion test passes in its own `invoke` and runs on fake timers, so the waiting takes no real
 * time.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { convertModel, exportFormats, formatOfFile } from './modelExport.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it('names a converted model of a team after the file that was created', async () => {
  const scope = { success: true, serverBacked: true, jobId: 'job' };
  const pending = { conversionId: 'c', format: 'obj', status: 'running', assetId: null, fileExt: null };
  // Has the same format as the wanted conversion and comes first in the list, so the code has to
  // skip it because of its failure code.
  const failed = { ...pending, conversionId: 'earlier', status: 'failed', failureCode: 'provider_failed' };
  const made = { ...pending, status: 'succeeded', assetId: 'archive', fileExt: 'zip' };
  let questions = 0;
  const invoke = async (_channel: string, { statusOnly }: { statusOnly?: boolean }) => {
    // The first answer has no asset yet, so `convertModel` goes on to ask for the status.
    if (!statusOnly) return { ...scope, ...pending, ext: '.obj' };
    // The pauses of 1, 2, 4, 8, 15, 30 and 60 seconds lead to seven questions. The result arrives
    // with the last of them.
    questions += 1;
    // The conversion takes almost two minutes.
    return { ...scope, convertedFormats: [failed, questions < 7 ? pending : made] };
  };
  const model = { assetId: 'chair', boardId: 'teamboard_a', name: 'Chair', jobId: 'job' };
  const converted = convertModel(model, 'obj', invoke as never);
  await vi.runAllTimersAsync();
  // The extension comes from `fileExt`, although the first answer said `.obj`.
  expect(await converted).toEqual({ source: { assetId: 'archive', sharedBoardId: 'teamboard_a' }, ext: '.zip' });
});

it.each([
  ['/models/chair.GLB', 'job', ['glb', 'fbx', 'obj']],
  // The server can't convert an FBX model of an account to GLB.
  ['/models/chair.fbx', 'job', ['fbx', 'obj']],
  ['/models/chair.fbx', null, ['fbx']],
])('offers formats for %s of the job %s', (path, jobId, formats) => {
  expect(exportFormats(formatOfFile(path), { jobId, boardId: null })).toEqual(formats);
});
