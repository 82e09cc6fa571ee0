/**
 * Provides 3D models of furniture to the windows. The list is downloaded once per run. Each model is downloaded and
 * verified when it is first used.
 */
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { Furniture3dCalls, FurnitureModelFailure } from '../../../../shared/channels/furniture3d.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../../bridge/channels.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { httpFetch } from '../../../utils/http.ts';
import { forEachIndependently } from '../../../utils/independentItems.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import {
  type FurnitureManifest,
  type FurnitureModelEntry,
  isManifestVersion,
  MAX_MODEL_BYTES,
  normalizeFurnitureItemId,
  normalizeFurnitureModelManifest,
} from './furnitureManifest.ts';

const PLACE = 'models/furniture-3d';
const DEFAULT_BASE = 'https://models.tarvexbrd.app';
const BASE_SETTINGS = ['FURNITURE_3D_PUBLIC_BASE_URL', 'R2_PUBLIC_URL_BASE', 'R2_PUBLIC_BASE_URL'];
/**
 * URL keeps the square brackets in the hostname of an IPv6 address, so the entry needs them too.
 */
const LOCAL_HOSTS = ['localhost', '127.0.0.1', '[::1]'];
const MANIFEST_LIMITS = { maxBytes: 2 * 1024 * 1024, timeoutMs: 15_000 };
const MODEL_LIMITS = { maxBytes: MAX_MODEL_BYTES, timeoutMs: 60_000 };
const RETRY_AFTER_MS = 60_000;

interface FurnitureModelParts {
  /**
   * A function, so that the folder is looked up at each use. The shared service below is created
   * on import, when the app paths may not be bound yet.
   */
  rootDir?: () => string;
  fetchImpl?: typeof httpFetch;
  env?: Readonly<Record<string, string | undefined>>;
  now?: () => number;
}

export function createFurnitureModelService({
  rootDir = () => files.join(PATHS.MODEL_DIR(), 'furniture-3d'),
  fetchImpl = httpFetch,
  env = process.env,
  now = Date.now,
}: FurnitureModelParts = {}) {
  const manifests = createSingleFlight<FurnitureManifest | null>();
  const models = createSingleFlight<Uint8Array<ArrayBuffer>>();
  // Set only after a successful download. A list read from the disk copy is not held, so a later
  // call tries the network again once the delay has passed.
  let held: FurnitureManifest | null = null;
  // Minus infinity lets the first call through whatever the clock says. With 0, a clock that
  // starts at 0 would hold back the first request for a minute.
  let failedAt = Number.NEGATIVE_INFINITY;
  const copyPath = () => files.join(rootDir(), 'manifest.json');

  async function download(path: string, { maxBytes, timeoutMs }: typeof MODEL_LIMITS, init: RequestInit = {}) {
    const response = await fetchImpl(`${baseAddress(env)}/${PLACE}/${path}`, {
      ...init,
      // Don't follow redirects, because another host could send anything.
      redirect: 'error',
      signal: AbortSignal.timeout(timeoutMs),
    });
    if (!response.ok) {
      // An unread body can keep the connection busy, so it is cancelled before the error is
      // thrown.
      await response.body?.cancel();
      throw new Error(`Furniture 3D request failed: ${response.status}`);
    }
    return readLimited(response, maxBytes);
  }

  async function fetchManifest(): Promise<FurnitureManifest> {
    const document: unknown = JSON.parse(
      new TextDecoder().decode(await download('manifest.json', MANIFEST_LIMITS, { cache: 'no-store' })),
    );
    const manifest = normalizeFurnitureModelManifest(document);
    if (!manifest) throw new Error('Furniture 3D manifest is not valid');
    held = manifest;
    // The copy is for a later start without a connection. If it can't be saved, the models are still shown.
    await files
      .writeFile(copyPath(), JSON.stringify(document))
      .catch((error) => console.warn('[furniture-3d] the list of models could not be kept:', messageOf(error)));
    // Not awaited, so the caller gets the list without waiting for the deletions.
    void removeOldVersions(manifest.version);
    return manifest;
  }

  async function removeOldVersions(current: string): Promise<void> {
    const names = await files.readDir(rootDir()).catch(() => []);
    // The name manifest.json contains a dot and so does not match the version pattern. With v2 as
    // the current version, a folder v1 is removed, while v2 and the saved list stay.
    const old = names.filter((name) => isManifestVersion(name) && name !== current);
    // Leftover files only take up space, and the next run tries to delete them again.
    await forEachIndependently(old, '[furniture-3d] old version not removed:', (name) =>
      files.removeDir(files.join(rootDir(), name)),
    );
  }

  // Tries memory, then the network, then the copy on disk. After a failure at time 0, a call at
  // 59,999 ms goes straight to the copy, and a call at 60,000 ms asks the network again.
  async function loadManifest(): Promise<FurnitureManifest | null> {
    if (held) return held;
    if (now() - failedAt >= RETRY_AFTER_MS) {
      try {
        return await fetchManifest();
      } catch (error) {
        failedAt = now();
        console.warn('[furniture-3d] the list of models could not be read:', messageOf(error));
      }
    }
    const copy = await files.readJson(copyPath()).catch(() => null);
    // The copy holds the document as it was downloaded, so it passes through the same checks. A
    // missing copy ends as null.
    return normalizeFurnitureModelManifest(copy);
  }

  async function loadModel(version: string, entry: FurnitureModelEntry): Promise<Uint8Array<ArrayBuffer>> {
    const path = files.join(rootDir(), version, entry.file);
    // The length is compared first, so the hash is only computed for data of the right size.
    const isWhole = async (bytes: Uint8Array) =>
      bytes.length === entry.bytes && (await sha256Of(bytes)) === entry.sha256;
    const kept = await files.readFile(path).then(
      (bytes) => new Uint8Array(bytes),
      () => null,
    );
    if (kept && (await isWhole(kept))) return kept;
    // The damaged file goes before the download starts. If the download then fails, no file is
    // left under this name.
    if (kept) await files.removeFile(path);
    const bytes = await download(`${version}/${encodeURIComponent(entry.file)}`, MODEL_LIMITS);
    // Checked before writing, so data that does not match the manifest is not stored.
    if (!(await isWhole(bytes))) throw new Error('Furniture 3D model does not match its manifest');
    // The bytes are written under a second name and then renamed, so an interrupted write leaves
    // no partial file under the final name.
    await files.writeFile(`${path}.download`, bytes);
    await files.rename(`${path}.download`, path);
    return bytes;
  }

  const getManifest = () => manifests.run('manifest', loadManifest);

  async function manifest(): Promise<Furniture3dCalls['furniture-3d:manifest']['answer']> {
    const found = await getManifest();
    if (!found) throw codedError('furniture_3d_unavailable', { message: 'Furniture 3D models are not available' });
    // Windows don't need the file names and checksums.
    const items = Object.entries(found.items).map(([id, { size, lamp, sizeMm }]) => [
      id,
      { size, ...(lamp && { lamp }), ...(sizeMm && { sizeMm }) },
    ]);
    return { ok: true, version: found.version, items: Object.fromEntries(items) };
  }

  async function readModel(itemId: unknown): Promise<Furniture3dCalls['furniture-3d:read-model']['answer']> {
    const id = normalizeFurnitureItemId(itemId);
    if (!id) throw codedError('furniture_3d_bad_item', { message: 'Unknown furniture item' });
    const found = await getManifest();
    // Only the list's own entries count, not properties inherited from Object.prototype.
    const entry = found && Object.hasOwn(found.items, id) ? found.items[id] : undefined;
    if (!found || !entry) {
      throw codedError('furniture_3d_no_model', { message: 'This furniture item has no 3D model' });
    }
    const { version } = found;
    // The key is the file and not the item, so items that name the same file in one version share
    // a running download.
    return { ok: true, bytes: await models.run(`${version}/${entry.file}`, () => loadModel(version, entry)) };
  }

  return {
    manifest: () => withFurnitureModelErrors(manifest),
    readModel: (itemId: unknown) => withFurnitureModelErrors(() => readModel(itemId)),
    register(channels: AppChannels): void {
      channels.handle('furniture-3d:manifest', () => withFurnitureModelErrors(manifest));
      channels.handle('furniture-3d:read-model', (request) =>
        withFurnitureModelErrors(() => readModel(request?.itemId)),
      );
    },
  };
}

/**
 * Turns a thrown error into an answer with ok: false, so callers of the service check a value
 * instead of catching. Errors without a code, such as a failed download, get furniture_3d_error.
 */
export async function withFurnitureModelErrors<Answer>(
  task: () => Promise<Answer>,
): Promise<Answer | FurnitureModelFailure> {
  try {
    // The await matters: without it, a rejected promise would leave the function without passing
    // through the catch.
    return await task();
  } catch (error) {
    return { ok: false, code: codeOf(error) ?? 'furniture_3d_error', error: messageOf(error) };
  }
}

function baseAddress(env: Readonly<Record<string, string | undefined>>): string {
  // The first setting that is not blank wins, in the order of the list. If that one is not
  // acceptable, the next is not tried and the call fails.
  const base = BASE_SETTINGS.map((name) => env[name]?.trim()).find(Boolean) ?? DEFAULT_BASE;
  // URL.parse returns null for text that is not an address. Both parts are then undefined, and the
  // check below fails.
  const { protocol, hostname } = URL.parse(base) ?? {};
  const isSafe = protocol === 'https:' || (protocol === 'http:' && LOCAL_HOSTS.includes(hostname ?? ''));
  if (!isSafe) throw new Error('Furniture 3D base url must use https');
  return base.replace(/\/+$/, '');
}

/** Counts the received bytes, because a server may send more than it has declared. */
async function readLimited(response: Response, maxBytes: number): Promise<Uint8Array<ArrayBuffer>> {
  const tooLarge = () => new Error('Furniture 3D file is too large');
  // A missing header gives Number(null) = 0, and an unreadable one gives NaN. Neither is greater
  // than the limit, so the count below decides.
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel();
    throw tooLarge();
  }
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of response.body ?? []) {
    size += part.length;
    // Checked before the part is stored, so the collected parts do not exceed maxBytes. Throwing
    // out of the loop also cancels the stream.
    if (size > maxBytes) throw tooLarge();
    parts.push(part);
  }
  // Buffer.concat may return a view into a larger shared pool. The copy has an ArrayBuffer of its
  // own with exactly these bytes.
  return new Uint8Array(Buffer.concat(parts));
}

export const furnitureModelService = createFurnitureModelService();
