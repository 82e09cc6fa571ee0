/**
 * The server for public pages: published tours, their reports, and messages for paused or expired tours. Everybody can
 * access it, so it never reads a session or changes a page. It also serves the boards behind guest links.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { Refusal } from '../api/refusal.ts';
import { createCodeCheck, readCurrentCode } from '../api/vrPublishing/reportCodes.ts';
import type { Cloud } from '../contract.ts';
import { readBody } from '../http/request.ts';
import { readBuiltFile, TOUR_VIEWER } from './builtFiles.ts';
import { createGuestBoards } from './guestBoards.ts';
import { type Language, languageOf } from './html.ts';
import { createLeadHandler } from './leads.ts';
import { linkPath } from './linkPath.ts';
import { type Notice, noticePage } from './notices.ts';
import { createPageStore, type PageFile, type PublicPage } from './pageStore.ts';
import { codePage, reportPage } from './report.ts';
import { tourPage } from './tourPage.ts';
import { isVisit } from './visits.ts';

/**
 * What the handlers need to know about one request. `handleRequest` builds it once; `visitor` is
 * the remote address of the connection, or empty if that is unknown.
 */
interface Visit {
  request: IncomingMessage;
  response: ServerResponse;
  language: Language;
  visitor: string;
}

/**
 * Applies to leads, the form with the report code and the reset of the statistics.
 */
const MAX_BODY_BYTES = 64 * 1024;
/**
 * The default of `sendHtml`, for notices and reports. Scripts are blocked because no source is
 * listed for them, while the code form can still post to this origin.
 */
const PLAIN_PAGE_POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; base-uri 'none'; frame-ancestors 'none'";
/** Tours may be embedded in other websites, because designers show them on their own. */
const tourPolicy = (scripts: readonly string[]) =>
  [
    `default-src 'none'; script-src 'self' ${scripts.join(' ')}; style-src 'self' 'unsafe-inline'`,
    "img-src 'self' data: blob:; media-src 'self' blob:; font-src 'self' data:; connect-src 'self' data: blob:",
    "form-action 'none'; base-uri 'none'",
  ].join('; ');
/**
 * Other websites see only the origin as the referrer, not the path with the slug of the tour.
 */
const SAFE_HEADERS = { 'x-content-type-options': 'nosniff', 'referrer-policy': 'strict-origin-when-cross-origin' };

/**
 * The store, the code check and the lead handler are created once and shared by all requests, so
 * they must not hold anything that belongs to a single visit.
 */
export function createPublicPages(cloud: Cloud) {
  const store = createPageStore(cloud);
  const requireCode = createCodeCheck(cloud);
  const takeLead = createLeadHandler(cloud);
  const guestBoards = createGuestBoards(cloud);

  /** Returns the message to show instead of the tour, or null if visitors may see it. */
  function noticeFor(page: PublicPage | null): Notice | null {
    if (!page) return 'missing';
    // Comes before the paused check, so a tour that is both expired and paused is reported as
    // expired. The moment of expiry itself already counts as expired.
    if (page.expires_at.getTime() <= cloud.now() || !page.generation_id) return 'expired';
    return page.paused ? 'paused' : null;
  }

  async function showTour(visit: Visit, slug: string): Promise<void> {
    const page = await store.findPage(slug);
    const notice = noticeFor(page);
    // `noticeFor` already covers a missing page and a missing generation. The repeated condition
    // tells the type checker that `generation_id` is set below.
    if (notice || !page?.generation_id) return sendNotice(visit, notice ?? 'missing');
    const { html, scripts } = await tourPage(page.generation_id, await store.readConfig(page.generation_id));
    const { method, headers } = visit.request;
    // The count is awaited before the page is sent, so an error while counting also fails the
    // request.
    if (isVisit({ method, userAgent: headers['user-agent'] })) await store.countVisit(page);
    sendHtml(visit, 200, html, tourPolicy(scripts));
  }

  /** URLs contain the generation, so that visitors can stay in the old version while a new one is published. */
  async function sendFile({ request, response }: Visit, slug: string, generationId: string, path: string) {
    const page = await store.findPage(slug);
    // The generation comes from the URL, so it has to be checked against this page; otherwise a
    // slug could be combined with the generation of another tour.
    const isOpen = page && !noticeFor(page) && (await store.hasGeneration(page, generationId));
    // Other files of a generation, outside of `assets/`, get the same 404 as missing ones.
    const file = isOpen && path.startsWith('assets/') ? await store.findFile(generationId, path) : null;
    if (!file) return void response.writeHead(404, SAFE_HEADERS).end();
    const range = rangeOf(request.headers.range, file);
    // Both ends of a range are included, hence the `+ 1`: bytes 0 to 99 are 100 bytes. Without a
    // usable range, the whole file is sent with status 200.
    response.writeHead(range ? 206 : 200, {
      ...SAFE_HEADERS,
      'content-type': file.contentType,
      // Never let an uploaded file run scripts on this origin, whatever its type is.
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
      'cache-control': 'private, max-age=86400',
      'accept-ranges': 'bytes',
      'content-length': range ? range.end - range.start + 1 : file.size,
      ...(range && { 'content-range': `bytes ${range.start}-${range.end}/${file.size}` }),
    });
    await pipeline(store.read(file, range ?? undefined), response);
  }

  async function receiveLead({ request, response, visitor }: Visit, slug: string): Promise<void> {
    const page = await store.findPage(slug);
    // Leads are accepted only while the tour itself can be seen. The sender gets a JSON refusal
    // here, not a notice page.
    if (!page?.generation_id || noticeFor(page)) throw new Refusal(404, 'not_found');
    const body = parseJson(await readBody(request, MAX_BODY_BYTES));
    await takeLead(page, await store.readConfig(page.generation_id), body, visitor);
    sendJson(response, 200, { ok: true });
  }

  // A page without a current code counts as having no report. `noticeFor` is not asked, so reports
  // stay available for paused and expired tours.
  async function findReport(slug: string): Promise<(PublicPage & { report_code: string }) | null> {
    const page = await store.findPage(slug);
    const code = page && (await readCurrentCode(cloud, page.id));
    return code ? { ...page, report_code: code } : null;
  }

  async function showReport(visit: Visit, slug: string): Promise<void> {
    const { request, language, visitor } = visit;
    const page = await findReport(slug);
    if (!page) return sendNotice(visit, 'missing');
    if (request.method !== 'POST') return sendHtml(visit, 200, codePage(page, language));
    // The form is sent URL-encoded. A missing body gives no fields, and the code is then checked
    // as an empty string.
    const entered = new URLSearchParams((await readBody(request, MAX_BODY_BYTES))?.toString('utf8'));
    try {
      requireCode(page, entered.get('password')?.trim() ?? '', visitor);
    } catch (error) {
      // A refused code shows the form again with a message, instead of the JSON that
      // `handleRequest` would send. Other errors are passed on.
      if (!(error instanceof Refusal)) throw error;
      const problem = error.status === 429 ? 'wait' : 'wrong';
      return sendHtml(visit, error.status, codePage(page, language, problem));
    }
    sendHtml(visit, 200, await reportPage(cloud, page, language));
  }

  async function resetStatistics({ request, response, visitor }: Visit, slug: string): Promise<void> {
    const page = await findReport(slug);
    if (!page) throw new Refusal(404, 'report_not_found');
    // The body `null` is valid JSON but can't be destructured, so it is replaced by an empty
    // object.
    const { password } = (parseJson(await readBody(request, MAX_BODY_BYTES)) ?? {}) as { password?: unknown };
    requireCode(page, String(password), visitor);
    // Reached only if `requireCode` didn't throw. It overwrites the counts of this page and leaves
    // the rest of the row as it is.
    await cloud.database.sql(`update api.vr_publications set visits = '{}' where id = $1`, [page.id]);
    sendJson(response, 200, { ok: true });
  }

  async function route(visit: Visit): Promise<void> {
    const { request, response } = visit;
    const method = request.method ?? '';
    const { pathname } = new URL(`http://pages${request.url}`);
    // The part after the slug decides the route: `/villa` leaves `second` undefined and is
    // redirected, `/villa/` makes it an empty string and shows the tour.
    const [first = '', second, ...rest] = linkPath(pathname).slice(1).split('/');
    const isRead = method === 'GET' || method === 'HEAD';
    if (first === 'static' && second && isRead) {
      const file = await readBuiltFile(TOUR_VIEWER, [second, ...rest].join('/'));
      return file ? sendStatic(response, file) : sendNotice(visit, 'missing');
    }
    if (first === 'report' && second) {
      if (rest.join('/') === 'api/reset-stats' && method === 'POST') return resetStatistics(visit, second);
      // Joining without a separator lets `/report/villa/` through as well as `/report/villa`.
      if (rest.join('') === '' && (isRead || method === 'POST')) return showReport(visit, second);
    } else if (second === undefined && first && isRead) {
      // Without the trailing slash, the relative links of the page would break.
      return void response.writeHead(308, { location: `/${encodeURIComponent(first)}/` }).end();
    } else if (second === '' && isRead) return showTour(visit, first);
    else if (second === 'leads' && rest.length === 0 && method === 'POST') return receiveLead(visit, first);
    else if (second && rest.length > 0 && isRead) return sendFile(visit, first, second, rest.join('/'));
    // Also catches known paths with a method that they don't support.
    return sendNotice(visit, 'missing');
  }

  async function handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const visitor = request.socket.remoteAddress ?? '';
    const visit = { request, response, visitor, language: languageOf(request.headers['accept-language']) };
    // Guest pages go first, and `route` runs only if they return false. Otherwise a link path
    // could be taken for the slug of a tour.
    const answer = async () => (await guestBoards.handleRequest(request, response, visitor)) || route(visit);
    // Refusals from both sides become JSON with their status and code. Anything else is unexpected
    // and left to the caller.
    await answer().catch((error) => {
      if (!(error instanceof Refusal)) throw error;
      sendJson(response, error.status, { ok: false, code: error.code });
    });
  }

  return { handleRequest, handleUpgrade: guestBoards.handleUpgrade };
}

function sendNotice(visit: Visit, notice: Notice): void {
  const { status, html } = noticePage(notice, visit.language);
  sendHtml(visit, status, html);
}

/**
 * Nothing sent through here is stored by browsers, so a tour that was paused or expired shows its
 * notice on the next load.
 */
function sendHtml({ response }: Visit, status: number, html: string, policy = PLAIN_PAGE_POLICY): void {
  response.writeHead(status, {
    ...SAFE_HEADERS,
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': policy,
    'cache-control': 'no-store',
  });
  response.end(html);
}

function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { ...SAFE_HEADERS, 'content-type': 'application/json', 'cache-control': 'no-store' });
  response.end(JSON.stringify(body));
}

/**
 * `no-cache` lets browsers keep the file but makes them ask again before they use it.
 */
function sendStatic(response: ServerResponse, { bytes, contentType }: { bytes: Uint8Array; contentType: string }) {
  response.writeHead(200, { ...SAFE_HEADERS, 'content-type': contentType, 'cache-control': 'no-cache' }).end(bytes);
}

function parseJson(body: Buffer | null): unknown {
  try {
    return JSON.parse(body?.toString('utf8') ?? '');
  } catch {
    throw new Refusal(400, 'request_not_json');
  }
}

/**
 * Returns the first and last byte. Null without a range and for unsupported formats, which servers may ignore. Videos
 * only need this simple format.
 */
function rangeOf(header: string | undefined, { size }: PageFile): { start: number; end: number } | null {
  // Suffix ranges such as `bytes=-500` and lists of ranges don't match and give null.
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(header ?? '') ?? [];
  if (first === undefined) return null;
  const start = Number(first);
  // For a file of 1000 bytes, `bytes=900-` and `bytes=900-5000` both end at 999.
  const end = last ? Math.min(Number(last), size - 1) : size - 1;
  // A start behind the last byte gives null, and so does any range of an empty file, whose end
  // would be -1.
  return start <= end ? { start, end } : null;
}
