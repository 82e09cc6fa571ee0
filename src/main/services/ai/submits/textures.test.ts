/*
 * Runs both texture handlers against a scripted host and checks their answers together with what
 * the host recorded. Those records are the helper calls for region and analysis, the saved assets,
 * the submitted jobs and the watched jobs. The images are real JPEG data made with sharp, so
 * decoding and size checks run for real. Tests change the shared request through overrides and
 * steer the server through a `HostScript`. The groups cover the crop texture, the seamless texture
 * and repeated or refused team jobs.
 */
import sharp from 'sharp';
import { beforeAll, describe, expect, it, vi } from 'vitest';
import type { TextureRequest } from '../../../../shared/channels/ai.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createTestHost, type HostScript, serverFailure, USER } from './testHost.ts';
import { createSeamlessTextureSubmit, createTextureSubmit } from './textureSubmit.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

/**
 * Filled in `beforeAll`, so it is still undefined while the test cases are being collected. Tables
 * and helpers below may read it only inside functions.
 */
let request: TextureRequest;
beforeAll(async () => {
  const create = { width: 640, height: 480, channels: 3 as const, background: '#886644' };
  const base64 = (await sharp({ create }).jpeg().toBuffer()).toString('base64');
  const outputSize = { width: 640, height: 480 };
  // The selected crop is plain base64 and the analysis crop has a data URL prefix, so both
  // accepted forms are used by each test that doesn't replace them.
  request = {
    expectedUserId: USER,
    jobId: 'job-1',
    boardId: 'board',
    sourceAssetId: 'photo',
    sourceNodeId: 'node',
    selectedCropBase64: base64,
    selectedCropMetadata: { outputSize, region: 'middle' },
    analysisCropBase64: `data:image/jpeg;base64,${base64}`,
    analysisCropMetadata: { outputSize },
  };
});
/**
 * A function, because `request` has no value yet when this line runs. The crop texture needs these
 * fields, and the seamless one refuses them.
 */
const context = () => ({
  analysisContextBase64: request.selectedCropBase64,
  analysisContextMetadata: request.selectedCropMetadata,
});

/**
 * Sends the shared request with `more` laid over it, and returns the host's records next to the
 * answer. A new host is made for each call, so records don't mix.
 */
async function submit(kind: 'texture' | 'seamless', script: HostScript = {}, more: object = {}) {
  const test = createTestHost(script);
  const handle = kind === 'texture' ? createTextureSubmit(test.host) : createSeamlessTextureSubmit(test.host);
  return { ...test, answer: await handle({ ...request, ...more }) };
}

describe('a texture', () => {
  it('is made from the crop, after the material was recognized', async () => {
    const { answer, sent, helped, watched } = await submit('texture', {}, context());
    expect(answer).toMatchObject({
      success: true,
      materialAnalysis: { material: 'oak' },
      selectedCropAssetId: 'saved-1',
    });
    // The context is sent under the id of the source asset, hence `photo`.
    expect(helped).toMatchObject([{ step: 'analysis', sourceRole: 'analysis_crop', contextAssetId: 'photo' }]);
    const variant = { featureVariant: 'get_texture', historyType: 'TEXTURE_EXTRACTION' };
    expect(sent).toMatchObject([{ jobId: 'job-1', selectedCropAssetId: 'saved-1', ...variant }]);
    expect(watched).toHaveLength(1);
  });

  // Each row holds a name, the host's script, changes to the request and the expected refusal. The
  // context is added to all rows, so that none fails merely for lack of it.
  it.each<[string, HostScript, object, object]>([
    [
      'the variant is another channel’s',
      {},
      { historyType: 'SEAMLESS_TEXTURE' },
      { error: 'unsupported_texture_feature_variant' },
    ],
    ['there is no server', { isConfigured: false }, {}, { error: 'paid_ai_server_not_configured' }],
    ['a team board comes without its team', {}, { boardId: 'teamboard_1' }, { error: 'team_ai_scope_invalid' }],
    ['the material cannot be recognised', { analysis: serverFailure(503, 'busy') }, {}, { error: 'busy' }],
  ])('costs nothing when %s', async (_name, script, more, refusal) => {
    const { answer, sent, saved } = await submit('texture', script, { ...context(), ...more });
    expect(answer).toMatchObject({ success: false, notAccepted: true, ...refusal });
    // Joining both lists checks at once that no job was submitted and no crop was saved. The
    // failed analysis is the row that guards their order.
    expect([...sent, ...saved]).toEqual([]);
  });

  // The analysis itself succeeds here. Only the account check after it keeps the job from being
  // submitted.
  it('is not requested when the account changes meanwhile', async () => {
    const { answer, sent } = await submit('texture', { switchAccountDuring: 'analysis' }, context());
    expect(answer).toMatchObject({ success: false, error: 'paid_ai_account_changed' });
    expect(sent).toEqual([]);
  });

  // The first column is a part of the error message. Most codes serve as their own message, but a
  // wrong size names both sizes: the stated width of 511.6 is rounded to 512 and compared with the
  // real 640. The changes are functions because some of them read `request`.
  it.each<[string, 'texture' | 'seamless', () => object]>([
    ['texture_analysis_context_required', 'texture', () => ({})],
    ['Seamless Texture uses full-image analysis', 'seamless', context],
    [
      'expected 512x480, got 640x480',
      'seamless',
      () => ({ selectedCropMetadata: { outputSize: { width: '511.6', height: 480 } } }),
    ],
    ['texture_analysis_crop_metadata_required', 'seamless', () => ({ analysisCropMetadata: {} })],
    ['texture_selected_crop', 'seamless', () => ({ selectedCropBase64: 'bm8gcGljdHVyZQ==' })],
  ])('refuses images with the wrong size: %s', async (message, kind, more) => {
    // Wrong images reject the promise, unlike the refusals above, which are normal answers.
    await expect(submit(kind, {}, more())).rejects.toThrow(message);
  });

  // The submit times out, but the status then shows the job as running. It has to count as a
  // success and be watched, or a running job would be lost to the user.
  it('is watched when the answer to its submit was lost', async () => {
    const status = { success: true, jobId: 'job-1', status: 'running' };
    const { answer, watched } = await submit(
      'texture',
      { submits: [serverFailure('timeout', 'late')], status },
      context(),
    );
    expect(answer).toMatchObject({ success: true, recoveredAfterSubmitError: true });
    expect(watched).toHaveLength(1);
  });
});

describe('a seamless texture', () => {
  const cropOf = (sent: readonly LooseRecord[]) => sent[0]?.selectedCropMetadata;

  it('is made from the surface that the server finds in the image', async () => {
    // The box covers the full width and the upper half of the 640x480 image. The result fits edges
    // in thousandths with the vertical one first: 480 * 500 / 1000 = 240 high and 640 * 1000 /
    // 1000 = 640 wide.
    const region = { success: true, detected: true, region: { box: [0, 0, 500, 1000], confidence: 0.8 } };
    const { sent, saved, helped } = await submit('seamless', { region });
    const regionPrep = { applied: true, reason: null, warped: false, outputWidth: 640, outputHeight: 240 };
    expect(cropOf(sent)).toMatchObject({ region: 'middle', regionPrep });
    const [prepared] = saved;
    // Reads the saved bytes themselves, as the sizes in `regionPrep` alone wouldn't prove that the
    // reduced image was stored.
    expect(await sharp(prepared?.sourceBytes ?? undefined).metadata()).toMatchObject({ width: 640, height: 240 });
    // The region request comes first in `helped`, so the analysis is at index 1.
    expect(helped[1]).toMatchObject({ step: 'analysis', sourceRole: 'full_image' });
    // The analysis must see the reduced image too, not the one from the request.
    expect(helped[1]?.imageBase64).not.toBe(request.selectedCropBase64);
  });

  it('is made from the whole image when finding the surface takes too long', async () => {
    const { answer, sent } = await submit('seamless', { region: serverFailure('timeout', 'paid_ai_server_timeout') });
    expect(answer).toMatchObject({ success: true });
    expect(cropOf(sent)).toMatchObject({ regionPrep: { applied: false, reason: 'paid_ai_server_timeout' } });
  });
});

describe('a texture on a team board', () => {
  const boardId = 'teamboard_1';
  const team = { ownerScope: 'organization', organizationId: 'org_1', projectId: 'teamproj_1' };
  // The board id is the same in the request, the scope and the marker, and the draft has the id of
  // the job. The tests below break one of these parts at a time.
  const ofTeam = () => ({
    ...context(),
    boardId,
    teamScope: { ...team, boardId, accountUserId: USER },
    draftReferenceMarker: { draftId: 'job-1', boardId, feature: 'texture_extract' },
  });
  // The server's status of a job that already runs. By default its source, node and metadata equal
  // those of the request, so it can be adopted; `more` makes it differ.
  const held = (more: object = {}) => ({
    ...team,
    success: true,
    jobId: 'job-1',
    boardId,
    status: 'running',
    feature: 'texture_extract',
    sourceAssetId: 'photo',
    sourceNodeId: 'node',
    texture: {
      source: null,
      selectedCropMetadata: request.selectedCropMetadata,
      analysisCropMetadata: request.analysisCropMetadata,
      analysisContextMetadata: request.selectedCropMetadata,
      materialAnalysis: { material: 'oak' },
    },
    ...more,
  });

  it("saves the crop in the team's storage", async () => {
    const { answer, saved, sent } = await submit('texture', {}, ofTeam());
    expect(answer).toMatchObject({ success: true });
    expect(saved).toMatchObject([{ draftReferenceMarker: { ownerScope: 'organization', boardId, draftId: 'job-1' } }]);
    expect(sent).toMatchObject([{ ...team, operationId: 'job-1' }]);
  });

  it('is made once, however often it is requested', async () => {
    const { answer, saved, sent, watched } = await submit('texture', { status: held() }, ofTeam());
    expect(answer).toMatchObject({ success: true, recoveredExistingJob: true, materialAnalysis: { material: 'oak' } });
    // Nothing is saved or submitted again, but the job found is watched.
    expect([saved, sent, watched.length]).toEqual([[], [], 1]);
    // The same job id with another source is a different job. It must be refused as a conflict,
    // and not answered with the result of the other image.
    const other = await submit('texture', { status: held({ sourceAssetId: 'another' }) }, ofTeam());
    expect(other.answer).toMatchObject({ success: false, error: 'team_ai_operation_conflict' });
  });

  it('is requested if the server knows no such job', async () => {
    // Here the status lookup fails with an error. This code means that there is nothing to adopt,
    // so the normal submit follows.
    const status = codedError('team_ai_job_not_found');
    const { answer, sent } = await submit('texture', { status }, ofTeam());
    expect([answer, sent]).toMatchObject([{ success: true }, [{ operationId: 'job-1' }]]);
  });

  it('is refused without a draft for the crop', async () => {
    // The scope is still valid, but a missing draft is answered with the same code as a wrong
    // scope.
    const { answer } = await submit('texture', {}, { ...ofTeam(), draftReferenceMarker: null });
    expect(answer).toMatchObject({ success: false, error: 'team_ai_scope_invalid', notAccepted: true });
  });
});
