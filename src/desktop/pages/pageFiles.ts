import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, normalize, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { PAGE_TYPES } from '../contentTypes.ts';
import { answerWithFile } from '../system/fileAnswer.ts';

/** Serves a file from the folder of built pages. */
export async function answerFromPages(folder: string, request: IncomingMessage, response: ServerResponse) {
  const path = pageFilePath(folder, request.url ?? '/');
  const asked = { method: request.method ?? 'GET', headers: { range: request.headers.range ?? '' } };
  const type = PAGE_TYPES[extname(path ?? '').toLowerCase()] ?? 'application/octet-stream';
  const answer = path ? await answerWithFile(path, asked, type) : { status: 404 };
  response.statusCode = answer.status;
  response.setHeaders(new Headers(answer.headers));
  response.setHeader('Cache-Control', path && isHashed(path) ? 'public, max-age=31536000, immutable' : 'no-cache');
  const { body } = answer;
  if (!body || typeof body === 'string' || body instanceof Uint8Array) response.end(body);
  // Seeking in a video aborts the request. That is not an error, and no client is left to receive one.
  else await pipeline(body, response).catch(() => response.destroy());
}

/** Returns null if the address leads out of the folder or can't be decoded. */
export function pageFilePath(folder: string, address: string): string | null {
  const [path = ''] = address.split(/[?#]/);
  try {
    const file = normalize(join(folder, decodeURIComponent(path.endsWith('/') ? `${path}index.html` : path)));
    return file.startsWith(normalize(folder + sep)) && !file.includes('\0') ? file : null;
  } catch {
    // The address is not valid percent-encoding.
    return null;
  }
}

/** The build adds a hash of the content to these names, so the files can be cached forever. */
function isHashed(path: string): boolean {
  return /-[\w-]{8}\.\w+$/.test(path);
}
