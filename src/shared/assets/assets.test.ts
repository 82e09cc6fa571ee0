/*
 * Checks the asset helpers with tables of object keys, MIME types and generated bytes. Keys go
 * through the parser in valid and invalid forms and are then narrowed to a wanted id or extension.
 * The image cases give a few leading bytes to the signature checks, and larger blobs to the search
 * for truncated files. Many inputs sit right at a limit, so their exact lengths and offsets
 * matter.
 */
import { expect, it } from 'vitest';
import { extToMime, isAssetExtMimeAllowed, mimeToExt } from './assetMimeUtils.ts';
import { isContentAddressed, parseAssetReadPhysicalKey } from './assetReadPhysicalKey.ts';
import { hasBlobUnstableAppearance } from './imageAppearance.ts';
import { hasImageMagicForMime, imageTypeOf } from './imageSignatures.ts';

/**
 * Must contain "-4b", because a rejected key below is made by replacing it with "-6b".
 */
const USER = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
/**
 * 64 hex digits, the length the key patterns demand. The letter matters too: digits alone would
 * survive `toUpperCase()` unchanged and make a rejected key valid.
 */
const ASSET = 'a1'.repeat(32);

it.each([
  [`users/${USER}/assets/${ASSET}.png`, { userId: USER, organizationId: null, fileExt: 'png' }],
  [`organizations/org_a-B_1/${ASSET}.zip`, { userId: null, organizationId: 'org_a-B_1', fileExt: 'zip' }],
  [`users/${USER}/documents/${ASSET}/0123456789abcdef.pptx`, { userId: USER, organizationId: null, fileExt: 'pptx' }],
  [`file-library/organizations/org_x/${ASSET}.pdf`, { userId: null, organizationId: 'org_x', fileExt: 'pdf' }],
])('reads the object key %s', (key, owner) => {
  const parsed = parseAssetReadPhysicalKey(key, { assetId: ASSET });
  // `r2Key` keeps the "file-library/" prefix, which the parser removes only for matching.
  expect(parsed).toEqual({ assetId: ASSET, r2Key: key, ...owner });
  expect(isContentAddressed(parsed!)).toBe(!key.startsWith('file-library/'));
});

// Each key breaks one rule. For example, the part after the hash needs at least 16 characters and
// "0123456789abcde" has 15, and only one "file-library/" prefix is removed, so a doubled one
// fails.
it.each([
  `users/${USER}/assets/${ASSET}.PNG`,
  `users/${USER}/assets/${ASSET.toUpperCase()}.png`,
  `users/${USER}/assets/${ASSET}.pdf`,
  `users/${USER}/assets/${ASSET}.png\n`,
  `/users/${USER}/assets/${ASSET}.png`,
  `users//${USER}/assets/${ASSET}.png`,
  `users/${USER}/assets/${ASSET}.png?x=1`,
  `file-library/file-library/users/${USER}/assets/${ASSET}.png`,
  `users/${USER.replace('-4b', '-6b')}/assets/${ASSET}.png`,
  `users/../assets/${ASSET}.png`,
  `organizations/org_x/${ASSET}.dwg`,
  `users/${USER}/documents/${ASSET}/0123456789abcde.pdf`,
  `users/${USER}/documents/${ASSET}/_123456789abcdef.pdf`,
  `users/${USER}/documents/${ASSET}/0123456789abcdef.png`,
  null,
])('rejects the object key %j', (key) => expect(parseAssetReadPhysicalKey(key)).toBeNull());

it('accepts only the wanted object', () => {
  const key = `users/${USER}/assets/${ASSET}.jpg`;
  // Extensions are compared literally, so "jpeg" doesn't match a key that ends in "jpg".
  expect(parseAssetReadPhysicalKey(key, { fileExt: 'jpeg' })).toBeNull();
  expect(parseAssetReadPhysicalKey(key, { assetId: 'b'.repeat(64) })).toBeNull();
});

it('maps MIME types to extensions and back', () => {
  // The lookup ignores case but doesn't trim, so " image/jpeg" falls back to "png".
  expect(['image/jpg', 'IMAGE/JPG', ' image/jpeg', 'application/octet-stream', '', null].map(mimeToExt)).toEqual([
    ...['jpg', 'jpg', 'png', 'png', 'png', 'png'],
  ]);
  expect(['.JPEG', 'tiff', 'fbx', 'constructor'].map(extToMime)).toEqual([
    ...['image/jpeg', 'image/png', 'application/octet-stream', 'image/png'],
  ]);
  const pairs = [
    ['glb', 'application/octet-stream'],
    ['tiff', ' Image/PNG '],
    ['png', 'image/jpeg'],
    ['mp4', 'application/octet-stream'],
  ];
  // Here the type is trimmed. "tiff" passes with PNG because unknown extensions map to
  // "image/png"; "mp4" fails because it isn't among the extensions that may be untyped.
  expect(pairs.map(([ext, mime]) => isAssetExtMimeAllowed(ext, mime))).toEqual([true, true, false, false]);
});

/** Creates the start of an AVIF file with the given box size and brands. */
function avif(size: number, ...brands: string[]): Buffer {
  const box = Buffer.alloc(32);
  box.writeUInt32BE(size);
  box.write('ftyp', 4);
  // The first brand is at byte 8 and the next ones at 16, 20 and so on. Bytes 12 to 15 stay zero,
  // because they hold a version and not a brand.
  for (const [index, brand] of brands.entries()) box.write(brand, index === 0 ? 8 : 12 + index * 4);
  return box;
}

// The AVIF sizes test the box limits: 21 leaves a partial brand, 64 exceeds the 32 bytes of the
// buffer, and with 20 the "avif" at byte 20 is already outside the box.
it.each([
  ['image/jpeg', Buffer.from([0xff, 0xd8, 0xff]), true],
  ['image/jpg', Buffer.from([0xff, 0xd8, 0xff]), false],
  ['image/png', Buffer.from([0xff, 0xd8, 0xff]), false],
  ['image/webp', Buffer.from('RIFF....WEBP'), true],
  ['image/avif', avif(24, 'mif1', 'miaf', 'avis'), true],
  ['image/avif', avif(20, 'avif'), true],
  ['image/avif', avif(21, 'avif'), false],
  ['image/avif', avif(64, 'avif'), false],
  ['image/avif', avif(20, 'heic', 'heic', 'avif'), false],
  ['image/svg+xml', Buffer.from('\ufeff \n<?xml version="1.0"?>\n<SVG>'), true],
  ['image/svg+xml', Buffer.from('<!-- --><svg>'), false],
  ['image/svg+xml', Buffer.from('<svgs>'), false],
  ['toString', Buffer.from('x'), false],
])('detects %s by its first bytes', (mimeType, bytes, expected) => {
  expect(hasImageMagicForMime(bytes, mimeType)).toBe(expected);
});

it('trusts the content of an image more than its declared type', () => {
  const jpeg = Buffer.from([0xff, 0xd8, 0xff]);
  expect([imageTypeOf(jpeg, 'image/png'), imageTypeOf(jpeg, '')]).toEqual(['image/jpeg', 'image/jpeg']);
  expect([imageTypeOf(Buffer.from('?'), 'image/heic'), imageTypeOf(Buffer.from('?'), '')]).toEqual([
    'image/heic',
    'image/png',
  ]);
});

/** The header contains "ffd9", the end of a preview. The image data follows. */
const PHOTO_START = 'ffd8ffe10008ffd80000ffd9ffda0002';

// In the photo, the segment at offset 2 has length 8, so the search reaches the image data at
// offset 12, just after the "ffd9" of the preview. The 100,000 bytes of video push the real end
// marker out of the 64 KiB tail and force this second search.
it.each([
  ['a PNG file', '89504e470d0a1a0a', '49454e44ae426082'],
  ['a JPEG file with data of a phone at its end', 'ffd8ffdb', `ffd9${'01'.repeat(40)}`],
  ['a photo with a preview in its header and a video at its end', PHOTO_START, `ffd9${'01'.repeat(100_000)}`],
])('finds out whether %s is truncated', async (_, start, end) => {
  const [head, tail] = [start, end].map((hex) => Uint8Array.from(Buffer.from(hex, 'hex')));
  // Longer than the 64 KiB tail, so that the tail never includes the header and its "ffd9".
  const pixels = new Uint8Array(100_000);
  expect(await hasBlobUnstableAppearance(new Blob([head!, pixels, tail!]))).toBe(false);
  expect(await hasBlobUnstableAppearance(new Blob([head!, pixels]))).toBe(true);
});
