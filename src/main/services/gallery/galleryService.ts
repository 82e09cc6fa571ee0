/** The gallery's channels. Their modules are loaded with the first request. */

import type { GalleryCalls, GalleryConflict, GalleryRefusal } from '../../../shared/channels/gallery.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { GALLERY_STATUSES } from '../../../shared/gallery/gallery.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import type { GalleryServerClient } from './galleryServerClient.ts';

type Channel = keyof GalleryCalls;

/** Only codes in this form are passed on, because a newer server may send something else. */
const CODE = /^[a-z][a-z0-9_]{2,63}$/;

/**
 * Holds the promise, not the finished client, so requests that arrive while the module is still
 * loading wait for the same client instead of creating a second one.
 */
let opened: Promise<GalleryServerClient> | null = null;

/** All windows share one client, so that its limits apply to the whole program. */
async function openClient(): Promise<GalleryServerClient> {
  opened ??= import('./galleryServerClient.ts').then(({ createGalleryServerClient }) => createGalleryServerClient());
  return opened;
}

/**
 * `client` is a function that is called for each request, not during registration. That is why
 * registering the channels doesn't load the client's module, and why another source of clients can
 * be passed in.
 */
export const createGalleryService = (client = openClient) => ({
  register(channels: AppChannels): void {
    /**
     * Requests must have exactly these keys. If no keys are listed, the function that builds the server's body
     * validates the request.
     */
    function serve<Name extends Channel>(
      channel: Name,
      keys: readonly string[] | null,
      answer: (client: GalleryServerClient, request: GalleryCalls[Name]['argument']) => Promise<object>,
    ): void {
      // Failures of the key check, of loading the client and of the request itself all end in the
      // `catch`, so the window receives an answer with `ok: false` rather than a rejected call.
      channels.handle(channel, async (request) => {
        try {
          // Both lists are sorted, so the order of the keys doesn't matter: `{ cursor, limit }`
          // matches `['limit', 'cursor']`. A missing or an additional key is refused. For a
          // channel with an empty list, a request of null or undefined passes as well.
          if (
            keys &&
            Object.keys(request ?? {})
              .sort()
              .join() !== [...keys].sort().join()
          ) {
            throw codedError('gallery_request_invalid');
          }
          // The fields of the answer are placed beside `ok`, so each `answer` function must return
          // an object. Single values are therefore wrapped under a name below, as with
          // `availability`.
          return { ok: true, ...(await answer(await client(), request)) } as GalleryCalls[Name]['answer'];
        } catch (error) {
          return refusalOf(error);
        }
      });
    }

    serve('gallery:availability', [], async (gallery) => ({ availability: await gallery.availability() }));
    serve('gallery:history-status', ['historyId'], async (gallery, { historyId }) => ({
      eligibility: await gallery.historyStatus(historyId),
    }));
    serve('gallery:submit', null, (gallery, request) => gallery.submit(request));
    serve('gallery:withdraw', null, (gallery, request) => gallery.withdraw(request));
    serve('gallery:list-own', ['limit', 'cursor'], (gallery, request) => gallery.ownList(request));
    serve('gallery:public-list', ['category', 'limit', 'cursor'], (gallery, request) => gallery.publicList(request));
    serve('gallery:public-detail', ['id'], async (gallery, { id }) => ({ item: await gallery.publicDetail(id) }));
    serve('gallery:like', null, async (gallery, request) => ({ like: await gallery.like(request) }));
    serve('gallery:media', ['path'], (gallery, { path }) => gallery.media(path));
  },
});

export const galleryService = createGalleryService();

/**
 * Turns whatever was thrown into a plain answer. An error without a code, or with one that doesn't
 * match `CODE`, such as `Bad-Gateway`, is reported as `gallery_unavailable`. A status that isn't
 * an integer becomes null.
 */
function refusalOf(error: unknown): GalleryRefusal {
  const { status, details } = recordOf(error);
  const code = codeOf(error) ?? '';
  return {
    ok: false,
    code: CODE.test(code) ? code : 'gallery_unavailable',
    status: Number.isInteger(status) ? (status as number) : null,
    details: detailsOf(details),
  };
}

/** Passes on only known fields of the server's error details. */
function detailsOf(details: unknown): GalleryRefusal['details'] {
  // At most one conflict is passed on, and `existingSubmission` takes precedence. If neither field
  // holds a valid conflict, the result is null.
  const existingSubmission = conflictOf(recordOf(details).existingSubmission);
  if (existingSubmission) return { existingSubmission };
  const current = conflictOf(recordOf(details).current);
  return current && { current };
}

/**
 * Accepts a conflict completely or not at all, and copies just these three fields. The version
 * must be a number of at least 1: 0 is refused, and so is the text `"2"`, because
 * `Number.isInteger` doesn't convert.
 */
function conflictOf(value: unknown): GalleryConflict | null {
  const { id, status, version } = recordOf(value);
  const known = GALLERY_STATUSES.find((word) => word === status);
  if (!textOf(id) || !known || !Number.isInteger(version) || Number(version) < 1) return null;
  return { id: textOf(id), status: known, version: Number(version) };
}
