/** Sends gallery requests, each for the account that was signed in when it began. */
import { withDeadline } from '../../../shared/async/deadline.ts';
import { createPermits } from '../../../shared/async/permits.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { GALLERY_MEDIA_MIME_TYPES, type GalleryMediaType } from '../../../shared/gallery/gallery.ts';
import { type AccountGuard, type AccountSessions, createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import { authSessionProvider, userIdOf } from '../../supabase/auth/authSessionProvider.ts';
import { ensureFreshSession } from '../../supabase/auth/sessionRefresh.ts';
import { httpFetch } from '../../utils/http.ts';
import { getBaseUrl, requestJson } from '../ai/server/paidAiServerClient.ts';
import { refusalFrom } from '../ai/server/serverRequestError.ts';
import {
  normalizeAvailability,
  normalizeEligibility,
  normalizeLikeState,
  normalizeOwnList,
  normalizePublicDetail,
  normalizePublicList,
  normalizeSubmissionResult,
} from './galleryAnswers.ts';
import {
  buildLikeRequest,
  buildSubmitBody,
  buildWithdrawRequest,
  GALLERY_AVAILABILITY_PATH,
  GALLERY_SUBMIT_PATH,
  historyStatusPath,
  normalizeMediaPath,
  ownListPath,
  publicDetailPath,
  publicListPath,
} from './galleryRequests.ts';

export const GALLERY_JSON_TIMEOUT_MS = 20_000;
export const GALLERY_MEDIA_TIMEOUT_MS = 60_000;
export const GALLERY_MEDIA_CONCURRENCY = 3;
export const GALLERY_MEDIA_RETRY_DELAY_MS = 1_000;
export const GALLERY_MEDIA_MAX_BYTES = 50 * 1024 * 1024;

/**
 * Defaults for what the client depends on. `given` is spread over them, so a part that is left out
 * of it keeps the value from here.
 */
const PARTS = {
  requestJson,
  getBaseUrl,
  ensureFreshSession,
  fetchImpl: httpFetch,
  accounts: authSessionProvider as AccountSessions,
  mediaRetryDelayMs: GALLERY_MEDIA_RETRY_DELAY_MS,
};

export interface GalleryMedia {
  contentType: GalleryMediaType;
  bytes: Uint8Array;
}

export type GalleryServerClient = ReturnType<typeof createGalleryServerClient>;

export function createGalleryServerClient(given: Partial<typeof PARTS> = {}) {
  const { accounts, ...parts } = { ...PARTS, ...given };
  // Created once per client rather than per call, so the limit of 3 counts the downloads of all
  // callers together. A fourth download waits until one of them ends, whether it succeeded or
  // failed.
  const downloadPermits = createPermits(GALLERY_MEDIA_CONCURRENCY);

  // Call this before the first wait of a request. The guard remembers who is signed in now, and
  // later steps compare against it. Without a user it throws, so no request is sent.
  function requireAccount(): AccountGuard {
    const account = createAccountGuard({ sessions: accounts });
    if (!account.scope.userId) throw codedError('not_authenticated');
    return account;
  }

  // The presence of a body chooses the method: POST with one, GET without. The scope of the same
  // guard is passed along, so the request and the guard refer to one account.
  async function ask(path: string, body?: object): Promise<unknown> {
    const account = requireAccount();
    return account.run(() =>
      parts.requestJson(path, {
        method: body ? 'POST' : 'GET',
        body,
        expectedAccountScope: account.scope,
        timeoutMs: GALLERY_JSON_TIMEOUT_MS,
      }),
    );
  }

  // The path, the account and the base address are checked before a permit is requested, so a call
  // that fails these checks never takes a place in the queue. The account is also fixed here,
  // which lets `fetchImage` notice a change of account that happened while the download was
  // waiting.
  async function media(input: unknown): Promise<GalleryMedia> {
    const path = normalizeMediaPath(input);
    const account = requireAccount();
    const base = parts.getBaseUrl();
    if (!base) throw codedError('gallery_server_not_configured');
    // The timeout starts when the download begins, not while it waits in the queue.
    return downloadPermits.run(() =>
      withDeadline((signal) => fetchWithRetry(base + path, account, signal), {
        ms: GALLERY_MEDIA_TIMEOUT_MS,
        code: 'gallery_request_timeout',
      }),
    );
  }

  // Tries once more, and only after `gallery_rate_limited`. Both attempts and the pause hold one
  // permit and share one deadline: if the first attempt is refused after 10 s, the second starts
  // at about 11 s and has 49 s left.
  async function fetchWithRetry(address: string, account: AccountGuard, signal: AbortSignal): Promise<GalleryMedia> {
    try {
      // Without `await`, a rejection would leave the function directly and the `catch` below would
      // never see it.
      return await fetchImage(address, account, signal);
    } catch (error) {
      if (codeOf(error) !== 'gallery_rate_limited') throw error;
      await new Promise((resume) => setTimeout(resume, parts.mediaRetryDelayMs));
      // The pause itself does not react to the signal, so a deadline that passed meanwhile is
      // noticed here, before another request starts.
      signal.throwIfAborted();
      return fetchImage(address, account, signal);
    }
  }

  async function fetchImage(address: string, account: AccountGuard, signal: AbortSignal): Promise<GalleryMedia> {
    // A failed refresh counts as having no session. The request then ends with an account error
    // instead of being sent without a token.
    const session = await parts.ensureFreshSession().catch(() => null);
    account.assertCurrent();
    // The fresh session may belong to somebody who signed in during the wait. Comparing the user
    // ids keeps one account's download from using another account's token.
    if (!session || userIdOf(session) !== account.scope.userId) throw codedError('auth_account_changed');
    const headers = { authorization: `Bearer ${session.access_token}`, accept: GALLERY_MEDIA_MIME_TYPES.join(', ') };
    const response = await parts.fetchImpl(address, { headers, signal });
    // An error body that is not JSON becomes null, so the refusal is still built from the status.
    if (!response.ok) throw refusalFrom(response.status, await response.json().catch(() => null));
    try {
      const contentType = mediaContentType(response.headers.get('content-type'));
      const bytes = await readImage(response);
      // Reading the body can take long, so the account is compared again before the image is
      // handed out.
      account.assertCurrent();
      return { contentType, bytes };
    } catch (error) {
      // A response that is rejected before its body was read, for example for its type, could
      // otherwise keep its connection busy.
      await response.body?.cancel().catch(() => {}); // The response may already have ended.
      throw error;
    }
  }

  return Object.freeze({
    availability: async () => normalizeAvailability(await ask(GALLERY_AVAILABILITY_PATH)),
    historyStatus: async (historyId: string) =>
      normalizeEligibility(await ask(historyStatusPath(historyId)), historyId),
    submit: async (input: unknown) => normalizeSubmissionResult(await ask(GALLERY_SUBMIT_PATH, buildSubmitBody(input))),
    async withdraw(input: unknown) {
      const { path, body } = buildWithdrawRequest(input);
      return normalizeSubmissionResult(await ask(path, body));
    },
    ownList: async (input: unknown) => normalizeOwnList(await ask(ownListPath(input))),
    publicList: async (input: unknown) => normalizePublicList(await ask(publicListPath(input))),
    publicDetail: async (itemId: string) => normalizePublicDetail(await ask(publicDetailPath(itemId)), itemId),
    async like(input: unknown) {
      const { path, body } = buildLikeRequest(input);
      return normalizeLikeState(await ask(path, body));
    },
    media,
  });
}

function mediaContentType(declared: string | null): GalleryMediaType {
  // Drops parameters and ignores case, so `IMAGE/PNG; charset=binary` is compared as `image/png`.
  const type = (declared ?? '').split(';', 1).join('').trim().toLowerCase();
  const known = GALLERY_MEDIA_MIME_TYPES.find((accepted) => accepted === type);
  if (!known) throw codedError('gallery_media_type_invalid');
  return known;
}

/** Stops as soon as the size limit is exceeded, whatever length the server declared. */
async function readImage(response: Response): Promise<Uint8Array> {
  // This only saves a useless download. A missing header gives 0 and an unreadable one NaN;
  // neither is greater than the limit, so the count below decides.
  if (Number(response.headers.get('content-length')) > GALLERY_MEDIA_MAX_BYTES) throw tooLarge();
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    // Tested before the chunk is kept, so the collected bytes never exceed 52,428,800. An image of
    // exactly that size is accepted.
    if (size > GALLERY_MEDIA_MAX_BYTES) throw tooLarge();
    chunks.push(chunk);
  }
  // A response without a body runs through the loop zero times and is refused here, like one with
  // an empty body.
  if (size === 0) throw codedError('gallery_response_invalid');
  return Buffer.concat(chunks);
}

function tooLarge() {
  return codedError('gallery_media_too_large');
}
