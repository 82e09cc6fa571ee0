/*
 * Checks which extension an asset gets from incomplete or contradictory references, and the path
 * and URL built from it.
 */
import { expect, it } from 'vitest';
import { buildStaticVrAssetPath, buildStaticVrAssetUrl, resolveVrAssetExtension } from './vrAssetReferenceModel.ts';

// The `ext` of '.' hides `extension` but contains no usable character, so the file name decides. A
// MIME type with parameters isn't recognized, and the kind decides.
it.each([
  [{ ext: '.JPG' }, 'jpg'],
  [{ extension: 'tar.gz' }, 'targz'],
  [{ ext: '..png' }, 'png'],
  [{ ext: '.', extension: 'png', fileName: 'a.tar.GZ' }, 'gz'],
  [{ fileName: 'a. b', mimeType: 'IMAGE/WebP ' }, 'webp'],
  [{ name: 'a.', type: 'video/mp4; codecs=x', kind: 'info-video' }, 'mp4'],
  [{ mimeType: 'constructor', kind: 'nadir' }, 'png'],
  [{ kind: 'constructor' }, 'jpg'],
  [{}, 'mp3'],
])('the extension of %j is %s', (assetRef, extension) => {
  expect(resolveVrAssetExtension(assetRef, 'audio')).toBe(extension);
});

// Only the URL is percent-encoded. The unpaired surrogate becomes U+FFFD there.
it.each([
  ['vr_asset_1', 'assets/vr_asset_1.jpg', './assets/vr_asset_1.jpg'],
  [{ assetId: ' a b ', fileName: 'clip.MOV' }, 'assets/a b.mov', './assets/a%20b.mov'],
  [{ assetId: 'a\ud83d' }, 'assets/a\ud83d.jpg', './assets/a%EF%BF%BD.jpg'],
  [{ assetId: ' ' }, undefined, undefined],
  [null, undefined, undefined],
])('the path of %j is %s', (assetRef, path, url) => {
  expect(buildStaticVrAssetPath(assetRef)).toBe(path);
  expect(buildStaticVrAssetUrl(assetRef)).toBe(url);
});
