/*
 * Tests which picture addresses are accepted, and how the resolver behaves with slow, failing and
 * repeated downloads. A fake fetch and a fake clock replace the network and the cache's time,
 * while the image conversion is real.
 */
import sharp from 'sharp';
import { beforeAll, expect, it, vi } from 'vitest';
import { createProfileAvatarDataResolver, normalizeAvatarSourceUrl } from './profileCards.ts';

const AT_GOOGLE = 'https://lh3.googleusercontent.com/a/1';
let picture: Buffer<ArrayBuffer>;

beforeAll(async () => {
  // Wide rather than square, so that the 96 by 96 result below proves that the picture is cropped.
  picture = await sharp({ create: { width: 300, height: 100, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
});

// In the second case `:443` disappears, because URL parsing drops the default port of HTTPS; port
// 8443 remains and is refused.
it.each([
  [`${AT_GOOGLE}?s=96`, `${AT_GOOGLE}?s=96`],
  ['https://lh3.googleusercontent.com:443/a/1', AT_GOOGLE],
  ['http://lh3.googleusercontent.com/a/1', null],
  ['https://elsewhere.example/a/1', null],
  ['https://lh3.googleusercontent.com:8443/a/1', null],
  ['https://me@lh3.googleusercontent.com/a/1', null],
  [`${AT_GOOGLE}#x`, null],
  [null, null],
])('for %s, it downloads %s', (source, expected) => {
  expect(normalizeAvatarSourceUrl(source)).toBe(expected);
});

it('returns thumbnails in time, downloads each image once, and retries a failed one after a minute', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const slow = Promise.withResolvers<void>();
  let now = 0;
  const fetchImage = vi.fn(async ({ url }: { url: string }) => {
    if (url.endsWith('/slow')) await slow.promise;
    if (url.endsWith('/gone')) throw new Error('redirected');
    return { buffer: picture, mimeType: 'image/png', sizeBytes: picture.length, finalUrl: url };
  });
  const resolver = createProfileAvatarDataResolver({ fetchImage, now: () => now, receiptTimeoutMs: 1_000 });
  const card = (userId: string, name: string) => ({ userId, avatarSourceUrl: `https://k.kakaocdn.net/${name}` });
  // Four cards but three addresses: `a` and `b` share one, `c` hangs until released, and `d`
  // fails.
  const cards = [card('a', 'same'), card('b', 'same'), card('c', 'slow'), card('d', 'gone')];
  const first = await vi.waitFor(async () => {
    const found = await resolver.resolveProfileCards(cards);
    expect([...found.keys()].sort()).toEqual(['a', 'b']);
    return found;
  });
  const [kind, bytes = ''] = (first.get('a') ?? '').split(',');
  expect(kind).toBe('data:image/webp;base64');
  expect(await sharp(Buffer.from(bytes, 'base64')).metadata()).toMatchObject({ width: 96, height: 96 });

  slow.resolve();
  await vi.waitFor(async () => expect([...(await resolver.resolveProfileCards(cards)).keys()]).toContain('c'));
  // Still three after several calls, since the failure is cached too while the clock stands at 0.
  expect(fetchImage).toHaveBeenCalledTimes(3);
  // Just past the failure's expiry at 60,000. The other pictures are kept for six hours, so only
  // `gone` is fetched again.
  now = 60_001;
  await resolver.resolveProfileCards(cards);
  expect(fetchImage).toHaveBeenCalledTimes(4);
});
