/*
 * Checks the desktop client for team images against prepared answers, without a network: uploads
 * of the first protocol, reads, and the second protocol. The connect helper replaces both ways out
 * of the client, the JSON requests and the fetch calls to the object store, and notes them in one
 * list, so a test can check the order of steps and also that a step didn't happen. Digests, signed
 * URLs and headers all derive from one small image, and most failure cases change a single value
 * of an otherwise valid answer. The signed-in user is global state that is set before each test
 * and cleared after it, so account scopes must be captured while a test runs.
 */
import { createHash } from 'node:crypto';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import type { AuthSession } from '../../supabase/auth/authSessionProvider.ts';
import { authSessionProvider as provider } from '../../supabase/auth/authSessionProvider.ts';
import type { TeamAssetByteCache } from './client/byteCache.ts';
import { createTeamAssetDesktopClient } from './teamAssetDesktopClient.ts';

const USER = '11111111-1111-4111-8111-111111111111';
/**
 * Serves as the upload, operation and finalize id, and also as the second user in the test that
 * changes the account.
 */
const ID = '22222222-2222-4222-8222-222222222222';
/**
 * Consists of the bucket, the account id and the domain from ENV. The three must agree, because
 * the client refuses signed URLs for another host.
 */
const HOST = `assets.${'0'.repeat(32)}.store.example`;
const ENV = {
  R2_BUCKET: 'assets',
  R2_ACCOUNT_ID: '0'.repeat(32),
  TARVEXBRD_OBJECT_STORE_DOMAIN: 'store.example',
  TEAM_PLAN_ENABLED: '1',
  TEAM_PLAN_ASSET_IMPORT_ENABLED: '1',
  TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED: '1',
};
/**
 * The eight signature bytes of a PNG and nine bytes of text, 17 in total. It can't be displayed,
 * but its format is recognized.
 */
const PNG = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from('a picture')]);
const idOf = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
/**
 * The checksum is the same SHA-256 digest as the asset id, in base64 instead of hex. With
 * "if-none-match: *", the store answers 412 if the object already exists, instead of overwriting
 * it.
 */
const PUT_HEADERS = {
  'cache-control': 'public, max-age=31536000, immutable',
  'content-length': String(PNG.length),
  'content-type': 'image/png',
  'if-none-match': '*',
  'x-amz-checksum-sha256': Buffer.from(idOf(PNG), 'hex').toString('base64'),
};

beforeEach(() => signIn(USER));
afterEach(() => provider.clearCurrentSession());

function signIn(id: string): void {
  // The expiry lies far in the future, so the session doesn't need a refresh during a test.
  provider.setCurrentSession({ user: { id }, access_token: 'token', expires_at: 2 ** 40 } as AuthSession);
}

type Answers = Record<string, (body: Record<string, unknown>) => unknown>;

/** Creates the client with prepared server answers, and records all requests. */
function connect(answers: Answers, store: (url: string, init: RequestInit) => Response = () => new Response()) {
  // Requests to the server appear by route and fetch calls by method, for example
  // "upload-session/begin" and then "PUT".
  const asked: string[] = [];
  const client = createTeamAssetDesktopClient({
    env: ENV,
    byteCache: null,
    async requestJson(path, { body }) {
      const route = path.replace('/api/team/assets/', '');
      asked.push(route);
      // A route without a prepared answer yields undefined, so a test needs to prepare only the
      // routes that it expects.
      return answers[route]?.(body as Record<string, unknown>);
    },
    async fetch(url, init) {
      asked.push(init.method ?? 'GET');
      return store(url, init);
    },
  });
  return { client, asked };
}

/**
 * A function, because the bodies of describe blocks run before beforeEach has signed anyone in.
 */
const scope = () => provider.captureAccountScope();

describe('an upload of the first protocol', () => {
  const input = () => ({
    boardId: 'board',
    nodeId: 'node',
    operationId: ID,
    finalizeRequestId: ID,
    bytes: PNG,
    mimeType: 'image/png',
    fileExt: 'png',
    expectedAccountScope: scope(),
  });
  const asset = { success: true, uploadId: ID, assetId: idOf(PNG) };
  const session = {
    ...asset,
    uploadRequired: true,
    expiresInSeconds: 300,
    url: `https://${HOST}/organizations/org_a/${idOf(PNG)}.png?X-Amz-Signature=1`,
    headers: PUT_HEADERS,
  };
  // The file is verified, but no asset object or reference exists yet. A normal upload accepts
  // this outcome, a prepared one doesn't.
  const pending = { state: 'verified_pending_snapshot', assetObjectId: null, referenceId: null };
  const finalized = { state: 'finalized', assetObjectId: ID, referenceId: ID };
  const route = (name: string) => `upload-session/${name}`;
  // Prepares the two server steps around the transfer. By default, the verification ends in the
  // pending state.
  const uploading = (begin: unknown, outcome: object = pending) => ({
    [route('begin')]: () => begin,
    [route('verify')]: () => ({ ...asset, ...outcome, idempotent: false }),
  });

  // The columns are the title, the answer to begin, the status from the store, the expected steps
  // and whether bytes count as uploaded. In the last case, nothing is sent, so the status 0, with
  // which no Response could be created, is never used.
  it.each([
    ['sends the bytes and lets the server verify them', session, 200, ['begin', 'PUT', 'verify'], true],
    ['counts an existing object as sent', session, 412, ['begin', 'PUT', 'verify'], true],
    [
      'sends nothing if the team already has the file',
      { ...session, uploadRequired: false, url: null, headers: null },
      0,
      ['begin', 'verify'],
      false,
    ],
  ])('%s', async (_case, begin, status, steps, uploaded) => {
    const { client, asked } = connect(uploading(begin), () => new Response(null, { status }));
    expect(await client.start(input())).toEqual({
      ...pending,
      uploadId: ID,
      operationId: ID,
      finalizeRequestId: ID,
      assetId: idOf(PNG),
      mimeType: 'image/png',
      uploaded,
    });
    expect(asked.map((step) => step.replace('upload-session/', ''))).toEqual(steps);
  });

  // The valid session allows 300 seconds, so 301 is just over the limit. The other changes affect
  // the host, the path and one required header.
  it.each([
    ['ends too late', { expiresInSeconds: 301 }],
    ['names another host', { url: session.url.replace('assets.', 'other.') }],
    ['names the proof of another upload', { url: session.url.replace('org_a/', `org_a/proofs/${USER}/`) }],
    ['lacks a header', { headers: { ...session.headers, 'cache-control': undefined } }],
  ])('does not send the bytes if the signed URL %s', async (_case, change) => {
    const { client, asked } = connect(uploading({ ...session, ...change }));
    await expect(client.start(input())).rejects.toThrow('team_asset_desktop_begin_response_invalid');
    // The list ends after begin: the URL is checked before any byte leaves the computer.
    expect(asked).toEqual(['upload-session/begin']);
  });

  // A prepared upload names a feature and a marker in place of a node.
  const prepared = () => {
    const { nodeId: _node, ...file } = input();
    return { ...file, feature: 'tile_manager', marker: 'tile-result:1' };
  };
  // Builds the start of a ZIP package with two part names and a gap of zero bytes between them.
  // Only the gap differs between the accepted file (0) and the refused one (65,536).
  const pptx = (gap: number) =>
    Buffer.concat([
      Buffer.from('PK\x03\x04[Content_Types].xml'),
      Buffer.alloc(gap),
      Buffer.from('ppt/presentation.xml'),
    ]);
  const package_ = {
    fileExt: 'pptx',
    mimeType: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  };
  // The code in the first column separates input that is already wrong as described from bytes
  // that don't fit their declared type. In the second case, for example, extension and type agree
  // on JPEG, but the bytes are a PNG.
  it.each([
    ['input_invalid', 'an image of the wrong type', { mimeType: 'image/jpeg' }],
    ['media_invalid', 'bytes of another format', { fileExt: 'jpg', mimeType: 'image/jpeg' }],
    ['input_invalid', 'a video for a node', { fileExt: 'mp4', mimeType: 'video/mp4' }],
    ['input_invalid', 'too long a reference', { nodeId: 'n'.repeat(190) }],
    ['media_invalid', 'a package that is no presentation', { ...package_, bytes: pptx(65_536) }],
    ['input_invalid', 'nothing', { bytes: Buffer.alloc(0) }],
  ])('refuses with %s %s', async (code, _case, change) => {
    const { client, asked } = connect({});
    await expect(client.start({ ...input(), ...change })).rejects.toThrow(`team_asset_desktop_${code}`);
    // All these cases fail before the first request.
    expect(asked).toEqual([]);
  });

  it('accepts a presentation, and fails a prepared upload that is not final', async () => {
    const begin = connect({ [route('begin')]: () => ({}) });
    // The empty answer to begin makes this upload fail, but only at that step. This shows that the
    // presentation has passed the checks before it.
    await expect(begin.client.start({ ...input(), ...package_, bytes: pptx(0) })).rejects.toThrow('begin_response');
    expect(await connect(uploading(session, finalized)).client.startPrepared(prepared())).toMatchObject(finalized);
    await expect(connect(uploading(session)).client.startPrepared(prepared())).rejects.toThrow(
      'team_asset_desktop_verify_response_invalid',
    );
  });

  it('distinguishes an interrupted transfer from a refused one, and stops when the user changes', async () => {
    // A fetch that throws leaves open whether the store has received the object, so the error is
    // marked as uncertain. A 403 is a definite answer and keeps its status.
    const failing = connect(uploading(session), () => {
      throw new TypeError('fetch failed');
    });
    const lost = { code: 'team_asset_desktop_put_uncertain', mutationUncertain: true };
    await expect(failing.client.start(input())).rejects.toMatchObject(lost);
    const refused = connect(uploading(session), () => new Response(null, { status: 403 }));
    await expect(refused.client.start(input())).rejects.toMatchObject({
      code: 'team_asset_desktop_put_failed',
      status: 403,
    });
    // The other user signs in while the transfer is running. The client has to notice this after
    // the PUT and must not ask the server to verify under the new account.
    const switched = connect(uploading(session), () => {
      signIn(ID);
      return new Response();
    });
    await expect(switched.client.start(input())).rejects.toThrow('team_asset_desktop_account_changed');
    expect(switched.asked).toEqual(['upload-session/begin', 'PUT']);
  });
});

describe('a read', () => {
  // The lifetime is part of the URL and also of the grant. Both are 60 seconds by default, so a
  // test can make them disagree.
  const urlOf = (assetId: string, life = 60) =>
    `https://${HOST}/organizations/org_a/${assetId}.png?X-Amz-Expires=${life}&X-Amz-Signature=1`;
  const grantOf = (assetId: string) => ({ success: true, assetId, url: urlOf(assetId), expiresInSeconds: 60 });
  const granting: Answers = {
    'read-presign/batch': ({ assetIds }) => ({ success: true, results: (assetIds as string[]).map(grantOf) }),
  };
  // Returns a function that creates a new response for each call, because the body of a response
  // can be read only once. The given headers replace the matching ones.
  const serve =
    (bytes: Uint8Array<ArrayBuffer>, headers = {}) =>
    () =>
      new Response(bytes, {
        headers: { 'content-type': 'image/png', 'content-length': String(bytes.length), ...headers },
      });
  const read = (client: ReturnType<typeof connect>['client'], assetId = idOf(PNG), boardId = 'board') =>
    client.read({ boardId, assetId, expectedAccountScope: scope() });
  const bytes = new Uint8Array(PNG);

  it('requests many assets of a board together, and each asset once', async () => {
    const { client, asked } = connect(granting);
    // 40 different assets plus a repetition of the last one make 41 calls. They must result in two
    // batch requests, and each caller must still get the answer for its own asset, in the order of
    // the calls.
    const ids = Array.from({ length: 40 }, (_, index) => idOf(Buffer.from([index])));
    const authorize = (assetId: string) =>
      client.read({ boardId: 'board', assetId, authorizeOnly: true, expectedAccountScope: scope() });
    const answers = await Promise.all([...ids, ids[39]!].map(authorize));
    expect(answers.map(({ assetId }) => assetId)).toEqual([...ids, ids[39]]);
    expect(asked).toEqual(['read-presign/batch', 'read-presign/batch']);
  });

  it('fails alone if the server refuses one asset', async () => {
    const secret = idOf(Buffer.from('secret'));
    const denied = { assetId: secret, error: 'team_asset_access_denied', status: 403 };
    const { client } = connect(
      {
        'read-presign/batch': ({ assetIds }) => ({
          success: true,
          results: (assetIds as string[]).map((id) => (id === secret ? denied : grantOf(id))),
        }),
      },
      serve(bytes),
    );
    // Both reads start together, so that the client can put them into one batch. The refusal of
    // one entry must reach only its own caller, with code and status.
    const [own, other] = await Promise.allSettled([read(client), read(client, secret)]);
    expect(own).toMatchObject({ value: { mimeType: 'image/png', buffer: Buffer.from(PNG) } });
    expect(other).toMatchObject({ reason: { code: 'team_asset_access_denied', status: 403 } });
  });

  // Each grant has one fault. In the first, the URL lasts 120 seconds but the grant says 60. In
  // the third, "%6f" is an escaped "o": the path would decode to the right one and is still
  // refused.
  it.each([
    ['another life', { url: urlOf(idOf(PNG), 120) }],
    ['another asset', { url: urlOf(idOf(Buffer.from('other'))) }],
    ['escapes in its path', { url: urlOf(idOf(PNG)).replace('org_a', '%6frg_a') }],
    ['no address', { url: 'nothing' }],
  ])('rejects a grant with %s', async (_case, change) => {
    const results = [{ ...grantOf(idOf(PNG)), ...change }];
    const { client, asked } = connect({ 'read-presign/batch': () => ({ success: true, results }) });
    await expect(read(client)).rejects.toThrow('team_asset_desktop_read_response_invalid');
    // The object itself is never requested with a rejected grant.
    expect(asked).toEqual(['read-presign/batch']);
  });

  // The doubled image keeps a correct type and length, so only its digest reveals it. The real
  // length is 17 bytes, and the headers announce 18 or 4 instead. The last value is one byte more
  // than 20 MiB.
  it.each([
    ['bytes of another asset', serve(new Uint8Array(Buffer.concat([PNG, PNG])))],
    ['another type', serve(bytes, { 'content-type': 'image/jpeg' })],
    ['fewer bytes than announced', serve(bytes, { 'content-length': String(bytes.length + 1) })],
    ['more bytes than announced', serve(bytes, { 'content-length': '4' })],
    ['more than an image may have', serve(bytes, { 'content-length': '20971521' })],
  ])('rejects an object with %s', async (_case, store) => {
    await expect(read(connect(granting, store).client)).rejects.toThrow('team_asset_desktop_read_mismatch');
  });

  it('returns verified bytes from the disk cache, and replaces damaged ones', async () => {
    // The cache starts with a damaged entry. Reads return the first entry and writes append, so
    // the new bytes become visible only if the client removes the damaged entry before it writes.
    const entries: Uint8Array[] = [Buffer.from('damaged')];
    const byteCache: TeamAssetByteCache = {
      read: async () => (entries[0] ? { buffer: entries[0], mimeType: 'image/png' } : null),
      write: async (_scope, { buffer }) => entries.push(buffer) > 0,
      remove: async () => entries.pop() !== undefined,
    };
    let fetched = 0;
    const client = createTeamAssetDesktopClient({
      env: ENV,
      byteCache,
      requestJson: async () => ({ success: true, results: [grantOf(idOf(PNG))] }),
      fetch: async () => {
        fetched += 1;
        return serve(bytes)();
      },
    });
    for (const _time of [1, 2]) expect(await read(client)).toMatchObject({ buffer: Buffer.from(PNG) });
    // The first read fetches the image once and repairs the cache, and the second is answered from
    // there. A count of 2 would mean that the damaged entry was still in place.
    expect(fetched).toBe(1);
  });
});

describe('the second protocol', () => {
  // In this protocol, the caller states the digest and the size itself, and names the kind of
  // authority it expects.
  const input = (change = {}) => ({
    boardId: 'board',
    nodeId: 'node',
    operationId: ID,
    finalizeRequestId: ID,
    assetId: idOf(PNG),
    sizeBytes: PNG.length,
    mimeType: 'image/png',
    fileExt: 'png',
    expectedAuthorityKind: 'team_member' as const,
    expectedAccountScope: scope(),
    ...change,
  });

  // A protocol setting of "true" is a configuration error, while "0" is a valid way to switch the
  // protocol off. An external editor is refused even with all settings on.
  it.each([
    [{ TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED: 'true' }, {}, 'team_asset_protocol_v2_configuration_invalid'],
    [{ TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED: '0' }, {}, 'team_asset_upload_v2_disabled'],
    [{ TEAM_PLAN_ENABLED: '0' }, {}, 'team_asset_upload_v2_disabled'],
    [{}, { expectedAuthorityKind: 'external_editor' }, 'team_asset_upload_v2_disabled'],
  ])('is unavailable with %j %j', async (settings, change, code) => {
    const env = { ...ENV, ...settings };
    // A request would fail with "asked" instead of the expected code, so these cases also show
    // that the server isn't contacted.
    const client = createTeamAssetDesktopClient({ env, byteCache: null, requestJson: () => Promise.reject('asked') });
    await expect(client.beginV2(input(change))).rejects.toThrow(code);
  });

  it('sends the page id with an image of a page', async () => {
    // An error in the form of the protocol is returned as a normal answer and doesn't make the
    // call fail.
    const error = { success: false, protocolVersion: 2, error: { code: 'x', requestId: 'y', stage: 'auth' } };
    let reference: unknown;
    const { client } = connect({
      'upload-session/v2/begin': (body) => {
        reference = body.reference;
        return error;
      },
    });
    expect(await client.beginV2(input({ nodeId: undefined, pageId: 'page' }))).toEqual(error);
    expect(reference).toEqual({ refType: 'page_image', refId: `page:page:image:${idOf(PNG)}`, pageId: 'page' });
  });

  it('sends at most five images at once', async () => {
    // Counts the transfers that are open now and the highest number so far. The second value also
    // catches an excess that occurs after the first five have been answered.
    let running = 0;
    let most = 0;
    // Holds all transfers open until the test has seen the limit. Without it, the first could end
    // before the sixth starts, and no limit would be visible.
    const { promise: isAnswered, resolve: answer } = Promise.withResolvers<void>();
    const client = createTeamAssetDesktopClient({
      env: ENV,
      byteCache: null,
      async fetch() {
        running += 1;
        most = Math.max(most, running);
        await isAnswered;
        running -= 1;
        return new Response();
      },
    });
    const url = `https://${HOST}/organizations/org_a/${idOf(PNG)}.png`;
    const target = { url, headers: PUT_HEADERS, expiresInSeconds: 300 };
    const upload = { ...input(), uploadId: ID, organizationId: 'org_a', bytes: PNG };
    const put = () => client.putV2({ ...upload, action: { kind: 'put_canonical', target } });
    const uploads = Promise.all(Array.from({ length: 12 }, put));
    // The client needs some asynchronous steps before it calls fetch, so the test waits until five
    // of the twelve uploads are running. The other seven start as places become free.
    await vi.waitFor(() => expect(running).toBe(5));
    answer();
    await uploads;
    expect(most).toBe(5);
  });

  /** Starts the upload of a large image with fake timers, and returns what the object store gets. */
  async function putLargeImage() {
    // Eight MiB of zero bytes follow the small image, so the format is still recognized while the
    // body is large enough to be sent in several pieces.
    const bytes = Buffer.concat([PNG, Buffer.alloc(8 * 1024 * 1024)]);
    const assetId = idOf(bytes);
    // Resolved when the client calls fetch. The test then holds the body and the answer, and
    // decides itself how fast the store reads and when it replies.
    const sent = Promise.withResolvers<{ body: ReadableStream; answer: (response: Response) => void }>();
    const client = createTeamAssetDesktopClient({
      env: ENV,
      byteCache: null,
      fetch: (_url, { body, signal }) =>
        new Promise((answer, reject) => {
          // A real fetch rejects when its signal is aborted, so the replacement must do the same.
          // Otherwise, an aborted upload would never end.
          signal?.addEventListener('abort', () => reject(signal.reason));
          sent.resolve({ body: body as ReadableStream, answer });
        }),
    });
    const checksum = Buffer.from(assetId, 'hex').toString('base64');
    const headers = { ...PUT_HEADERS, 'content-length': String(bytes.length), 'x-amz-checksum-sha256': checksum };
    const target = { url: `https://${HOST}/organizations/org_a/${assetId}.png`, headers, expiresInSeconds: 300 };
    const image = { bytes, assetId, sizeBytes: bytes.length, uploadId: ID, organizationId: 'org_a' };
    // Only these two functions are replaced, so promises and streams continue normally. It must
    // happen before the upload starts, because the client's timers have to run on the fake clock.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const put = client.putV2({ ...input(image), action: { kind: 'put_canonical', target } } as never);
    // Turns success into true and a failure into its code. The rejection is thus handled from the
    // start, even though the tests await the outcome much later.
    const outcome = put.then(({ ok }) => ok, codeOf);
    return { outcome, ...(await sent.promise) };
  }

  it('gives large images more time, which would never arrive on a slow connection otherwise', async () => {
    const { outcome, body, answer } = await putLargeImage();
    const reader = body.getReader();
    // Four minutes pass in total, but a piece is read after each one. No pause reaches the 90
    // seconds after which the next test expects an abort.
    for (let minute = 1; minute <= 4; minute++) {
      vi.advanceTimersByTime(60_000);
      await reader.read();
    }
    vi.useRealTimers();
    answer(new Response());
    expect(await outcome).toBe(true);
  });

  it('aborts an upload that makes no progress, because it would hold back others', async () => {
    const { outcome } = await putLargeImage();
    // Nobody reads the body here, so the upload makes no progress for the whole 90 seconds.
    vi.advanceTimersByTime(90_000);
    vi.useRealTimers();
    expect(await outcome).toBe('team_asset_desktop_put_uncertain');
  });

  it('distinguishes a refused read from a failed one', async () => {
    // Both answers arrive with status 403, so only the form of the payload decides: a complete
    // protocol error counts as a refusal by the server, anything else as a failed operation.
    const payload = { success: false, protocolVersion: 2, error: { code: 'x', requestId: 'y', stage: 'auth' } };
    for (const [answer, code] of [
      [payload, 'remote_rejected'],
      [{ error: 'x' }, 'operation_failed'],
    ] as const) {
      const { client } = connect({
        'read-presign/v2': () => {
          throw codedError('http_403', { status: 403, payload: answer });
        },
      });
      await expect(client.readV2(input() as never)).rejects.toThrow(`team_asset_upload_v2_${code}`);
    }
  });
});
