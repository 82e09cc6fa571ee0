/*
 * Exercises the gallery from the channel handlers down to the requests to the server, with only
 * the server, the session and the account replaced. `openGallery` registers the real service on a
 * map of handlers, and `call` runs a handler as a window's request would. Prepared JSON answers
 * and images then come back through the real client and its validation. Most cases vary one field
 * of a valid object, so the expected code can be traced to that field. The pure builders of
 * titles, descriptions and paths are tested directly.
 */
import { describe, expect, it, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { buildSubmitBody, normalizeDescription, normalizeTitle, publicListPath } from './galleryRequests.ts';
import { createGalleryServerClient } from './galleryServerClient.ts';
import { createGalleryService } from './galleryService.ts';

const ID = '0b9f5a52-6d0f-4c3e-9d5e-2f1f0a6f7c11';
/**
 * Has the 64 hexadecimal digits that `galleryShapes.snapshotHash` demands, so that only the varied
 * field can make a request fail.
 */
const HASH = 'a'.repeat(64);
const submission = {
  id: ID,
  historyId: 'hist_1',
  status: 'pending',
  version: 1,
  hasSource: false,
  showEngineSize: true,
};
/**
 * The title has a space and a line break around it on purpose: the accepted body must contain
 * "Loft".
 */
const submit = {
  idempotencyKey: ID,
  historyId: 'hist_1',
  expectedSnapshotHash: HASH,
  title: ' Loft\n',
  description: null,
  authorDisplay: 'nickname',
  showEngineSize: true,
  consentAccepted: true,
};

/** Opens the channels as a window would, with a server that gives prepared answers. */
function openGallery({
  answer = (_path: string, _body?: unknown): unknown => ({}),
  image = async (_address: string): Promise<Response> => new Response('picture'),
} = {}) {
  // Tests raise `generation` to simulate a change of account. A scope captured earlier keeps the
  // old number and is then no longer current.
  const account = { generation: 1 };
  const requestJson = vi.fn(async (path: string, { body }: { body?: unknown }) => answer(path, body));
  const client = createGalleryServerClient({
    requestJson,
    getBaseUrl: () => 'https://server.test',
    ensureFreshSession: async () => ({ access_token: 'token', user: { id: ID } }) as never,
    fetchImpl: (address) => image(String(address)),
    accounts: {
      captureAccountScope: () => ({ userId: ID, generation: account.generation }),
      isAccountScopeCurrent: (scope) => scope?.generation === account.generation,
    },
    mediaRetryDelayMs: 0,
  });
  // Stands in for the bridge: `handle` just stores the handler under its full name, and `call`
  // adds the `gallery:` prefix. A name that was not registered gives undefined instead of an
  // answer.
  const handlers = new Map<string, (request: unknown) => Promise<unknown>>();
  const channels = { handle: (name: string, handler: never) => handlers.set(name, handler) } as unknown as AppChannels;
  createGalleryService(async () => client).register(channels);
  return {
    account,
    requestJson,
    call: (name: string, request?: unknown) => handlers.get(`gallery:${name}`)?.(request),
  };
}

// The house emoji is one code point but two UTF-16 units. Thirty of them have a `length` of 60 and
// still fit, which shows that the limit counts code points.
it.each<[string, () => unknown, unknown]>([
  ['a title of the maximum length', () => normalizeTitle(` ${'🏠'.repeat(30)}\n`), '🏠'.repeat(30)],
  ['a blank title', () => normalizeTitle('  '), null],
  ['a description with all kinds of line breaks', () => normalizeDescription('\r\nA\tB\r\nC \n'), 'A B\nC'],
  [
    'a page of a category',
    () => publicListPath({ cursor: 'next', category: 'adjust' }),
    '/api/gallery/items?category=adjust&limit=30&cursor=next',
  ],
  ['a submission', () => buildSubmitBody(submit), { ...submit, title: 'Loft', consentVersion: 'gallery-v2' }],
])('accepts %s', (_case, build, expected) => {
  expect(build()).toEqual(expected);
});

// In the case without consent the title is 5, which is invalid too. The expected code therefore
// shows that consent is checked before the fields.
it.each<[string, string, object | undefined, string]>([
  ['a title that is too long', 'submit', { ...submit, title: '🏠'.repeat(31) }, 'gallery_title_too_long'],
  ['a title of two lines', 'submit', { ...submit, title: 'a\nb' }, 'gallery_request_invalid'],
  ['no consent', 'submit', { ...submit, title: 5, consentAccepted: false }, 'gallery_consent_required'],
  ['an account in the request', 'submit', { ...submit, expectedUserId: ID }, 'gallery_request_invalid'],
  ['a list without a cursor', 'list-own', { limit: 10 }, 'gallery_request_invalid'],
  ['a page that is too long', 'list-own', { limit: 51, cursor: null }, 'gallery_request_invalid'],
  ['an image from another host', 'media', { path: 'https://else.test/api/gallery/items' }, 'gallery_request_invalid'],
])('refuses %s before anything is sent', async (_case, channel, request, code) => {
  const { call, requestJson } = openGallery();
  // Handlers don't reject: a failure arrives as an answer with `ok: false` and a code. Status and
  // details are null because no server was involved.
  expect(await call(channel, request)).toEqual({ ok: false, code, status: null, details: null });
  expect(requestJson).not.toHaveBeenCalled();
});

describe('answers', () => {
  // The submission is pending, so its malformed rejection "x" becomes null instead of making the
  // answer invalid. The absent like count becomes 0.
  it('contain every known field and no unknown ones', async () => {
    const { call } = openGallery({ answer: () => ({ submission: { ...submission, rejection: 'x', secret: 1 } }) });
    const answer = await call('submit', submit);
    expect(answer).toMatchObject({
      ok: true,
      replayed: false,
      submission: { likeCount: 0, rejection: null, title: null },
    });
    expect(answer).not.toHaveProperty('submission.secret');
  });

  const preview = (role: string) => `/api/gallery/history/hist_1/preview/${role}?expectedSnapshotHash=${HASH}`;
  // The preview names no source, which is read as null and matches `hasSource: false`. Each case
  // below breaks this agreement in one place.
  const eligible = {
    contractVersion: 1,
    eligible: true,
    hasSource: false,
    expectedSnapshotHash: HASH,
    authorPreview: {},
    preview: { result: preview('result') },
  };
  // In the last case the hash is null but the preview is still there. An entry that isn't eligible
  // must have neither.
  it.each<[string, object, boolean]>([
    ['a preview of what will be published', {}, true],
    [
      'a source that will not be published',
      { preview: { result: preview('result'), source: preview('source') } },
      false,
    ],
    ['a preview of another entry', { preview: { result: preview('result').replace('hist_1', 'hist_2') } }, false],
    ['a preview of what can not be published', { eligible: false, expectedSnapshotHash: null }, false],
  ])('with %s', async (_case, more, ok) => {
    const { call } = openGallery({ answer: () => ({ ...eligible, ...more }) });
    expect(await call('history-status', { historyId: 'hist_1' })).toMatchObject({ ok });
  });

  // The server sends the whole submission in the details of its error. Only id, status and version
  // may reach the window, so the title "private" has to disappear.
  it('to a conflict contain the current submission and nothing else', async () => {
    const details = { existingSubmission: { ...submission, title: 'private' } };
    const refuse = () => {
      throw codedError('gallery_active_submission_exists', { status: 409, details });
    };
    expect(await openGallery({ answer: refuse }).call('submit', submit)).toEqual({
      ok: false,
      code: 'gallery_active_submission_exists',
      status: 409,
      details: { existingSubmission: { id: ID, status: 'pending', version: 1 } },
    });
  });

  it('for an account that has signed out are discarded', async () => {
    // The generation rises while the request is running, after the scope was captured. The answer,
    // a number, isn't a valid availability either, so the expected code also shows that the
    // account check takes precedence.
    const gallery = openGallery({ answer: () => (gallery.account.generation += 1) });
    expect(await gallery.call('availability')).toMatchObject({ code: 'auth_account_changed' });
  });
});

describe('images', () => {
  const path = `/api/gallery/items/${ID}/media/result?size=view`;
  const picture = (type = 'IMAGE/PNG; q=1', more: object = {}) =>
    new Response('picture', { headers: { 'content-type': type, ...more } });

  // Each request waits until its entry in `waiting` is called. Of five calls three start;
  // finishing the first lets the fourth start, which proves that a place is given back.
  it('are downloaded three at a time', async () => {
    const waiting: (() => void)[] = [];
    const image = () => new Promise<Response>((resolve) => waiting.push(() => resolve(picture())));
    const { call } = openGallery({ image });
    const calls = Array.from({ length: 5 }, () => call('media', { path }));
    await vi.waitFor(() => expect(waiting).toHaveLength(3));
    waiting[0]?.();
    // The server's type was "IMAGE/PNG; q=1", so the expected value also covers lower case and the
    // removal of parameters.
    expect(await calls[0]).toMatchObject({ ok: true, contentType: 'image/png', bytes: Buffer.from('picture') });
    await vi.waitFor(() => expect(waiting).toHaveLength(4));
  });

  it('are requested once more after a "too many requests" answer', async () => {
    const image = vi.fn(async () => Response.json({ error: 'gallery_rate_limited' }, { status: 429 }));
    // The first request uses the 429 answer, the second gets the picture, and all later ones get
    // 429 again. The first call thus succeeds on its second attempt, and the second call fails
    // after two, which makes four requests.
    image.mockImplementationOnce(image.getMockImplementation() as never).mockResolvedValueOnce(picture() as never);
    const { call } = openGallery({ image });
    expect(await call('media', { path })).toMatchObject({ ok: true });
    expect(await call('media', { path })).toMatchObject({ code: 'gallery_rate_limited', status: 429 });
    expect(image).toHaveBeenCalledTimes(4);
  });

  // The picture that is too large has only a few bytes: the declared `content-length` of 60000000
  // is enough to refuse it. Each response is used by one case only, because a body can be read
  // just once.
  it.each([
    ['of another type', picture('image/gif'), 'gallery_media_type_invalid'],
    ['too large', picture('image/png', { 'content-length': '60000000' }), 'gallery_media_too_large'],
    ['without a byte', new Response('', { headers: { 'content-type': 'image/png' } }), 'gallery_response_invalid'],
  ])('%s are refused', async (_case, response, code) => {
    expect(await openGallery({ image: async () => response }).call('media', { path })).toMatchObject({
      ok: false,
      code,
    });
  });
});
