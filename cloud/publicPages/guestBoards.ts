/**
 * Serves boards to guests. The page of a link gets a ticket for one board, and needs it for all further requests: the
 * connection to the board and its pictures.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { type ByteRange, withoutMetadata } from '../../server/shared/mediaMetadata/withoutMetadata.ts';
import {
  GUEST_LINK_PATHS,
  GUEST_ROUTES,
  type GuestBoardMember,
  type GuestPreview,
} from '../../src/shared/board/guestPage.ts';
import { sha256Hex } from '../../src/shared/records/shapes.ts';
import type { AssetObject } from '../api/assets/objects.ts';
import { type Guest, openLink } from '../api/boardLinks/guests.ts';
import { guestAccess } from '../api/collaboration/index.ts';
import { Refusal } from '../api/refusal.ts';
import type { Cloud } from '../contract.ts';
import { bearerToken, headersOf, readBody } from '../http/request.ts';
import { GUEST_BOARD, readBuiltFile, readPageHtml } from './builtFiles.ts';
import { readPreview, shownParts } from './guestPreviews.ts';
import { scaleDown } from './scaleDown.ts';

/**
 * The rest of the path after this prefix is looked up in the build folder of the guest page.
 */
const STATIC_FILES = '/static/board/';
/**
 * Limits the body of the request that opens a link, the only body read here.
 */
const MAX_BODY_BYTES = 8 * 1024;
/** The pictures of a preview are requested right after it. */
const PREVIEW_LIFETIME_MS = 60_000;
/**
 * Bounds the memory for previews; `buildPreview` drops the oldest entries beyond this count.
 */
const MAX_PREVIEWS = 50;

/**
 * The page may run scripts from its own origin only, while inline styles stay allowed.
 * `frame-ancestors` keeps other websites from embedding a board.
 */
const POLICY = [
  "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; font-src 'self' data:",
  "img-src 'self' data: blob:; media-src blob:; connect-src 'self' data: blob:; worker-src 'self' blob:",
  "form-action 'none'; base-uri 'none'; frame-ancestors 'none'",
].join('; ');
/**
 * Spread into all responses written here. Refusals are thrown instead, and the caller turns them
 * into responses with its own headers.
 */
const SAFE_HEADERS = {
  'x-content-type-options': 'nosniff',
  // The URL of the page gives access to the board, so it must not be sent to other websites.
  'referrer-policy': 'no-referrer',
  'x-robots-tag': 'noindex',
};

/**
 * The returned handlers share one map of previews, which lives in the memory of this process.
 * Losing it only costs a rebuild, because `recentPreview` builds whatever it doesn't find.
 */
export function createGuestBoards(cloud: Cloud) {
  /** The latest previews, so that they are not built again for each of their pictures. */
  const sentPreviews = new Map<string, { preview: GuestPreview | null; sentAt: number }>();

  // Returning false means that nothing was written, so the caller can still route the request. A
  // thrown Refusal also leaves the response untouched for the caller to answer.
  async function handleRequest(request: IncomingMessage, response: ServerResponse, visitor: string): Promise<boolean> {
    const { pathname, searchParams } = new URL(`http://pages${request.url}`);
    // A trailing slash leaves one empty string in `more`, which joins to nothing, so both
    // `/x/token` and `/x/token/` match a link path, but `/x/token/more` doesn't.
    const [, first = '', token, ...more] = pathname.split('/');
    const isRead = request.method === 'GET' || request.method === 'HEAD';
    if (pathname === GUEST_ROUTES.open && request.method === 'POST') await open(request, response, visitor);
    else if (pathname.startsWith(GUEST_ROUTES.pictures) && isRead) {
      await sendPicture(request, response, pathname.slice(GUEST_ROUTES.pictures.length), searchParams);
    } else if (pathname.startsWith(GUEST_ROUTES.videos) && isRead) {
      await sendVideo(request, response, pathname.slice(GUEST_ROUTES.videos.length));
    } else if (pathname.startsWith(GUEST_ROUTES.previews) && isRead) {
      await sendPreview(request, response, pathname.slice(GUEST_ROUTES.previews.length));
    } else if (pathname === GUEST_ROUTES.members && isRead) await sendMembers(request, response);
    else if (pathname.startsWith(STATIC_FILES) && isRead) await sendFile(response, pathname.slice(STATIC_FILES.length));
    else if (Object.hasOwn(GUEST_LINK_PATHS, first) && token && !more.join('') && isRead) await sendPage(response);
    else return false;
    return true;
  }

  /** The page is the same for all links. Information about a board is only sent after the access check. */
  async function sendPage(response: ServerResponse): Promise<void> {
    const headers = { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' };
    const html = await readPageHtml(GUEST_BOARD, 'guest.html');
    response.writeHead(200, { ...SAFE_HEADERS, ...headers, 'content-security-policy': POLICY }).end(html);
  }

  async function sendFile(response: ServerResponse, path: string): Promise<void> {
    // Null covers paths that leave the folder, file types without a known content type and files
    // that can't be read. All of them become the same empty 404.
    const file = await readBuiltFile(GUEST_BOARD, path);
    if (!file) return void response.writeHead(404, SAFE_HEADERS).end();
    const headers = { 'content-type': file.contentType, 'cache-control': 'public, max-age=86400' };
    response.writeHead(200, { ...SAFE_HEADERS, ...headers }).end(file.bytes);
  }

  async function open(request: IncomingMessage, response: ServerResponse, visitor: string): Promise<void> {
    const { countOthers, updateCardTitles } = guestAccess(cloud);
    const body = parseJson(await readBody(request, MAX_BODY_BYTES));
    // The body must be parsed first, so that a malformed request ends with a 400 before the link
    // is looked at. Card titles are updated only for an opened link, and before the guest gets the
    // answer.
    const answer = await openLink({ cloud, visitor, countOthers }, body);
    if (answer.status === 'open') await updateCardTitles(answer);
    sendJson(response, answer);
  }

  // Each request for board data passes through here, so a ticket is checked again every time
  // instead of being remembered.
  async function admit(request: IncomingMessage): Promise<Guest> {
    const ticket = bearerToken(headersOf(request));
    const guest = ticket ? await guestAccess(cloud).check(ticket) : null;
    // A missing ticket, an unknown one and a check that answers with a `code` all lead to the same
    // 401, which doesn't tell the guest the reason.
    if (!guest || 'code' in guest) throw new Refusal(401, 'guest_ticket_invalid');
    return guest;
  }

  /** Guests see the pointers of members, so they get their names. Visitors who only view the board don't. */
  async function sendMembers(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { boardId, canvasId, kind } = await admit(request);
    // For other kinds of links the list stays empty. The query then matches no profile, and the
    // answer is an empty array instead of an error.
    const present = kind === 'edit' ? guestAccess(cloud).presentAt(boardId, canvasId) : [];
    const members = await cloud.database.sql<GuestBoardMember & Record<string, unknown>>(
      `select id as "userId", internal.public_name(display_name) as name from public.profiles
       where id = any($1) and internal.public_name(display_name) <> ''`,
      [present.map(({ userId }) => userId)],
    );
    sendJson(response, members);
  }

  async function sendPreview(request: IncomingMessage, response: ServerResponse, documentId: string) {
    // Always builds a new preview, even if a recent one is stored, so a reload shows current
    // content. The stored copy is for the picture requests that follow.
    const preview = await buildPreview(await admit(request), documentId);
    if (!preview) throw new Refusal(404, 'preview_not_found');
    sendJson(response, preview);
  }

  async function buildPreview(guest: Guest, documentId: string): Promise<GuestPreview | null> {
    // Without permission for previews the card type is null, for which `readPreview` returns null.
    // That null is stored like a preview.
    const cardType = guest.showsPreviews ? await guestAccess(cloud).cardTypeOf(guest, documentId) : null;
    const preview = await readPreview(cloud, { boardId: guest.boardId, documentId, cardType });
    const key = previewKey(guest, documentId);
    // Setting an existing key would keep its old place in the map. Deleting it first moves it to
    // the end, so the order of the keys is the order of age.
    sentPreviews.delete(key);
    sentPreviews.set(key, { preview, sentAt: Date.now() });
    // With 51 keys the slice holds just the first, oldest one; with 50 or fewer it is empty.
    for (const oldest of [...sentPreviews.keys()].slice(0, -MAX_PREVIEWS)) sentPreviews.delete(oldest);
    return preview;
  }

  /** `document` names the slides whose preview shows the picture, if it is not on the board itself. */
  async function sendPicture(request: IncomingMessage, response: ServerResponse, id: string, query: URLSearchParams) {
    const guest = await admit(request);
    const documentId = query.get('document');
    // Access is decided before any bytes are read from storage. An undefined result ends in the
    // same 404 as a file that is not an image.
    const object = await findAsset(guest, id, documentId);
    const original = object?.mime_type.startsWith('image/')
      ? await cloud.objects.read(cloud.buckets.assets, object.object_key)
      : null;
    // For slides, the parts come from the preview that was normally just used for the access
    // check. Null stands for a picture on the board itself, which has no crop to respect.
    const parts = documentId ? shownParts(await recentPreview(guest, documentId), id) : null;
    const picture = original && (await scaleDown(original, Number(query.get('size')), parts));
    if (!picture) throw new Refusal(404, 'picture_not_found');
    // Images of slides contain only the parts that the slides show, so a cached one would have gaps after a crop changes.
    const cacheControl = documentId ? 'no-store' : 'private, max-age=3600';
    const headers = { 'content-type': 'image/webp', 'cache-control': cacheControl, vary: 'Authorization' };
    response.writeHead(200, { ...SAFE_HEADERS, ...headers }).end(picture);
  }

  async function sendVideo(request: IncomingMessage, response: ServerResponse, id: string) {
    // Passing null as the document means that only videos on the board itself are found, not those
    // inside of slides.
    const video = await findAsset(await admit(request), id, null);
    if (!video?.mime_type.startsWith('video/')) throw new Refusal(404, 'video_not_found');
    // The headers leave before the stream ends, so a later storage error can't become a 404
    // anymore. The length is the stored size, so the filtered stream has to have exactly as many
    // bytes.
    response.writeHead(200, {
      ...SAFE_HEADERS,
      'content-type': video.mime_type,
      'content-length': video.size_bytes,
      'cache-control': 'private, max-age=3600',
      vary: 'Authorization',
    });
    const { object_key: key, size_bytes: size } = video;
    const stream = (range?: ByteRange) => cloud.objects.stream(cloud.buckets.assets, key, range);
    // Guests could otherwise read where the video was made, often the home of a client.
    await pipeline(withoutMetadata(Number(size), stream), response);
  }

  async function findAsset(guest: Guest, id: string, documentId: string | null): Promise<AssetObject | undefined> {
    const { data: assetId } = sha256Hex.safeParse(id);
    // The format is checked first, so that ids which are not a hash never reach the preview or the
    // database.
    if (!assetId || !(await isPictureShown(guest, assetId, documentId))) return undefined;
    const [object] = await cloud.database.sql<AssetObject>('select * from internal.picture_for_guests($1, $2)', [
      guest.boardId,
      assetId,
    ]);
    return object;
  }

  async function isPictureShown(guest: Guest, assetId: string, documentId: string | null): Promise<boolean> {
    if (!documentId) return guestAccess(cloud).showsPicture(guest, assetId);
    const preview = await recentPreview(guest, documentId);
    // Only slides refer to pictures by id. The preview of an Office file carries its image inline,
    // so it gives access to no asset.
    return preview?.kind === 'slides' && Object.values(preview.images).includes(assetId);
  }

  async function recentPreview(guest: Guest, documentId: string): Promise<GuestPreview | null> {
    const sent = sentPreviews.get(previewKey(guest, documentId));
    const isRecent = sent && Date.now() - sent.sentAt < PREVIEW_LIFETIME_MS;
    // A stored null is returned as well, so a document without a preview is not read again for
    // each picture. An entry that is exactly 60,000 ms old is rebuilt.
    return isRecent ? sent.preview : buildPreview(guest, documentId);
  }

  return {
    /** Returns false if the request is not for a guest page. */
    handleRequest,
    handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
      // The query is cut off before comparing. Upgrades to any other path are closed without an
      // answer.
      if (request.url?.split('?')[0] === GUEST_ROUTES.socket) guestAccess(cloud).accept(request, socket, head);
      else socket.destroy();
    },
  };
}

function sendJson(response: ServerResponse, answer: unknown): void {
  const headers = { 'content-type': 'application/json', 'cache-control': 'no-store' };
  response.writeHead(200, { ...SAFE_HEADERS, ...headers }).end(JSON.stringify(answer));
}

/** One link may show previews, another link to the same board may not. */
function previewKey({ boardId, canvasId, showsPreviews }: Guest, documentId: string): string {
  // A Map compares arrays by identity, so the parts are joined to a string. JSON keeps their
  // borders clear, whatever characters they contain.
  return JSON.stringify([boardId, canvasId, showsPreviews, documentId]);
}

function parseJson(body: Buffer | null): unknown {
  try {
    // A missing or empty body becomes an empty string, which is not valid JSON and therefore gives
    // the 400 too.
    return JSON.parse(body?.toString('utf8') ?? '');
  } catch {
    throw new Refusal(400, 'request_not_json');
  }
}
