/*
 * Runs the text-to-image submit, together with the real image-edit bridge, against a scripted
 * host. The tests follow a request through validation, the submit, the status check after a
 * failure and the start of the watcher. Much of this concerns one distinction: whether a failed
 * submit has certainly created no job or may have created one. For teams, the tests also follow
 * the local row that is written before the submit and closed after certain failures.
 */
import { describe, expect, it, vi } from 'vitest';
import type { TextToImageRequest } from '../../../../shared/channels/ai.ts';
import { createGeminiImageServerBridge } from './geminiImageServerBridge.ts';
import { createTestHost, type HostScript, serverFailure, USER } from './testHost.ts';
import { createTextToImageSubmit } from './textToImageHandler.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

/**
 * Differs from 'job-1', the id in the host's default answer, so a test can tell whether an id came
 * from the request or from the server.
 */
const JOB_ID = 'b7a1c6de-0f4b-4c1d-9a3e-5d2f8e7c6b5a';
const REQUEST: TextToImageRequest = {
  expectedUserId: USER,
  jobId: JOB_ID,
  prompt: 'a bright kitchen',
  model: 'flux-schnell',
};
const PNG = 'data:image/png;base64,iVBORw0KGgo=';
/**
 * The team fields are at the top level of the request here. There is no operationId, and the
 * request is still accepted; a different one is refused below.
 */
const TEAM = {
  ownerScope: 'organization',
  organizationId: 'org',
  projectId: 'project',
  boardId: 'teamboard_1',
} as const;

/**
 * The submit and the bridge share one host, so requests of both routes end up in the same records.
 */
async function run(script: HostScript = {}, request: object = {}) {
  const test = createTestHost(script);
  const answer = await createTextToImageSubmit(
    test.host,
    createGeminiImageServerBridge(test.host),
  )({ ...REQUEST, ...request });
  return { ...test, answer };
}

/**
 * Creates a new list and error for each test. Status 422 stands for a definite refusal, in
 * contrast to 409 and 500 below.
 */
const refused = (code = 'refused') => [serverFailure(422, code)];
const notFound = serverFailure(404, 'job_not_found');

describe('a submit that fails', () => {
  const held = { success: true, jobId: JOB_ID, recoveredAfterSubmitError: true };
  // The columns are the test's name, the host's script, the expected fields of the answer and the
  // number of watchers. Only the row in which the server has the job expects a watcher.
  it.each<[string, HostScript, object, number]>([
    [
      'counts as successful if the server has the job',
      { submits: [serverFailure(500, 'x')], status: { jobId: JOB_ID } },
      held,
      1,
    ],
    [
      'has certainly created no job after a refusal',
      { submits: refused(), status: notFound },
      { error: 'refused', notAccepted: true },
      0,
    ],
    [
      'may have created a job after a conflict',
      { submits: [serverFailure(409, 'x')], status: notFound },
      { notAccepted: undefined },
      0,
    ],
    [
      "may have created a job if the server can't be asked",
      { submits: refused(), status: serverFailure(500, 'x') },
      { notAccepted: undefined },
      0,
    ],
    ['may have created a job if the answer was empty', { submits: [null] }, { error: 'invalid_server_response' }, 0],
    ['is not reported to the next account', { switchAccountDuring: 'submit' }, { error: 'paid_ai_account_changed' }, 0],
    [
      'is not checked for the next account',
      { submits: refused(), switchAccountDuring: 'status' },
      { error: 'paid_ai_account_changed' },
      0,
    ],
  ])('%s', async (_name, script, expected, watches) => {
    const { answer, watched } = await run(script);
    // The default lets a row demand that notAccepted is missing: an absent field becomes undefined
    // and matches, while a real value replaces the default and fails the row.
    expect({ notAccepted: undefined, ...answer }).toMatchObject(expected);
    expect(watched).toHaveLength(watches);
  });
});

it('sends a request for the account, and watches the job', async () => {
  const { answer, sent, watched, rows } = await run();
  // The answer has the server's id 'job-1', while the request and the row below use the id that
  // the caller chose.
  expect(answer).toMatchObject({ success: true, jobId: 'job-1', status: 'queued', serverBacked: true });
  expect(sent).toMatchObject([{ jobId: JOB_ID, prompt: 'a bright kitchen', model: 'flux-schnell', ownerUserId: USER }]);
  expect(watched).toHaveLength(1);
  expect(rows).toMatchObject([{ id: JOB_ID, type: 'text_to_image', status: 'pending', userId: USER }]);
});

// The team rows change one field of a team request that is otherwise accepted, so that field
// causes the refusal. An operationId on a personal request is refused even if it is empty.
it.each<[object, string]>([
  [{ prompt: '  ' }, 'missing_prompt'],
  [{ model: 'other' }, 'unsupported_text_to_image_model'],
  [{ model: 'gpt-image-2.5-flare', refImages: [{}] }, 'gpt_image_25_references_not_enabled'],
  [{ model: 'nano-banana-2', aspectRatio: '16:10' }, 'invalid_text_to_image_aspect_ratio'],
  [{ operationId: '' }, 'team_ai_scope_invalid'],
  [{ boardId: 'teamboard_1' }, 'team_ai_scope_invalid'],
  [{ ...TEAM, operationId: 'other' }, 'team_ai_request_invalid'],
  [{ ...TEAM, refImages: [{}] }, 'team_ai_request_invalid'],
])('refuses %o before anything is sent', async (request, error) => {
  const { answer, sent } = await run({}, request);
  expect(answer).toMatchObject({ success: false, error, notAccepted: true });
  expect(sent).toEqual([]);
});

it('writes the row of a job before the submit, and closes it after a refusal', async () => {
  // Closing the row takes both the refusal and the status check that finds no job.
  const { rows } = await run({ submits: refused('no_credit'), status: notFound }, TEAM);
  // The list must match in length, so there are exactly two writes for this job. The second one
  // changes ack from false to true.
  expect(rows).toMatchObject([
    { id: JOB_ID, type: 'team_text_to_image', status: 'pending', ack: false },
    { id: JOB_ID, status: 'failed', error: 'no_credit', ack: true },
  ]);
});

it('closes the row of a team whose AI is switched off', async () => {
  const disabled = serverFailure(503, 'team_ai_runtime_disabled');
  // The status check fails with the code 'not_found' here, not 'job_not_found' as in the test
  // above.
  const { rows, answer } = await run({ submits: [disabled], status: serverFailure(404, 'not_found') }, TEAM);
  expect(rows.at(-1)).toMatchObject({ status: 'failed', error: 'team_ai_runtime_disabled', ack: true });
  expect(answer).toMatchObject({ success: false, error: 'team_ai_runtime_disabled' });
  // The row is closed although the answer doesn't claim that the job was certainly not accepted.
  expect(answer).not.toHaveProperty('notAccepted');
});

it('sends a request with references through the image-edit route', async () => {
  const model = 'nano-banana-2';
  // The first reference has a data URL in place of an asset id, the second names a real asset.
  const refImages = [
    { assetId: 'data:image/png;base64,AAAA', data: PNG },
    { assetId: 'chair', data: PNG, label: 'Chair' },
  ];
  const { answer, sent, markers } = await run({}, { model, refImages, aspectRatio: ' 16:9 ' });
  expect(answer).toMatchObject({ success: true, preparedSourceAssetId: null });
  // Both references are sent as prepared images, but the policy lists only 'chair', which has an
  // asset id. Its order remains 1, its position among all references, and doesn't become 0 after
  // the other one is left out.
  expect(sent).toMatchObject([
    {
      feature: 'textToImage',
      providerVariant: 'vertex-ai',
      requestedAspectRatio: '16:9',
      preparedReferenceImages: [{ preparedReferenceAssetId: 'saved-1' }, { label: 'Chair' }],
      requestPolicy: { referenceImages: [{ assetId: 'chair', order: 1 }] },
    },
  ]);
  expect(markers).toEqual([]);
  // Doubling the list gives four references where two are allowed. The limit is checked before the
  // submit, so nothing is sent.
  expect(await run({}, { model, refImages: [...refImages, ...refImages] })).toMatchObject({
    answer: { error: 'too_many_reference_images', notAccepted: true, details: { max: 2, count: 4 } },
    sent: [],
  });
});
