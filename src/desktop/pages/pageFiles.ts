import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, normalize, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { PAGE_TYPES } from '../contentTypes.ts';
import { answerWithFile } from '../system/fileAnswer.ts';

/** Answers from the folder of the built pages. */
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
  // A player that seeks drops the connection, and nobody is left to be told.
  else await pipeline(body, response).catch(() => response.destroy());
}

/** Null for an address that leaves the folder or can't be read. */
export function pageFilePath(folder: string, address: string): string | null {
  const [path = ''] = address.split(/[?#]/);
  try {
    const file = normalize(join(folder, decodeURIComponent(path.endsWith('/') ? `${path}index.html` : path)));
    return file.startsWith(normalize(folder + sep)) && !file.includes('\0') ? file : null;
  } catch {
    // Not a percent-encoded text.
    return null;
  }
}

/** The build puts a hash of the content into these names, so the content behind a name never changes. */
function isHashed(path: string): boolean {
  return /-[\w-]{8}\.\w+$/.test(path);
}
