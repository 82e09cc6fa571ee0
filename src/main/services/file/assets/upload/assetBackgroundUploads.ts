/**
 * Uploads that continue after their callers have returned. A request to the server that contains the id of such an
 * image waits for its upload, and repeats a failed upload once. These uploads are kept in memory only.
 */
import { codedError } from '../../../../../shared/errors/codedError.ts';

type Upload = (run: { retry: boolean }) => Promise<unknown>;

interface BackgroundUploadEntry {
  readonly key: string;
  readonly userId: string;
  readonly assetId: string;
  readonly upload: Upload;
  /** The current attempt, which never rejects. */
  promise: Promise<void>;
  /** The error of the last attempt. */
  failed: unknown;
  tries: number;
  retry?: NodeJS.Timeout;
}

const FAILED_CODE = 'asset_background_upload_failed';
const FIRST_RETRY_MS = 15_000;
const LONGEST_RETRY_MS = 600_000;
/** The requests of the upload itself also contain the id, so they must not wait. */
const UPLOAD_ROUTES = ['/api/assets/upload-session/', '/api/team/assets/upload-session/', '/api/account/write-lease/'];

const entries = new Map<string, BackgroundUploadEntry>();

/** If the same image is already being uploaded, that upload continues. A failed one is replaced. */
export function start({ userId, assetId, upload }: { userId: string; assetId: string; upload: Upload }): void {
  if (!userId || !assetId || typeof upload !== 'function') {
    throw new TypeError('asset_background_upload_input_invalid');
  }
  const key = keyOf(userId, assetId);
  const known = entries.get(key);
  if (known && !known.failed) return;
  const entry: BackgroundUploadEntry = {
    key,
    userId,
    assetId,
    upload,
    promise: Promise.resolve(),
    failed: null,
    tries: 0,
  };
  clearTimeout(known?.retry);
  entries.delete(key);
  entries.set(key, entry);
  run(entry);
}

/** Resolves when the image is not being uploaded any more, even if the upload failed. */
export async function idle(userId: string, assetId: string): Promise<void> {
  const entry = entries.get(keyOf(userId, assetId));
  if (entry) await lastRunOf(entry);
}

/** Resolves when the image is uploaded. */
export async function awaitUpload(userId: string, assetId: string): Promise<void> {
  const entry = entries.get(keyOf(userId, assetId));
  if (entry) await settle(entry);
}

/** Call this when the image was uploaded in another way. */
export function done(userId: string, assetId: string): void {
  const key = keyOf(userId, assetId);
  if (entries.get(key)?.failed) entries.delete(key);
}

/** Returns null if the request can be sent immediately. */
export function awaitUploadsIn(path: string, body: unknown, userId: string): Promise<void> | null {
  if (entries.size === 0 || body === null || body === undefined) return null;
  if (UPLOAD_ROUTES.some((route) => path.startsWith(route))) return null;
  const text = textOf(body);
  const named = [...entries.values()].filter((entry) => entry.userId === userId && text.includes(entry.assetId));
  return named.length > 0 ? settleAll(named) : null;
}

export function pendingCount(): number {
  return entries.size;
}

/** Returns whether an upload of any account still needs the local file. */
export function isPending(assetId: string): boolean {
  return [...entries.values()].some((entry) => entry.assetId === assetId);
}

function run(entry: BackgroundUploadEntry): void {
  const retry = entry.tries > 0;
  clearTimeout(entry.retry);
  entry.tries += 1;
  entry.failed = null;
  const current: Promise<void> = new Promise<void>((next) => void setImmediate(next))
    .then(() => entry.upload({ retry }))
    .then(
      () => {
        if (entries.get(entry.key) === entry) entries.delete(entry.key);
      },
      (error: unknown) => {
        if (entry.promise !== current) return;
        entry.failed = error || codedError(FAILED_CODE);
        retryLater(entry);
      },
    );
  entry.promise = current;
}

/**
 * Requests that contain the image retry the upload, too. But boards are saved without such a request, and other computers
 * would lack the image until the next start.
 */
function retryLater(entry: BackgroundUploadEntry): void {
  const delay = Math.min(FIRST_RETRY_MS * 2 ** (entry.tries - 1), LONGEST_RETRY_MS);
  entry.retry = setTimeout(() => {
    if (entry.failed && entries.get(entry.key) === entry) run(entry);
  }, delay).unref();
}

async function settleAll(named: BackgroundUploadEntry[]): Promise<void> {
  for (const entry of named) await settle(entry);
}

async function settle(entry: BackgroundUploadEntry): Promise<void> {
  await lastRunOf(entry);
  if (!entry.failed) return;
  run(entry);
  await lastRunOf(entry);
  if (entry.failed) throw codedError(FAILED_CODE, { cause: entry.failed });
}

/** Repeats the wait, because another caller may have started a new attempt meanwhile. */
async function lastRunOf(entry: BackgroundUploadEntry): Promise<void> {
  let run: Promise<void>;
  do {
    run = entry.promise;
    await run;
  } while (run !== entry.promise);
}

function textOf(body: unknown): string {
  if (typeof body === 'string') return body;
  try {
    return JSON.stringify(body) ?? '';
  } catch {
    return ''; // Such a body can't be sent either, and the request itself reports the error.
  }
}

function keyOf(userId: string, assetId: string): string {
  return `${userId}\n${assetId}`;
}
