/** For tests: a server and an object store in memory, which accept uploads in parts and return files. */
import { createHash } from 'node:crypto';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { PART_BYTES, partCount, partOf } from '../../../../shared/fileLibrary/transferParts.ts';
import type { RequestJson } from '../../ai/server/paidAiServerClient.ts';
import { createLibraryServer, type LibraryAccounts } from './libraryServer.ts';
import type { HttpClient } from './partUploads.ts';

interface Transfer {
  id: string;
  sizeBytes: number;
  checksumSha256: string;
  state: string;
}

const STORE = 'https://bucket.r2.cloudflarestorage.com/';
const USER = '00000000-0000-4000-8000-000000000001';

export function createTestLibrary() {
  const account = { userId: USER, generation: 1, isUsable: true };
  const listeners = new Set<() => void>();
  const accounts: LibraryAccounts = {
    captureAccountScope: () => ({ userId: account.userId, generation: account.generation }),
    isAccountScopeCurrent: (scope) => scope?.generation === account.generation && scope.userId === account.userId,
    isCurrentSessionUsable: () => account.isUsable,
    subscribeSessionChanges(listener) {
      const told = () => listener({ accessToken: null, reason: 'session_assigned', usable: true, userId: USER });
      listeners.add(told);
      return () => listeners.delete(told);
    },
  };
  const transfers = new Map<string, Transfer>();
  /** Keys are "<transfer>/<part>", or the id of the transfer for whole files. */
  const objects = new Map<string, Buffer>();
  const asked: string[] = [];
  const sent: string[] = [];
  const hooks: { beforeAnswer?: (action: string) => void; onPart?: (key: string) => Promise<void> | void } = {};

  const request: RequestJson = async (path, options) => {
    const action = path.replace('/api/board-file-library/transfer/', '');
    const body = options.body as Transfer & { parts: { partNumber: number; contentMd5: string }[] };
    asked.push(action);
    const answer = answerTo(action, body);
    hooks.beforeAnswer?.(action);
    return answer;
  };

  function answerTo(action: string, body: Transfer & { parts: { partNumber: number; contentMd5: string }[] }) {
    if (action === 'active') return { uploads: [] };
    if (action === 'download') {
      const file = objects.get(body.id);
      if (!file) throw codedError('file_library_item_not_found');
      return { url: STORE + body.id, sizeBytes: file.length, checksumSha256: sha256(file) };
    }
    if (action === 'begin' && !transfers.has(body.id)) transfers.set(body.id, { ...body, state: 'uploading' });
    const transfer = transfers.get(body.id);
    if (!transfer) throw codedError('file_library_upload_not_found');
    if (action === 'cancel') transfer.state = 'cancelled';
    if (action === 'parts') {
      return { parts: body.parts.map(({ partNumber, contentMd5 }) => sign(transfer, partNumber, contentMd5)) };
    }
    const stored = Array.from({ length: partCount(transfer.sizeBytes) }, (_, index) => index + 1).flatMap((number) => {
      const part = objects.get(`${transfer.id}/${number}`);
      return part ? [{ partNumber: number, sizeBytes: part.length, etag: 'etag', bytes: part }] : [];
    });
    if (action === 'complete') {
      objects.set(transfer.id, Buffer.concat(stored.map(({ bytes }) => bytes)));
      transfer.state = 'registered';
    }
    const parts = stored.map(({ partNumber, sizeBytes, etag }) => ({ partNumber, sizeBytes, etag }));
    return { ...transfer, partBytes: PART_BYTES, parts };
  }

  function sign({ id, sizeBytes }: Transfer, partNumber: number, contentMd5: string) {
    const size = partOf(sizeBytes, partNumber)?.sizeBytes ?? 0;
    const headers = { 'content-md5': contentMd5, 'content-length': String(size) };
    return { partNumber, sizeBytes: size, url: `${STORE}${id}/${partNumber}`, headers };
  }

  const fetch: HttpClient = async (url, { method, body, headers, signal }) => {
    const key = url.replace(STORE, '');
    if (method !== 'PUT') return new Response(new Uint8Array(objects.get(key) ?? []));
    const blocks: Uint8Array[] = [];
    for await (const block of body as ReadableStream<Uint8Array>) blocks.push(block);
    const bytes = Buffer.concat(blocks);
    signal?.throwIfAborted(); // The upload may have been stopped while its bytes were read.
    const stopped = new Promise<never>((_resolve, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason));
    });
    await Promise.race([hooks.onPart?.(key), stopped]);
    const md5 = createHash('md5').update(bytes).digest('base64');
    if (new Headers(headers).get('content-md5') !== md5) return new Response(null, { status: 400 });
    sent.push(key);
    objects.set(key, bytes);
    return new Response(null);
  };

  return {
    server: createLibraryServer({ accounts, request }),
    fetch,
    objects,
    asked,
    sent,
    hooks,
    userId: USER,
    /** As when the tokens can't be refreshed without a connection. The same user stays signed in. */
    suspendSession(): void {
      account.isUsable = false;
      for (const told of listeners) told();
    },
    restoreSession(): void {
      account.isUsable = true;
      for (const told of listeners) told();
    },
    signOut(): void {
      account.generation += 1;
      for (const told of listeners) told();
    },
  };
}

export function sha256(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}
