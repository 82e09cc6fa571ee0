/**
 * Provides the profile images of users. They are hosted by the sign-in providers. Windows never load them from there:
 * the main process downloads them from known hosts and passes on small copies.
 */
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { createPermits } from '../../../../shared/async/permits.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { loadImageLibrary } from '../../file/assets/images/imageLibrary.ts';
import { fetchExternalImageBuffer } from '../../file/assets/web/externalImageFetchCopyService.ts';

/**
 * Turns the picture addresses of users into small data URLs within a time limit.
 * `resolveProfileCards` picks the usable cards, asks `resolveAvatarDataUrl` for each, a few at a
 * time, and returns what has arrived by the deadline. That function checks the address and shares
 * one cached promise per address, behind which the picture is downloaded and converted. Failures
 * become null on the way and never reach the caller as errors.
 */
export interface ProfileCard {
  userId: string;
  avatarSourceUrl: string | null;
}

/** Returns data URLs by user id. Users whose image did not arrive in time are missing. */
export type ResolveProfileCards = (cards: readonly ProfileCard[]) => Promise<ReadonlyMap<string, string>>;

/** The hosts of Google's and Kakao's profile images. `TARVEXBRD_AVATAR_HOSTS` adds others. */
export const ALLOWED_AVATAR_HOSTS: ReadonlySet<string> = new Set(['lh3.googleusercontent.com', 'k.kakaocdn.net']);
export const MAX_AVATAR_BYTES = 128 * 1024;
export const MAX_AVATARS_PER_RECEIPT = 64;
export const PROFILE_RECEIPT_TIMEOUT_MS = 3_500;

const MAX_CACHE_ENTRIES = 128;
const SUCCESS_TTL_MS = 6 * 60 * 60_000;
const FAILURE_TTL_MS = 60_000;
const FETCH_CONCURRENCY = 4;
const FETCH_TIMEOUT_MS = 3_000;
const AVATAR_EDGE_PX = 96;
const MAX_SOURCE_DIMENSION_PX = 4_096;
const AVATAR_TYPES = ['image/gif', 'image/jpeg', 'image/png', 'image/webp'];

interface CachedAvatar {
  expiresAt: number;
  dataUrl: Promise<string | null>;
}

export function createProfileAvatarDataResolver({
  fetchImage = fetchExternalImageBuffer,
  now = Date.now,
  receiptTimeoutMs = PROFILE_RECEIPT_TIMEOUT_MS,
} = {}) {
  const cache = new Map<string, CachedAvatar>();

  // The cache holds promises, not finished pictures, so callers that ask for the same address
  // during a download wait for that one download.
  function resolveAvatarDataUrl(source: unknown): Promise<string | null> {
    const url = normalizeAvatarSourceUrl(source);
    if (!url) return Promise.resolve(null);
    const held = cache.get(url);
    if (held && held.expiresAt > now()) return held.dataUrl;
    // Setting an existing key would keep its old place in the map. Deleting it first puts the
    // renewed entry at the end, which the eviction below relies on.
    cache.delete(url);
    const entry: CachedAvatar = { expiresAt: now() + SUCCESS_TTL_MS, dataUrl: fetchAvatar(url) };
    cache.set(url, entry);
    // A map is walked in insertion order, so the entries stored longest ago go first. With 128
    // held, a 129th removes one.
    for (const oldest of cache.keys()) {
      if (cache.size <= MAX_CACHE_ENTRIES) break;
      cache.delete(oldest);
    }
    // The entry starts with the long lifetime and is shortened once the download turns out to have
    // failed, so it is tried again after a minute instead of six hours. `fetchAvatar` catches its
    // errors, so this chain needs no handler.
    void entry.dataUrl.then((dataUrl) => {
      if (dataUrl === null) entry.expiresAt = now() + FAILURE_TTL_MS;
    });
    return entry.dataUrl;
  }

  async function fetchAvatar(url: string): Promise<string | null> {
    try {
      const timeouts = { connectTimeoutMs: FETCH_TIMEOUT_MS, totalTimeoutMs: FETCH_TIMEOUT_MS };
      // No redirects are followed, because only the original address was checked against the
      // allowed hosts.
      const image = await fetchImage({ url }, { ...timeouts, maxBytes: MAX_AVATAR_BYTES, maxRedirects: 0 });
      const avatar = await normalizeProfileImage(image.buffer, image.mimeType);
      return avatar && `data:image/webp;base64,${avatar.toString('base64')}`;
    } catch (error) {
      const name = error instanceof Error ? error.name : 'avatar_fetch_failed';
      console.warn('[project-profile] avatar fetch skipped:', { code: codeOf(error) ?? name });
      return null;
    }
  }

  const resolveProfileCards: ResolveProfileCards = async (cards) => {
    // Filtered before cutting, so that users without a usable picture do not take up any of the 64
    // places.
    const wanted = cards
      .filter(({ avatarSourceUrl }) => normalizeAvatarSourceUrl(avatarSourceUrl))
      .slice(0, MAX_AVATARS_PER_RECEIPT);
    const found = new Map<string, string>();
    if (!wanted.length) return found;
    const permits = createPermits(FETCH_CONCURRENCY);
    const all = (signal: AbortSignal) =>
      Promise.all(
        wanted.map((card) =>
          permits.run(async () => {
            // Cards still waiting for a permit after the deadline start no download.
            const dataUrl = signal.aborted ? null : await resolveAvatarDataUrl(card.avatarSourceUrl);
            // Checked again after the await, because the map may already have been returned and
            // must not change in the caller's hands.
            if (dataUrl && !signal.aborted) found.set(card.userId, dataUrl);
          }),
        ),
      );
    // Return the names without images that take longer. Those images are cached for the next list.
    await withDeadline(all, { ms: receiptTimeoutMs, code: 'avatar_timeout' }).catch(() => undefined);
    return found;
  };

  return Object.freeze({ resolveAvatarDataUrl, resolveProfileCards });
}

/** All lists of this process share one cache. */
export const { resolveProfileCards } = createProfileAvatarDataResolver();

/**
 * Returns the address in normalized form, which is also the cache key, so different spellings of
 * one address share an entry. Null means that nothing will be downloaded.
 */
export function normalizeAvatarSourceUrl(value: unknown): string | null {
  const isText = typeof value === 'string' && value.length <= 2_048 && value === value.trim();
  if (!isText || /[\u0000-\u001f\u007f-\u009f]/.test(value)) return null;
  const url = URL.parse(value);
  const isAllowed =
    url?.protocol === 'https:' &&
    isAvatarHost(url.hostname) &&
    !url.username &&
    !url.password &&
    !url.port &&
    !url.hash;
  return isAllowed ? url.href : null;
}

function isAvatarHost(host: string): boolean {
  // Read at every call. Entries must match the host name exactly and are not trimmed, so the list
  // takes commas without spaces.
  const added = process.env.TARVEXBRD_AVATAR_HOSTS?.split(',') ?? [];
  return ALLOWED_AVATAR_HOSTS.has(host) || added.includes(host);
}

/** Returns a small upright square, or null if the data is not a valid profile image. */
export async function normalizeProfileImage(buffer: Buffer, mimeType: string): Promise<Buffer | null> {
  if (!buffer.length || buffer.length > MAX_AVATAR_BYTES || !AVATAR_TYPES.includes(mimeType)) return null;
  const sharp = await loadImageLibrary();
  // `pages: 1` takes just the first frame of an animation. The limit is 4,096 squared, or
  // 16,777,216 pixels.
  const picture = sharp(buffer, { pages: 1, failOn: 'error', limitInputPixels: MAX_SOURCE_DIMENSION_PX ** 2 });
  const { width, height } = await picture.metadata();
  // The pixel limit alone would admit a long strip: 8,000 by 1,000 is only 8 million pixels, but
  // one side is too long.
  if (Math.max(width, height) > MAX_SOURCE_DIMENSION_PX) return null;
  // Orientation is applied before resizing, so the crop fits the upright picture. `cover` fills
  // the square and cuts the rest: 300 by 100 shrinks to 288 by 96, then loses 192 pixels of width.
  const avatar = await picture
    .autoOrient()
    .resize(AVATAR_EDGE_PX, AVATAR_EDGE_PX, { fit: 'cover' })
    .webp({ quality: 82 })
    .toBuffer();
  return avatar.length <= MAX_AVATAR_BYTES ? avatar : null;
}
