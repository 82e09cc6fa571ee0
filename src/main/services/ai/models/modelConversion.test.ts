/*
 * Runs one conversion handler against a mock that stands in for both server routes, a fetch that
 * answers with four ZIP bytes, and an account guard that compares user ids. The stubs read `user`,
 * `answer` and `isConfigured` at call time, so a test steers the same handler by assigning these
 * variables, even while a request is running. `beforeEach` restores them and forgets recorded
 * calls, which keeps the cases independent of each other.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { ModelConversionRequest } from '../../../../shared/channels/threed.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createModelConversion } from './modelConversion.ts';

let user = 'u';
let answer: () => LooseRecord | null;
let isConfigured = true;
const asked = vi.fn(async () => answer());
const convert = createModelConversion({
  convertThreeDJobFormat: asked,
  getTeamTextToImageJobStatus: asked,
  isConfigured: () => isConfigured,
  // Answers with ZIP bytes for whatever address is asked, so a result that is not `.zip` shows
  // that the handler did not fetch at all.
  fetchImpl: async () => new Response(Uint8Array.from([0x50, 0x4b, 0x03, 0x04])),
  sessions: {
    captureAccountScope: () => ({ userId: user, generation: 1 }) as never,
    isAccountScopeCurrent: (scope) => scope?.userId === user,
  },
});

const scope = { ownerScope: 'organization', organizationId: 'o', projectId: 'p', boardId: 'b' } as const;
/**
 * The handler compares `accountUserId` with the account and then drops it, which is why the team
 * answers below repeat `scope` and not `team`.
 */
const team = { ...scope, accountUserId: 'u' };
const request: ModelConversionRequest = { expectedUserId: 'u', serverJobId: 'job', format: 'OBJ' };

beforeEach(() => {
  user = 'u';
  isConfigured = true;
  answer = () => ({ success: true, url: 'https://store/x', assetId: 'a', mimeType: 'model/obj' });
  asked.mockClear();
});

it('distinguishes a plain OBJ file from an archive with textures', async () => {
  expect(await convert(request)).toMatchObject({
    success: true,
    ext: '.zip',
    mimeType: 'application/zip',
    cached: false,
  });
  // The `http:` address fails the handler's https test, so the ZIP bytes are not requested and the
  // extension stays `.obj`.
  answer = () => ({ success: true, url: 'http://store/x', mimeType: 'model/obj' });
  expect(await convert(request)).toMatchObject({ ext: '.obj', mimeType: 'model/obj' });
});

it.each<[string, Partial<ModelConversionRequest>, string]>([
  ['a model without a server job', { serverJobId: null }, 'threed_convert_server_job_required'],
  ['the team scope of another user', { teamScope: { ...team, accountUserId: 'v' } }, 'team_ai_scope_invalid'],
  ['another account', { expectedUserId: 'v' }, 'paid_ai_account_changed'],
])('sends no request to the server for %s', async (_case, changes, error) => {
  expect(await convert({ ...request, ...changes })).toMatchObject({ success: false, error });
  expect(asked).not.toHaveBeenCalled();
});

it.each<[string, () => LooseRecord | null, object]>([
  [
    'of another job',
    () => ({ success: true, ...scope, jobId: 'other', format: 'obj' }),
    { error: 'team_ai_scope_invalid' },
  ],
  [
    'in another format',
    () => ({ success: true, ...scope, jobId: 'job', format: 'glb' }),
    { error: 'team_threed_conversion_format_invalid' },
  ],
  [
    'as asked',
    () => ({ success: true, ...scope, jobId: 'job', format: 'obj', fileExt: 'zip' }),
    { success: true, ext: '.zip' },
  ],
])('checks a team’s answer %s', async (_case, given, expected) => {
  answer = given;
  expect(await convert({ ...request, teamScope: team })).toMatchObject(expected);
});

it('reports that the source no longer exists, and tells the next account nothing', async () => {
  answer = () => {
    // `http_404` is not one of the codes for a lost task, so the message decides. Its two spaces
    // check that the pattern accepts more than one.
    throw codedError('http_404', { status: 404, payload: { message: 'Task is  not found' } });
  };
  expect(await convert(request)).toMatchObject({ error: 'tripo_task_not_found', status: 410 });
  answer = () => {
    // The account switches while the request is in flight, so even a successful answer has to be
    // dropped.
    user = 'v';
    return { success: true };
  };
  expect(await convert(request)).toMatchObject({ error: 'paid_ai_account_changed' });
});
