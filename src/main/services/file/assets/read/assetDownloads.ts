/**
 * Offers whole files to windows as URLs. A photograph of 24 megapixels can have 40 MB, and sending it as a message
 * would block the window for seconds.
 */
import { randomUUID } from 'node:crypto';
import type { Schemes } from '../../../../../desktop/contract.ts';

interface WaitingFile {
  buffer: Uint8Array;
  mimeType: string;
}

const SCHEME = 'tarvexbrd-asset';
/** Windows fetch a file immediately. After this time, the memory is freed in case the window was closed. */
const KEPT_MS = 60_000;

export function createAssetDownloads({ schemes }: { schemes: Pick<Schemes, 'handle' | 'pageAddress'> }) {
  const waiting = new Map<string, WaitingFile>();

  schemes.handle(SCHEME, async ({ url }) => {
    const id = url.slice(`${SCHEME}://`.length);
    const file = waiting.get(id);
    if (!file) return { status: 404 };
    waiting.delete(id);
    const headers = { 'content-type': file.mimeType, 'cache-control': 'no-store' };
    return { status: 200, headers, body: file.buffer };
  });

  return {
    /** The returned URL works only once. */
    offer(file: WaitingFile): string {
      const id = randomUUID();
      waiting.set(id, file);
      setTimeout(() => waiting.delete(id), KEPT_MS).unref();
      return schemes.pageAddress(`${SCHEME}://${id}`);
    },
  };
}
