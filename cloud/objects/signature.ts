/**
 * Signs URLs like S3-compatible stores (AWS Signature Version 4 with an unsigned payload). To verify a request, the
 * store signs it again and compares the signatures.
 */
import { createHash, createHmac } from 'node:crypto';
import { isSameText } from '../secrets.ts';

export interface Signer {
  accessKeyId: string;
  secretAccessKey: string;
  region: string;
}

export interface SignedRequest {
  method: string;
  host: string;
  /** Percent-encoded, starts with "/". */
  path: string;
  /** Headers that the client must send unchanged, with lower-case names. Always includes "host". */
  headers: Record<string, string>;
}

export type SignatureCheck = 'valid' | 'expired' | 'invalid';

const ALGORITHM = 'AWS4-HMAC-SHA256';

/** Returns the whole query including the signature. */
export function signQuery(
  signer: Signer,
  request: SignedRequest,
  options: { now: number; expiresSeconds: number; parameters?: Record<string, string> },
): string {
  const date = basicTime(options.now);
  const query = new Map([
    ['X-Amz-Algorithm', ALGORITHM],
    ['X-Amz-Credential', `${signer.accessKeyId}/${scope(signer, date)}`],
    ['X-Amz-Date', date],
    ['X-Amz-Expires', String(options.expiresSeconds)],
    ['X-Amz-SignedHeaders', ['host', ...Object.keys(request.headers)].sort().join(';')],
    ...Object.entries(options.parameters ?? {}),
  ]);
  query.set('X-Amz-Signature', signatureOf(signer, request, query));
  return canonicalQuery(query);
}

/** `headers` are all headers of the request. */
export function checkQuery(
  signer: Signer,
  request: SignedRequest,
  query: URLSearchParams,
  now: number,
): SignatureCheck {
  const parameters = new Map(query);
  const given = parameters.get('X-Amz-Signature') ?? '';
  parameters.delete('X-Amz-Signature');
  const signedHeaders = (parameters.get('X-Amz-SignedHeaders') ?? '').split(';');
  const headers = Object.fromEntries(
    signedHeaders.filter((name) => name !== 'host').map((name) => [name, request.headers[name] ?? '']),
  );
  if (!isSameText(given, signatureOf(signer, { ...request, headers }, parameters))) return 'invalid';
  const signedAt = parseBasicTime(parameters.get('X-Amz-Date') ?? '');
  return now <= signedAt + Number(parameters.get('X-Amz-Expires')) * 1000 ? 'valid' : 'expired';
}

/** Encodes everything except letters, digits and "-", ".", "_", "~", as signatures require. */
export function encodeComponent(text: string): string {
  return encodeURIComponent(text).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`);
}

function signatureOf(signer: Signer, request: SignedRequest, query: Map<string, string>): string {
  const headers: [string, string][] = [...Object.entries(request.headers), ['host', request.host]];
  headers.sort(([one], [other]) => (one < other ? -1 : 1));
  const canonicalRequest = [
    request.method,
    request.path,
    canonicalQuery(query),
    ...headers.map(([name, value]) => `${name}:${value.trim()}`),
    '',
    headers.map(([name]) => name).join(';'),
    'UNSIGNED-PAYLOAD',
  ].join('\n');
  const date = query.get('X-Amz-Date') ?? '';
  const toSign = [ALGORITHM, date, scope(signer, date), createHash('sha256').update(canonicalRequest).digest('hex')];
  const key = [date.slice(0, 8), signer.region, 's3', 'aws4_request'].reduce<string | Buffer>(
    (secret, part) => hmac(secret, part),
    `AWS4${signer.secretAccessKey}`,
  );
  return hmac(key, toSign.join('\n')).toString('hex');
}

function canonicalQuery(query: Map<string, string>): string {
  return [...query]
    .map(([name, value]) => `${encodeComponent(name)}=${encodeComponent(value)}`)
    .sort()
    .join('&');
}

function scope(signer: Signer, date: string): string {
  return `${date.slice(0, 8)}/${signer.region}/s3/aws4_request`;
}

function hmac(key: string | Buffer, text: string): Buffer {
  return createHmac('sha256', key).update(text).digest();
}

function basicTime(time: number): string {
  return new Date(time).toISOString().replace(/[-:]|\.\d+/g, '');
}

function parseBasicTime(text: string): number {
  return Date.parse(text.replace(/^(\d{4})(\d\d)(\d\dT\d\d)(\d\d)/, '$1-$2-$3:$4:'));
}
