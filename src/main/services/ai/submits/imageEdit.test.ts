/*
 * Runs the render submit with the real image bridge on a test host, whose server answers come from
 * a script. Every call of `render` builds a new host, so uploads, sent payloads and marker actions
 * do not leak between cases. The tests follow one edit from the picture data to the payload, then
 * check what happens to the uploaded images after errors, which requests are refused before
 * sending, and how pictures are resized for GPT. The pictures are real image data, because sizes
 * and aspect ratios are part of what is checked.
 */
import sharp, { type Sharp } from 'sharp';
import { describe, expect, it, vi } from 'vitest';
import type { RenderRequest } from '../../../../shared/channels/ai.ts';
import { noisePicture, plainPicture } from '../../file/assets/images/testPictures.ts';
import { createGeminiImageServerBridge } from './geminiImageServerBridge.ts';
import { createRenderSubmit } from './renderHandler.ts';
import { createTestHost, type HostScript, serverFailure, USER } from './testHost.ts';

// Runs once when the module loads, and keeps the log lines of the expected failures out of the
// test output.
for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});

/**
 * Complete except for the picture, which `render` adds. The policy has to name its feature,
 * because isSupported does not accept "detail-edit" as a mere default.
 */
const REQUEST: RenderRequest = {
  expectedUserId: USER,
  jobId: 'job-1',
  boardId: 'board',
  sourceAssetId: 'photo',
  sourceNodeId: 'node',
  prompt: 'make the sofa green',
  requestPolicy: { feature: 'detail-edit', domain: 'interior', requestedSize: '2K', requestedTier: 'balanced' },
};

const base64Of = async (picture: Sharp) => (await picture.png().toBuffer()).toString('base64');

async function render(script: HostScript = {}, request: Partial<RenderRequest> = {}) {
  const test = createTestHost(script);
  const sourceBase64 = await base64Of(plainPicture());
  const submit = createRenderSubmit(test.host, createGeminiImageServerBridge(test.host));
  // The fields of the case come last and replace whole values. A case with its own `requestPolicy`
  // therefore loses the size and tier of REQUEST, and one with `sourceBase64` replaces the plain
  // picture.
  return { ...test, answer: await submit({ ...REQUEST, sourceBase64, ...request }) };
}

async function mask() {
  return { role: 'manual-edit-mask', data: await base64Of(plainPicture()), label: 'Area 1' };
}

it('uploads the image and its guides, and requests the edit with both', async () => {
  // The second reference has a role but no data. It must disappear from the payload, and the
  // policy must report no analysis mask.
  const { answer, sent, watched, markers } = await render(
    {},
    { refImages: [await mask(), { role: 'analysis-edit-mask' }] },
  );
  // The ids count the uploads in order. The source is saved first as "saved-1", so the mask
  // becomes "saved-2".
  const guide = { preparedReferenceAssetId: 'saved-2', role: 'manual-edit-mask', canonicalReferenceAssetId: null };
  expect(answer).toMatchObject({ success: true, preparedSourceAssetId: 'saved-1', preparedReferenceImages: [guide] });
  expect(sent).toMatchObject([
    {
      feature: 'detail-edit',
      engineName: 'Interior Edit',
      sourceAssetId: 'photo',
      preparedSourceAssetId: 'saved-1',
      preparedReferenceImages: [guide],
      requestedSize: '2K',
      requestedTier: 'balanced',
      dimensions: { width: 40, height: 20 },
      requestPolicy: { attachedManualRegionMask: true, attachedAnalysisRegionMask: false },
    },
  ]);
  expect(watched).toHaveLength(1);
  // Only the mask is a candidate. On a personal board the prepared source is not among the
  // references to release.
  const candidates = [{ assetId: 'saved-2', assetObjectId: 'object-saved-2' }];
  expect(markers).toEqual(
    ['mark', 'release'].map((action) => ({ action, marker: 'job-1', feature: 'detail-edit', candidates })),
  );
});

it('accepts references in the older form', async () => {
  const reference = await base64Of(plainPicture());
  // An empty `refImages` must not hide the older array. The two references are the same picture,
  // and both must arrive.
  const { sent } = await render({}, { refBase64Array: [reference, reference], refImages: [] });
  expect(sent).toMatchObject([{ preparedReferenceImages: [{ role: 'reference' }, { role: 'reference' }] }]);
});

describe('after a failed submit the server', () => {
  // Status 422 counts as a refusal, but `notAccepted` also needs the status check to find no such
  // job. This case scripts no status, so it relies on the host's default answer.
  const refused = serverFailure(422, 'refused');
  // A timeout leaves open whether the server has the job, so the status check decides. If it fails
  // with 500, the images stay marked; if it finds "job-1", the submit counts as successful and
  // they are released.
  const timedOut = serverFailure('timeout', 'paid_ai_server_timeout');
  const failing = serverFailure(500, 'internal');
  it.each<[string, HostScript, object, string[]]>([
    ['has no such job: the images are released', { submits: [refused] }, { notAccepted: true }, ['mark', 'release']],
    [
      'may have the job: the images are kept',
      { submits: [timedOut], status: failing },
      { acceptanceUnknown: true },
      ['mark'],
    ],
    ['has it', { submits: [timedOut], status: { jobId: 'job-1' } }, { success: true }, ['mark', 'release']],
  ])('%s', async (_name, script, expected, actions) => {
    const { answer, markers } = await render(script, { refImages: [await mask()] });
    expect(answer).toMatchObject(expected);
    expect(markers.map(({ action }) => action)).toEqual(actions);
  });
});

// Each row spoils one thing in a request that would otherwise be accepted. Without a configured
// server the two models end differently: the bridge refuses Gemini itself, but has no refusal of
// its own for GPT.
it.each<[Partial<RenderRequest>, HostScript, string]>([
  [{ expectedUserId: 'user-2' }, {}, 'paid_ai_account_changed'],
  [{ sourceNodeId: '' }, {}, 'img2img_source_required'],
  [{ boardId: 'teamboard_1' }, {}, 'team_ai_scope_invalid'],
  [{ provider: 'OpenAI/gpt-image-2.5' }, {}, 'gpt_image_25_edit_not_enabled'],
  [{ sourceBase64: 'AAAA' }, {}, 'prepared_source_image_invalid'],
  [{}, { isConfigured: false }, 'vertex_ai_requires_server_backed_gemini_image'],
  [{ model: 'gpt-image-2.5-flare' }, { isConfigured: false }, 'paid_ai_server_required'],
  [{ requestPolicy: { feature: 'imgEdit' }, img2imgEdit: { editRequests: [1, 2, 3] } }, {}, 'too_many_edit_requests'],
])('refuses %o', async (request, script, error) => {
  const { answer, sent } = await render(script, request);
  expect(answer).toMatchObject({ success: false, error, notAccepted: true });
  // An empty list proves that the refusal came before the submit, as `notAccepted` claims.
  expect(sent).toEqual([]);
});

describe('for GPT image 2.5', () => {
  const request = {
    model: 'gpt-image-2.5-flare',
    requestPolicy: { feature: 'imgEdit', gptImage25: { imageSize: { width: 150, height: 100 } } },
  };

  it('resizes the source to the size of the request, and the guides to the size of the source', async () => {
    const sourceBase64 = await base64Of(noisePicture(300, 200));
    // 300 by 200, 303 by 202 and the requested 150 by 100 all have the ratio 1.5, so both pictures
    // can reach 150 by 100 without distortion.
    const refImages = [{ role: 'manual-edit-mask', data: await base64Of(plainPicture({ width: 303, height: 202 })) }];
    const { answer, saved } = await render({}, { ...request, sourceBase64, refImages });
    expect(answer).toMatchObject({ success: true });
    // `saved` also holds the bytes of each upload. Null is turned into undefined, because sharp
    // does not take null as input.
    const sizes = await Promise.all(saved.map(({ sourceBytes }) => sharp(sourceBytes ?? undefined).metadata()));
    expect(sizes.map(({ width, height }) => [width, height])).toEqual([
      [150, 100],
      [150, 100],
    ]);
  });

  it('refuses a source with another aspect ratio', async () => {
    // The plain picture is 40 by 20, a ratio of 2, while the request asks for 1.5.
    const { answer } = await render({}, request);
    expect(answer).toMatchObject({ error: 'gpt_image_25_source_aspect_mismatch', notAccepted: true });
  });
});
