/** Passes each request to the route that handles it. An error in one family doesn't affect the others. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { cleanJsonText } from '../../src/shared/records/cleanText.ts';
import type { ApiAnswer, Cloud, PublicRouteHandler, RouteFamily, RouteHandler } from '../contract.ts';
import { bearerToken, headersOf, isTooDeep, readBody } from '../http/request.ts';
import { Refusal } from './refusal.ts';

interface Route {
  /** The method, followed by the segments of the path. */
  segments: string[];
  /**
   * Routes that need a user are already wrapped by `requireUser`, so `answer` can call both kinds
   * in the same way.
   */
  handle: PublicRouteHandler;
}

/** Large enough for boards and documents, which are sent as JSON. Files go to the object store. */
const MAX_BODY_BYTES = 32 * 1024 * 1024;

/**
 * Routes and socket handlers are collected once, when the API is created. If two families name the
 * same upgrade path, the later one wins, because the map keeps the last value of a key.
 */
export function createApi(families: readonly RouteFamily[], cloud: Cloud) {
  const routes = families.flatMap(routesOf);
  const upgrades = new Map(families.flatMap((family) => Object.entries(family.upgrades ?? {})));

  // The order decides which refusal a client sees. An unknown path gives 404 even if the body is
  // too large or unreadable, because the body is only parsed after the route is found. Parsing
  // also happens before the handler runs, so a broken body gives 400 even without a sign-in, and
  // 401 comes last.
  async function answer(request: IncomingMessage): Promise<ApiAnswer> {
    const method = request.method ?? '';
    const { pathname, searchParams } = addressOf(request);
    const body = await readBody(request, MAX_BODY_BYTES);
    // `GET /api/notes/7` becomes `GET`, `api`, `notes`, `7`. The slice drops the empty string
    // before the first slash.
    const found = findRoute(routes, [method, ...pathname.split('/').slice(1)]);
    if (!found) throw new Refusal(404, 'not_found');
    const headers = headersOf(request);
    const token = bearerToken(headers);
    const user = token ? await cloud.verifyToken(token) : null;
    const { params, handle } = found;
    return handle({ method, path: pathname, params, query: searchParams, headers, body: parseJson(body), user }, cloud);
  }

  return {
    async handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
      // Only refusals become answers here. Any other error rejects the returned promise, and the
      // caller has to handle it.
      const { status = 200, headers = {}, body } = await answer(request).catch(refusalAnswer);
      // Bytes go out unchanged with the headers of the route alone, so the route has to set the
      // content type itself.
      if (body instanceof Uint8Array) return void response.writeHead(status, headers).end(body);
      // The headers of the route come last and can replace the JSON content type.
      response.writeHead(status, { 'content-type': 'application/json', ...headers });
      response.end(body === undefined ? undefined : JSON.stringify(body));
    },

    /** Returns whether a route family handles the socket. */
    handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
      // Matches the exact path, without parameters. If nothing is found, the socket stays
      // untouched and the caller decides what happens to it.
      const handle = upgrades.get(addressOf(request).pathname);
      handle?.(request, socket, head, cloud);
      return handle !== undefined;
    },
  };
}

/**
 * Turns names such as `GET /api/notes/:id` into the segments `GET`, `api`, `notes`, `:id`, the
 * same form that `answer` gives to a request.
 */
function routesOf({ routes, publicRoutes = {} }: RouteFamily): Route[] {
  const signedIn = Object.entries(routes).map(([name, handle]) => [name, requireUser(handle)] as const);
  return [...signedIn, ...Object.entries(publicRoutes)].map(([name, handle]) => {
    const [method = '', path = ''] = name.split(' ');
    return { segments: [method, ...path.split('/').slice(1)], handle };
  });
}

/**
 * Copying `user` into the new request narrows its type, so that a `RouteHandler` can rely on a
 * user being there.
 */
function requireUser(handle: RouteHandler): PublicRouteHandler {
  return (request, cloud) => {
    if (!request.user) throw new Refusal(401, 'not_authenticated');
    return handle({ ...request, user: request.user }, cloud);
  };
}

/** Returns the matching route. Exact paths have priority over paths with parameters. */
function findRoute(routes: readonly Route[], parts: readonly string[]) {
  // The method is compared as the first segment. A parameter needs a segment that isn't empty, so
  // `/api/notes/` doesn't match `/api/notes/:id`.
  const matching = routes.filter(
    ({ segments }) =>
      segments.length === parts.length &&
      segments.every((segment, index) => segment === parts[index] || (isNamed(segment) && parts[index])),
  );
  // If several routes with parameters match, the one registered first is used.
  const route = matching.find(({ segments }) => !segments.some(isNamed)) ?? matching[0];
  if (!route) return null;
  const named = route.segments.flatMap((segment, index) =>
    isNamed(segment) ? [[segment.slice(1), decode(parts[index] ?? '')]] : [],
  );
  return { handle: route.handle, params: Object.fromEntries(named) as Record<string, string> };
}

function isNamed(segment: string): boolean {
  return segment.startsWith(':');
}

function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    // Malformed escapes such as `%zz` make `decodeURIComponent` throw. That is the client's
    // mistake, so it gets status 400 rather than 500.
    throw new Refusal(400, 'path_invalid');
  }
}

function addressOf(request: IncomingMessage): URL {
  // The host only completes the URL for the parser; callers use just the path and the query.
  return new URL(`http://api${request.url}`);
}

function parseJson(body: Buffer | null): unknown {
  // `null` stands for a body over the limit, while an empty body has length 0 and is passed to the
  // route as `null`.
  if (!body) throw new Refusal(413, 'request_too_large');
  if (body.length === 0) return null;
  const json = cleanJsonText(body.toString('utf8'));
  // Depth is checked on the text, before `JSON.parse` builds any nested values.
  if (isTooDeep(json)) throw new Refusal(413, 'request_too_large');
  try {
    return JSON.parse(json);
  } catch {
    throw new Refusal(400, 'request_not_json');
  }
}

/** Converts a refusal to a response. Rethrows other errors, for which the server responds with status 500. */
function refusalAnswer(error: unknown): ApiAnswer {
  if (!(error instanceof Refusal)) throw error;
  return { status: error.status, body: { error: error.code, ...error.details } };
}
