/** Describes requests to the back end without the values that they contain. */
export type BackEndService =
  'postgrest' | 'auth' | 'storage' | 'edge-functions' | 'realtime' | 'supabase-http' | 'unknown';

export interface RequestFacts {
  service: BackEndService;
  method: string;
  /** Method and path without the query. */
  route: string;
  /** The table, or "rpc:" and the name of the procedure. Null for other services. */
  table: string | null;
  /** The selected columns and the names of the query parameters. */
  queryShape: string;
  requestBytes: number;
  startedAt: string;
}

const MAX_LABEL_LENGTH = 180;
const MAX_SHAPE_LENGTH = 120;
const SECRET_PARAMETERS = ['apikey', 'access_token'];

const SERVICE_PATHS: readonly [path: string, service: BackEndService][] = [
  ['/auth/v1/', 'auth'],
  ['/storage/v1/', 'storage'],
  ['/functions/v1/', 'edge-functions'],
  ['/realtime/v1/', 'realtime'],
];

export function describeBackEndRequest(
  input: RequestInfo | URL,
  init: RequestInit | undefined,
  startedAt: number,
): RequestFacts {
  const request = input instanceof Request ? input : null;
  const address = request?.url ?? String(input);
  const url = URL.parse(address);
  const method = (init?.method ?? request?.method ?? 'GET').toUpperCase();
  return {
    method,
    ...(url ? servedBy(url) : { service: 'unknown', table: null }),
    route: shorten(url ? `${method} ${url.pathname}` : `${method} unknown`, MAX_LABEL_LENGTH),
    queryShape: url ? queryShape(url.searchParams) : '',
    requestBytes:
      contentLengthOf(init?.headers) || contentLengthOf(request?.headers) || bodyLength(init?.body, address),
    startedAt: new Date(startedAt).toISOString(),
  };
}

/** Returns the "Content-Length" header, or 0 if it is missing. */
export function contentLengthOf(headers: HeadersInit | undefined): number {
  const length = Math.round(Number(new Headers(headers).get('content-length')));
  return Number.isFinite(length) && length > 0 ? length : 0;
}

function servedBy({ pathname }: URL): Pick<RequestFacts, 'service' | 'table'> {
  const [, first, second] = /\/rest\/v1\/([^/]+)(?:\/([^/]+))?/.exec(pathname) ?? [];
  if (first)
    return { service: 'postgrest', table: first === 'rpc' && second ? `rpc:${decode(second)}` : decode(first) };
  const service = SERVICE_PATHS.find(([path]) => pathname.includes(path))?.[1] ?? 'supabase-http';
  return { service, table: null };
}

function queryShape(query: URLSearchParams): string {
  const names = [...new Set(query.keys())].filter((name) => !SECRET_PARAMETERS.includes(name.toLowerCase())).sort();
  const columns = query.get('select');
  return [
    columns && `select=${shorten(columns, MAX_SHAPE_LENGTH)}`,
    names.length > 0 && `keys=${shorten(names.join(','), MAX_SHAPE_LENGTH)}`,
  ]
    .filter(Boolean)
    .join(' | ');
}

/** Requests without a body are counted with the length of their address. */
function bodyLength(body: BodyInit | null | undefined, address: string): number {
  if (typeof body === 'string') return Buffer.byteLength(body);
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return body.byteLength;
  return Buffer.byteLength(address);
}

function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment; // This is only a label, so the encoded text is good enough.
  }
}

function shorten(text: string, limit: number): string {
  return text.length > limit ? `${text.slice(0, limit - 3)}...` : text;
}
