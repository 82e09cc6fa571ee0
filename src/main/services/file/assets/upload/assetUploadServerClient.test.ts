/*
 * Tests the upload client against replaced transports, so nothing reaches a network. The fixtures
 * describe one valid upload of nine bytes, and the rejection cases each change one detail of a
 * valid answer. The tests for `begin` cover which sessions are accepted, those for `finalize`
 * cover which failures count as uncertain, and those for `put` cover how object store statuses and
 * a stalled transfer end. The distinction between certain and uncertain errors matters throughout,
 * because callers repeat a step only after an uncertain one.
 */
import { createHash } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { createAssetUploadServerClient, type NewAssetUploadSession } from './assetUploadServerClient.ts';

const USER = '11111111-1111-4111-8111-111111111111';
const ID = '22222222-2222-4222-8222-222222222222';
const bytes = Buffer.from('a picture');
/**
 * Kept as raw bytes because it is needed in two encodings: hex for the asset id and base64 for the
 * signed header.
 */
const checksum = createHash('sha256').update(bytes).digest();
const assetId = checksum.toString('hex');

const input = {
  requestId: ID,
  checksumSha256: assetId,
  sizeBytes: bytes.length,
  mimeType: 'image/png',
  fileExt: 'png',
  releaseCapability: 'c'.repeat(88),
  expectedAccountScope: { userId: USER, generation: 1 },
};
/**
 * Has to equal the header set that the client computes from `input`, value by value, or even the
 * valid session would be refused.
 */
const headers = {
  'content-type': 'image/png',
  'cache-control': 'public, max-age=31536000, immutable',
  'if-none-match': '*',
  'x-amz-checksum-sha256': checksum.toString('base64'),
};
const store = 'https://bucket.account.r2.cloudflarestorage.com';
const key = `users/${USER}/assets/${assetId}.png`;
/**
 * The client doesn't examine the query of the address, so a dummy signature is enough.
 */
const session: NewAssetUploadSession = {
  success: true,
  existingAsset: false,
  uploadId: ID,
  assetId,
  expiresInSeconds: 300,
  url: `${store}/${key}?X-Amz-Signature=x`,
  headers,
};
const existing = { success: true, existingAsset: true, uploadId: ID, assetId, assetObjectId: ID };

/**
 * Builds a client whose server gives this answer to every call.
 */
const answering = (answer: unknown) => createAssetUploadServerClient({ requestJson: async () => answer });

it('accepts a session only for exactly these bytes in this account’s storage', async () => {
  expect(await answering(session).begin(input)).toEqual(session);
  // The bucket may stand in the host name or at the start of the path, since only the end of the
  // path is compared with the key.
  expect(await answering({ ...session, url: `${store}/bucket/${key}?x` }).begin(input)).toMatchObject({ uploadId: ID });
  expect(await answering(existing).begin(input)).toEqual(existing);
});

// Several cases are near misses: 301 seconds where exactly 300 is required, a type that differs
// only in case, a correct checksum in hex where base64 is expected, and a host that merely
// contains the store's domain. All must end as uncertain, because the server may have opened a
// session before sending the bad answer.
it.each([
  ['both forms at once', { ...existing, url: session.url }],
  ['another life', { ...session, expiresInSeconds: 301 }],
  ['another asset', { ...existing, assetId: 'f'.repeat(64) }],
  ['another type', { ...session, headers: { ...headers, 'content-type': 'image/PNG' } }],
  ['another checksum', { ...session, headers: { ...headers, 'x-amz-checksum-sha256': assetId } }],
  ['an additional header', { ...session, headers: { ...headers, authorization: 'x' } }],
  ['no encryption', { ...session, url: session.url.replace('https', 'http') }],
  ['another store', { ...session, url: `https://r2.cloudflarestorage.com.example/${key}?x` }],
  ['another user', { ...session, url: session.url.replace(USER, ID) }],
  ['another extension', { ...session, url: session.url.replace('.png', '.jpg') }],
  ['an address that can’t be read', { ...session, url: `${store}/%ff/${key}` }],
  ['nothing', null],
])('rejects an answer with %s', async (_case, answer) => {
  await expect(answering(answer).begin(input)).rejects.toMatchObject({
    code: 'asset_upload_begin_response_uncertain',
    mutationUncertain: true,
    retryWithSameRequestId: true,
  });
});

// The first three failures have no integer status or one from 500 up, so the call may have taken
// effect. The last three prove a refusal or an unsent request and must come through with their own
// code.
it.each([
  [codedError('paid_ai_server_timeout', { status: 'timeout' }), 'asset_upload_finalize_uncertain'],
  [codedError('http_502', { status: 502 }), 'asset_upload_finalize_uncertain'],
  [new TypeError('fetch failed'), 'asset_upload_finalize_uncertain'],
  [codedError('paid_ai_server_not_configured'), 'paid_ai_server_not_configured'],
  [codedError('auth_account_changed', { status: 409 }), 'auth_account_changed'],
  [codedError('not_authenticated', { status: 401 }), 'not_authenticated'],
])('reports whether %s may have been carried out', async (failure, code) => {
  const client = createAssetUploadServerClient({ requestJson: () => Promise.reject(failure) });
  const { requestId, checksumSha256, releaseCapability, expectedAccountScope } = input;
  const finalization = { uploadId: ID, requestId, checksumSha256, releaseCapability, expectedAccountScope };
  // The expected code itself tells which cases must be marked uncertain and keep the original
  // failure as their cause.
  const isUncertain = code.endsWith('_uncertain');
  await expect(client.finalize(finalization)).rejects.toMatchObject({
    code,
    ...(isUncertain && { mutationUncertain: true, cause: failure }),
  });
});

// 412 is a success, because the signed `if-none-match` makes the store answer so when the object
// already exists.
it.each([
  [200, { ok: true, replayed: false, status: 200 }],
  [412, { ok: true, replayed: true, status: 412 }],
  [403, { code: 'asset_upload_put_failed', status: 403 }],
  [503, { code: 'asset_upload_put_uncertain', mutationUncertain: true }],
])('handles status %i of the object store', async (status, outcome) => {
  const sent: RequestInit[] = [];
  const client = createAssetUploadServerClient({
    async fetchImpl(_url, init) {
      sent.push(init);
      return new Response(null, { status });
    },
  });
  // A thrown error is copied into a plain object, so one matcher serves both results and failures.
  expect(await client.put({ session, buffer: bytes }).catch((error) => ({ ...error }))).toMatchObject(outcome);
  // The array must match in length too, which proves that exactly one request was sent, even after
  // 503. The content length is that of "a picture", nine bytes.
  expect(sent).toMatchObject([{ method: 'PUT', redirect: 'error', headers: { ...headers, 'content-length': '9' } }]);
});

it('aborts an upload that the object store never answers, because it would hold back others', async () => {
  vi.useFakeTimers();
  const client = createAssetUploadServerClient({
    fetchImpl: (_url, { signal }) =>
      new Promise((_resolve, reject) => {
        // This transport settles only through the abort signal, so the promise would otherwise
        // stay pending.
        signal?.addEventListener('abort', () => reject(signal.reason));
      }),
  });
  // The handler is attached before the clock moves, so that the rejection isn't reported as
  // unhandled.
  const put = client.put({ session, buffer: bytes }).catch(codeOf);
  // 90 seconds is well below the client's total limit of 600 seconds. The abort must therefore
  // come from the detection of stalled transfers.
  await vi.advanceTimersByTimeAsync(90_000);
  vi.useRealTimers();
  expect(await put).toBe('asset_upload_put_uncertain');
});
