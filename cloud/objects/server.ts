/**
 * HTTP interface of the object store: signed GET requests with ranges, and signed PUT requests whose length and
 * checksums are verified.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { drain, headersOf } from '../http/request.ts';
import type { createAddresses, ObjectRequest } from './addresses.ts';
import type { ObjectFacts, ObjectFiles, StagedFile } from './files.ts';
import type { MissingObjects } from './missingObjects.ts';

export interface ObjectServerOptions {
  files: ObjectFiles;
  addresses: ReturnType<typeof createAddresses>;
  findMissing: MissingObjects['find'];
}

interface Refusal {
  status: number;
  code: string;
}

const REFUSALS = {
  invalid: { status: 403, code: 'SignatureDoesNotMatch' },
  expired: { status: 403, code: 'AccessDenied' },
  missing: { status: 404, code: 'NoSuchKey' },
  taken: { status: 412, code: 'PreconditionFailed' },
  range: { status: 416, code: 'InvalidRange' },
  checksum: { status: 400, code: 'BadDigest' },
  method: { status: 405, code: 'MethodNotAllowed' },
} as const satisfies Record<string, Refusal>;

export function createObjectServer({ files, addresses, findMissing }: ObjectServerOptions) {
  return async function handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const headers = headersOf(request);
    const object = addresses.resolve({ method: request.method ?? '', headers, target: request.url ?? '' });
    if (!object) return refuse(request, response, REFUSALS.missing);
    if (object.access !== 'valid') return refuse(request, response, REFUSALS[object.access]);
    if (request.method === 'GET') return send(object, request, response);
    if (request.method === 'PUT') return receive(object, headers, request, response);
    return refuse(request, response, REFUSALS.method);
  };

  async function send({ bucket, key, disposition }: ObjectRequest, request: IncomingMessage, response: ServerResponse) {
    const facts = (await files.head(bucket, key)) ?? (await findMissing(bucket, key));
    if (!facts) return refuse(request, response, REFUSALS.missing);
    const range = readRange(request.headers.range, facts.size);
    if (range === 'unsatisfiable') {
      response.setHeader('content-range', `bytes */${facts.size}`);
      return refuse(request, response, REFUSALS.range);
    }
    const { start, end } = range ?? { start: 0, end: facts.size - 1 };
    response.writeHead(range ? 206 : 200, {
      ...describe(facts),
      ...(disposition ? { 'content-disposition': disposition } : {}),
      ...(range ? { 'content-range': `bytes ${start}-${end}/${facts.size}` } : {}),
      'content-length': end - start + 1,
    });
    if (facts.size === 0) return void response.end();
    await pipeline(files.open(facts, { start, end }), response);
  }

  async function receive(
    { bucket, key }: ObjectRequest,
    headers: Record<string, string>,
    request: IncomingMessage,
    response: ServerResponse,
  ) {
    const replace = headers['if-none-match'] !== '*';
    if (!replace && (await files.head(bucket, key))) return refuse(request, response, REFUSALS.taken);
    const staged = await files.stage(request);
    if (!matchesChecksums(staged, headers)) {
      await files.discard(staged);
      return refuse(request, response, REFUSALS.checksum);
    }
    const stored = await files.publish(bucket, key, staged, {
      contentType: headers['content-type'] ?? 'application/octet-stream',
      cacheControl: headers['cache-control'],
      replace,
    });
    if (!stored) return refuse(request, response, REFUSALS.taken);
    response.writeHead(200, { etag: `"${stored.sha256}"`, 'content-length': 0 }).end();
  }
}

/** Returns the first and last byte. Null without a range and for unsupported formats, which servers may ignore. */
function readRange(header: string | undefined, size: number): { start: number; end: number } | 'unsatisfiable' | null {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start < size && start <= end ? { start, end } : 'unsatisfiable';
}

function matchesChecksums(staged: StagedFile, headers: Record<string, string>): boolean {
  const sha256 = headers['x-amz-checksum-sha256'];
  const md5 = headers['content-md5'];
  if (sha256 && sha256 !== Buffer.from(staged.sha256, 'hex').toString('base64')) return false;
  return !md5 || md5 === staged.md5;
}

function describe(facts: ObjectFacts): Record<string, string> {
  return {
    'content-type': facts.contentType,
    'accept-ranges': 'bytes',
    etag: `"${facts.sha256}"`,
    'last-modified': facts.storedAt.toUTCString(),
    ...(facts.cacheControl ? { 'cache-control': facts.cacheControl } : {}),
  };
}

/** Reads the whole body first, because a client that is still sending would miss the response. */
async function refuse(request: IncomingMessage, response: ServerResponse, { status, code }: Refusal): Promise<void> {
  await drain(request);
  response.writeHead(status, { 'content-type': 'application/xml' });
  response.end(`<?xml version="1.0" encoding="UTF-8"?>\n<Error><Code>${code}</Code></Error>`);
}
