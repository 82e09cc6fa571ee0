/*
 * Runs the submits for background removal, upscaling and magic erase against a scripted host and
 * compares what they send, save and answer. Each test gives the host a list of server answers,
 * which the submits use up in order, and a request that overrides fields of the shared one. The
 * host records submitted requests and saved images, so a test can tell a repeated upload from a
 * first one. Refusals are checked twice: by the answer's error and by an empty record of sent
 * requests.
 */
import { describe, expect, it, vi } from 'vitest';
import type { MagicEraseRequest } from '../../../../shared/channels/ai.ts';
import { createMagicEraseSubmit } from './magicEraseHandler.ts';
import { createBgRemoveSubmit, createUpscaleSubmit } from './singleImageSubmit.ts';
import { createTestHost, type HostScript, serverFailure, USER } from './testHost.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

/**
 * A data URL, whereas the saved image is expected to hold just the part after the comma.
 */
const PIXELS = 'data:image/png;base64,iVBORw0KGgo=';
/**
 * A personal request without a team scope, whose expected user is the one signed in on the test
 * host. It already names an asset, so nothing has to be saved before the first submit.
 */
const REQUEST = {
  expectedUserId: USER,
  jobId: 'job-1',
  boardId: 'board',
  sourceAssetId: 'photo',
  sourceNodeId: 'node',
};
/**
 * Has no board, so a test must add one. The account is the signed-in user, which leaves the board
 * as the reason for the refusal below.
 */
const TEAM = { ownerScope: 'organization', organizationId: 'org', projectId: 'p', accountUserId: USER } as const;
const ACCEPTED = { success: true, jobId: 'job-1', status: 'queued' };
/**
 * Status and code both matter: a read failure is recognized by status 400 together with a listed
 * code.
 */
const unreadable = serverFailure(400, 'source_asset_not_found');

async function removeBackground(script: HostScript, request: object = {}) {
  const test = createTestHost(script);
  return { ...test, answer: await createBgRemoveSubmit(test.host)({ ...REQUEST, ...request }) };
}

describe('an image that the server must read', () => {
  it('is uploaded again for the same job when the server could not read it', async () => {
    const { answer, sent, saved } = await removeBackground(
      { submits: [unreadable, ACCEPTED] },
      { sourceBase64: PIXELS },
    );
    expect(answer).toMatchObject({ success: true });
    // The first submit refers to the asset on the board, the second to the newly saved copy. The
    // job id must stay the same, otherwise the repeated submit could create a second job.
    expect(sent).toMatchObject([{ sourceAssetId: 'photo' }, { sourceAssetId: 'saved-1', jobId: 'job-1' }]);
    expect(saved).toMatchObject([{ base64Data: 'iVBORw0KGgo=', skipSingleFileLimit: true, expectedUserId: USER }]);
  });

  it('is saved with the type that its bytes show', async () => {
    // Without an asset id, the image has to be saved before the first submit, so a single accepted
    // answer is enough. Both the data URL and sourceMime say PNG, but the expected type is JPEG.
    const jpeg = { sourceAssetId: null, sourceBase64: 'data:image/png;base64,/9j/4AAQ', sourceMime: 'image/png' };
    const { saved } = await removeBackground({ submits: [ACCEPTED] }, jpeg);
    expect(saved).toMatchObject([{ base64Data: '/9j/4AAQ', mimeType: 'image/jpeg' }]);
  });

  it('leaves open whether there is a job when the second submit fails too', async () => {
    const { answer, sent } = await removeBackground({ submits: [unreadable, unreadable] }, { sourceBase64: PIXELS });
    expect(sent).toHaveLength(2);
    expect(answer).toMatchObject({ success: false, error: 'source_asset_not_found' });
    // Checks that the field is absent, because its presence would tell the caller that there is
    // certainly no job.
    expect(answer).not.toHaveProperty('notAccepted');
  });

  // Each row holds the end of the test's name, the host's script, the overridden request fields
  // and the fields expected in the refusal.
  it.each<[string, HostScript, object, object]>([
    ['there is none', {}, { sourceAssetId: null }, { error: 'missing_source_asset' }],
    [
      'it can’t be sent',
      { mirrorFailure: new Error('offline') },
      {},
      { error: 'source_asset_not_server_readable', message: 'offline' },
    ],
    [
      'there is no server',
      { isConfigured: false },
      {},
      { error: 'paid_ai_server_not_configured', serverBacked: false },
    ],
    [
      'the team board is another one',
      {},
      { teamScope: { ...TEAM, boardId: 'teamboard_2' } },
      { error: 'team_ai_scope_invalid' },
    ],
    ['a team board comes without its team', {}, { boardId: 'teamboard_1' }, { error: 'team_ai_scope_invalid' }],
  ])('is not submitted when %s', async (_name, script, request, refusal) => {
    const { answer, sent } = await removeBackground(script, request);
    expect(answer).toMatchObject({ success: false, notAccepted: true, ...refusal });
    // An empty record is what justifies notAccepted: no submit reached the server.
    expect(sent).toEqual([]);
  });
});

it('passes on an upscale option, normalized if it is known', async () => {
  const { host, sent } = createTestHost({ submits: [ACCEPTED, ACCEPTED] });
  const upscale = createUpscaleSubmit(host);
  // Spaces and case are normalized, so ' 4K ' is sent as '4k'. The second call shows that '8k' is
  // passed on instead of being refused here.
  await upscale({ ...REQUEST, modelId: ' seedvr ', optionId: ' 4K ' });
  await upscale({ ...REQUEST, modelId: 'seedvr', optionId: '8k' });
  expect(sent).toMatchObject([{ modelId: 'seedvr', optionId: '4k' }, { optionId: '8k' }]);
});

describe('magic erase', () => {
  async function erase(script: HostScript, request: Partial<MagicEraseRequest> = {}) {
    const test = createTestHost(script);
    const answer = await createMagicEraseSubmit(test.host)({ ...REQUEST, maskBase64: PIXELS, ...request });
    return { ...test, answer };
  }

  it('uploads the mask, and uploads it again when the server could not read it', async () => {
    // The first submit fails because of the mask alone, so only the mask is saved again: its id
    // goes from saved-1 to saved-2 while the source stays 'photo'.
    const submits = [serverFailure(400, 'mask_asset_not_readable'), ACCEPTED];
    // A fraction is rounded to whole pixels: 7.6 is sent as 8.
    const { answer, sent } = await erase({ submits }, { dilatePixels: 7.6 });
    expect(answer).toMatchObject({ success: true });
    const source = { sourceAssetId: 'photo', preparedSourceAssetId: 'photo', originalSourceAssetId: undefined };
    expect(sent).toMatchObject([
      { ...source, maskAssetId: 'saved-1', dilatePixels: 8, modelId: 'flux-pro-v1-erase' },
      { ...source, maskAssetId: 'saved-2' },
    ]);
  });

  it('sends the image that was prepared for the provider in addition to the one on the board', async () => {
    const { sent } = await erase({}, { preparedSourceAssetId: 'smaller', outputWasDownscaled: true });
    // The original is named separately only if the prepared image is another one. In the test
    // above both are 'photo', and the original is undefined.
    const expected = { sourceAssetId: 'photo', preparedSourceAssetId: 'smaller', originalSourceAssetId: 'photo' };
    // The request has no dilatePixels, so 10 is the default.
    expect(sent).toMatchObject([{ ...expected, dilatePixels: 10, outputWasDownscaled: true }]);
  });

  it('requires a mask', async () => {
    // The explicit undefined replaces the default mask, because the overrides are spread last.
    const { answer, sent } = await erase({}, { maskBase64: undefined });
    expect(answer).toMatchObject({ success: false, error: 'missing_mask_asset', notAccepted: true });
    expect(sent).toEqual([]);
  });
});
