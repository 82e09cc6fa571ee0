import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { SchemeAnswer, SchemeRequest } from '../contract.ts';

const CHUNK_BYTES = 1024 * 1024;

/** First and last byte of the range, both included. */
export interface ByteRange {
  first: number;
  last: number;
}

/** Answers a request with a local file or a range of it. The file is streamed from disk. */
export async function answerWithFile(
  path: string,
  { method, headers }: Pick<SchemeRequest, 'method' | 'headers'>,
  contentType: string,
): Promise<SchemeAnswer> {
  if (method !== 'GET' && method !== 'HEAD') return { status: 405 };
  const file = await stat(path).catch(() => null);
  if (!file?.isFile()) return { status: 404 };

  const common = {
    'Content-Type': contentType,
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
  };
  const range = readByteRange(headers.range, file.size);
  if (range === 'invalid') {
    return { status: 416, headers: { ...common, 'Content-Range': `bytes */${file.size}` } };
  }
  const { first, last } = range ?? { first: 0, last: file.size - 1 };
  const length = last - first + 1;
  return {
    status: range ? 206 : 200,
    headers: {
      ...common,
      'Content-Length': String(length),
      ...(range && { 'Content-Range': `bytes ${first}-${last}/${file.size}` }),
    },
    body:
      method === 'HEAD' || length === 0
        ? null
        : createReadStream(path, { start: first, end: last, highWaterMark: CHUNK_BYTES }),
  };
}

/**
 * Returns null if the whole file must be sent. This includes several ranges and unknown units, which a server may
 * ignore.
 */
export function readByteRange(header: string | undefined, size: number): ByteRange | 'invalid' | null {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? [];
  if (!from && !to) return null;
  const first = from ? Number(from) : Math.max(0, size - Number(to));
  const last = from && to ? Math.min(Number(to), size - 1) : size - 1;
  const positions = [Number(from), Number(to)];
  return positions.every(Number.isSafeInteger) && first <= last && first < size ? { first, last } : 'invalid';
}
