/*
 * Tests the submit of videos for a team board against a scripted host that records which payloads
 * were sent and which jobs are watched. Each case starts from the same valid request and changes
 * the server's script or a few fields. The cases cover a new job, a job that the server already
 * has, and refusals. A refusal must leave the list of sent payloads empty.
 */
import { describe, expect, it, vi } from 'vitest';
import { createTestHost, type HostScript, serverFailure, USER } from './testHost.ts';
import { createVideoSubmit } from './videoSubmit.ts';

// The handler warns when it stops before the submit, which several refusals below cause on
// purpose.
vi.spyOn(console, 'warn').mockImplementation(() => {});

/**
 * The capital letters are accepted because the check of the id converts it to lower case first.
 */
const JOB_ID = '3F2504E0-4F89-41D3-9A0C-0305E82C3301';
/**
 * 64 hexadecimal digits, the form of a SHA-256 hash, which team boards require of a frame's id.
 */
const PHOTO = 'a'.repeat(64);
const TEAM = { ownerScope: 'organization', organizationId: 'org', projectId: 'project' } as const;
const BOARD = 'teamboard_1';
const OPTIONS = { prompt: 'push in', duration: '4', resolution: '480p' };
const REQUEST = {
  expectedUserId: USER,
  jobId: JOB_ID,
  boardId: BOARD,
  promptSummary: 'Push in',
  sourceAssetId: PHOTO,
  modelId: 'seedance-2.0-mini',
  options: OPTIONS,
  teamScope: { ...TEAM, boardId: BOARD, accountUserId: USER },
};
/**
 * The request gives neither the aspect ratio nor the sound setting. Both are added when the
 * options are normalized for a team, so sent and recorded options have them.
 */
const RECORDED = { ...OPTIONS, aspect_ratio: 'auto', generate_audio: false };
/**
 * The server's record of the job that REQUEST describes. It has to agree with the request, or the
 * job counts as another one under the same id.
 */
const HELD = {
  success: true,
  type: 'team_video',
  feature: 'video',
  ...TEAM,
  boardId: BOARD,
  jobId: JOB_ID,
  status: 'running',
  sourceAssetId: PHOTO,
  endAssetId: null,
  sourceNodeId: null,
  tempTaskId: null,
  video: {
    modelId: 'seedance-2.0-mini',
    modelLabel: 'Seedance 2.0 Mini',
    resultLabel: 'Seedance 2.0 Mini Video',
    prompt: 'push in',
    promptSummary: 'Push in',
    options: RECORDED,
    directorBoard: { mode: 'start-only', duration: 4, resolution: '480p', aspectRatio: 'auto' },
  },
};

/**
 * The fields of request replace those of REQUEST as a whole: new options are not merged with
 * OPTIONS, and teamScope: undefined takes the scope away.
 */
async function submit(script: HostScript, request: object = {}) {
  const test = createTestHost(script);
  return { ...test, answer: await createVideoSubmit(test.host)({ ...REQUEST, ...request }) };
}

describe('a video of a team board', () => {
  it('is submitted with the options that team boards support', async () => {
    const { sent, watched } = await submit({ submits: [{ ...HELD }] });
    expect(sent).toMatchObject([{ ...TEAM, sourceAssetId: PHOTO, options: RECORDED }]);
    expect(watched).toHaveLength(1);
  });

  it('is watched without a second submit if the server has the same request', async () => {
    const { answer, sent, watched } = await submit({ status: HELD });
    expect(answer).toMatchObject({ success: true, jobId: JOB_ID, status: 'running', recoveredExistingJob: true });
    // No payload is sent, but the job found on the server is watched like a new one.
    expect([sent.length, watched.length]).toEqual([0, 1]);
  });

  // Each row has its name, the host's script, the changed fields and the expected error. The empty
  // endAssetId is refused because only null and undefined mean that there is no end frame.
  it.each<[string, HostScript, object, string]>([
    ['another request under this id', { status: HELD }, { promptSummary: 'Pan' }, 'team_ai_operation_conflict'],
    ['an end frame without a stored picture', {}, { endAssetId: '' }, 'team_video_input_invalid'],
    ['references', {}, { referenceAssetIds: ['d'.repeat(64)] }, 'team_video_input_invalid'],
    ['a job id that is no UUID', {}, { jobId: 'job-1' }, 'team_video_input_invalid'],
    ['sound', {}, { options: { ...OPTIONS, generate_audio: true } }, 'team_video_audio_invalid'],
    ['a personal model', {}, { modelId: 'veo-3.1-lite' }, 'team_video_options_invalid'],
    ['a board without its team', {}, { teamScope: undefined }, 'team_ai_scope_invalid'],
    ['no server', { isConfigured: false }, {}, 'paid_ai_server_required'],
    ['a server that cannot be asked', { status: serverFailure(500, 'down') }, {}, 'down'],
  ])('is refused for %s', async (_name, script, request, error) => {
    const { answer, sent } = await submit(script, request);
    expect(answer).toMatchObject({ success: false, error });
    expect(sent).toEqual([]);
  });
});
