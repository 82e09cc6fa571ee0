/** AI jobs in the whole program: no paid result is lost on its way to a board. */
import { afterAll, expect, it } from 'vitest';
import type { JobMaterializationReceipt } from '../src/shared/ai/jobMaterializationReceipt.ts';
import type { RendererJob } from '../src/shared/channels/job.ts';
import { type Program, signUp, startProgram } from './support/program.ts';

const programs: Program[] = [];
// Kills the programs that are left even if the test fails halfway. The first one is killed in the
// test and again here, so `kill` must accept a program that has already ended.
afterAll(async () => void (await Promise.all(programs.map((program) => program.kill()))));

const jobId = '5f0c1c5e-5d7e-4b52-9a64-0f3a7a3f4b11';

it('recovers an image when the response to its request was lost and the program was killed', async () => {
  const first = await startProgram();
  programs.push(first);
  const { userId: expectedUserId } = await signUp(first, { email: 'mina@example.com', password: 'correct horse 1' });
  await first.invoke('project:create-catalog', { expectedUserId, projectId: 'proj_house', name: 'House' });
  const request = { expectedUserId, jobId, tempTaskId: 'waiting', boardId: 'board_ai', model: 'flux-schnell' };
  // Has to be set before the submit. With `times: 1` only one request is disturbed, so the program
  // can still find out what became of the job, which `recoveredAfterSubmitError` confirms below.
  await first.cloud.fault({ path: '/api/ai/text-to-image/jobs', effect: 'drop-answer', times: 1 });
  const submitted = await first.invoke('text-to-image:submit', { ...request, prompt: 'a red armchair by the window' });
  expect(submitted).toMatchObject({ success: true, jobId, recoveredAfterSubmitError: true });
  await first.kill();

  // Takes over the profile and the cloud of the killed program. With a new profile, nothing stored
  // on the computer before the kill would take part in the recovery.
  const program = await startProgram({ profile: first.profile, cloud: first.cloud });
  programs.push(program);
  const jobs = () => program.invoke('job:list', { expectedUserId });
  // The expected array has one element, so a second job from a repeated submit would fail here
  // too. The poll waits up to four minutes for the result.
  await expect
    .poll(jobs, { timeout: 240_000 })
    .toMatchObject([{ id: jobId, status: 'success', tempTaskId: 'waiting' }]);
  const [job] = (await jobs()) as [RendererJob];
  expect(await program.invoke('asset:load', { assetId: job.assetId })).toMatchObject({ mimeType: 'image/png' });

  // The board does not exist yet, so the program must refuse to confirm the job. The refusal must
  // also leave the job in place, because the same job is confirmed successfully below.
  expect(await confirmResult(program, expectedUserId, job)).toMatchObject({
    reason: 'materialization_main_durable_authority_missing',
  });
  // The id must equal the `nodeId` that `confirmResult` puts into its receipt.
  const node = { id: 'node_1', type: 'mediaNode', position: { x: 0, y: 0 } };
  const data = { isGhost: false, assetId: job.assetId, jobId };
  await program.invoke('board:create', {
    expectedUserId,
    projectId: 'proj_house',
    board: { id: 'board_ai', name: 'Living room', nodes: [{ ...node, data }] },
  });
  expect(await confirmResult(program, expectedUserId, job)).toMatchObject({ success: true });
  // A confirmed job disappears from the list, which is why `job` was read before.
  expect(await jobs()).toEqual([]);
});

/** Confirms the result, as the window does when it has added it to the board. */
async function confirmResult(program: Program, expectedUserId: string, { id, boardId, assetId }: RendererJob) {
  // Goes into the receipt twice, at its top level and in its single reference, so that both name
  // the same node and asset.
  const place = { nodeId: 'node_1', assetId: String(assetId) };
  const materializationReceipt: JobMaterializationReceipt = {
    kind: 'job-materialization-receipt-v1',
    persistenceKind: 'local',
    accountUserId: expectedUserId,
    jobId: id,
    boardId: String(boardId),
    ...place,
    acceptedSequence: null,
    durableSequence: null,
    snapshotStatus: 'local_durable',
    documentId: null,
    connectionId: null,
    connectionGeneration: null,
    documentGeneration: null,
    references: [{ ...place, path: 'data.assetId' }],
  };
  const proof = await program.invoke('job:issue-materialization-proof', {
    expectedUserId,
    jobId: id,
    materializationReceipt,
  });
  // Without a proof there is no token to acknowledge the job with. The refusal is returned as it
  // is, so the test can check its reason.
  if (!proof.success) return proof;
  const { materializationProofToken } = proof;
  return program.invoke('job:update-lifecycle', { expectedUserId, jobId: id, ack: true, materializationProofToken });
}
