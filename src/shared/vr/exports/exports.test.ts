/*
 * Checks how a tour becomes an offline export: first the list of its assets, then the names in the
 * archive, and finally the page and scripts that carry the data. The inputs mix valid values with
 * blank, missing and wrongly typed ones. The generated page script is also executed, since
 * comparing text wouldn't show that it is valid JavaScript.
 */
import { runInNewContext } from 'node:vm';
import { expect, it } from 'vitest';
import { buildVrExportManifest } from './vrExportManifest.ts';
import {
  buildVrAssetDataScript,
  buildVrExportZipEntryList,
  mapManifestAssetArchivePath,
  normalizeArchivePath,
  rewriteViewerIndexHtml,
} from './vrExportZipPlanner.ts';

// 'gone' has no scene and is skipped. Scene b comes first because of `sceneOrder`, and a follows
// although it isn't listed there.
it('lists each file once, with all its uses in the order of the tour', () => {
  const { assets } = buildVrExportManifest({
    sceneOrder: ['gone', 'b'],
    scenes: {
      a: { image: { assetId: ' ' }, individualOptions: [null, { image: { assetId: 'blue', ext: 'WEBP' } }] },
      b: {
        image: { thumbnail: { assetId: 'small' } },
        images: { base: { assetId: ' room ', fileName: '' }, dark: 7 },
        infoHotspots: [{ image: { assetId: 'photo', thumbnail: { assetId: 'unlisted' } }, video: { assetId: 'film' } }],
        nadirPatch: { assetId: 'logo' },
        audioAsset: { assetId: 'song', contentType: 'audio/wav' },
      },
    },
    floorplans: [{}, { image: { assetId: 'room', fileName: 'plan.png', mimeType: 'image/png' } }],
  });
  // The blank id of scene a and the number 7 yield nothing. 'unlisted' is absent because
  // thumbnails of info images aren't collected.
  expect(assets.map(({ path }) => path)).toEqual([
    'assets/small.jpg',
    'assets/room.jpg',
    'assets/photo.jpg',
    'assets/film.mp4',
    'assets/logo.png',
    'assets/song.wav',
    'assets/blue.webp',
  ]);
  expect(assets[0]?.refs).toEqual([{ role: 'thumbnail', path: 'scenes.b.image.thumbnail' }]);
  // The first use fixes the extension: the path stays .jpg although the floor plan is a PNG. The
  // name and MIME type come from the floor plan, since the scene has none.
  expect(assets[1]).toEqual({
    assetId: 'room',
    ext: 'jpg',
    fileName: 'plan.png',
    mimeType: 'image/png',
    path: 'assets/room.jpg',
    refs: [
      { role: 'scene-global', path: 'scenes.b.images.base' },
      { role: 'floorplan', path: 'floorplans.1.image' },
    ],
  });
  // The index is 1, because the null before it still counts.
  expect(assets.at(-1)?.refs[0]?.path).toBe('scenes.a.individualOptions.1.image');
  expect(buildVrExportManifest({ scenes: 7, floorplans: {} })).toEqual({ schemaVersion: 1, assets: [] });
});

it('keeps the files of the viewer separate from those of the tour', () => {
  const viewerEntries = ['index.html', 'assets\\viewer.js', 'assets/sample_a.jpg', 'config.json', 'fonts/a.woff', ''];
  // config.json appears once, after the viewer's files, and the sample is dropped. Both assets
  // become the same script, because the extension isn't part of its name.
  expect(buildVrExportZipEntryList({ viewerEntries, manifestAssets: ['assets/a b.jpg', 'assets/a b.png'] })).toEqual([
    'index.html',
    'viewer-assets/viewer.js',
    'fonts/a.woff',
    'config.json',
    'assets/a%20b.js',
  ]);
  // Nothing is left of ".jpg" once the extension is removed, so there is no id.
  expect(() => mapManifestAssetArchivePath('assets/.jpg')).toThrow('vr_export_asset_id_missing');
});

it('rejects paths that lead out of the archive', () => {
  // "." and double slashes stay as they are; just leading slashes and outer spaces are removed.
  expect([' /a/./b//c ', '', '/', 'a\0'].map(normalizeArchivePath)).toEqual(['a/./b//c', null, null, null]);
  for (const [name, shown] of [
    ['C:\\a', 'C:/a'],
    ['a\\..\\b', 'a/../b'],
  ]) {
    // Backslashes are converted before the check, so the message shows slashes.
    expect(() => normalizeArchivePath(name)).toThrow(`zip_entry_path_invalid:${shown}`);
  }
});

/**
 * Contains both forms of asset paths, "./assets/" and "/assets/".
 */
const PAGE = `<html><head>
    <script type="module" crossorigin src="./assets/viewer.js"></script>
    <link rel="stylesheet" crossorigin href="/assets/viewer.css"></head><body></body></html>`;

it('creates a page that works offline, and escapes a malicious title', () => {
  // Combines patterns that `replace` would expand, a closing script tag, a line separator and a
  // path that looks like an asset of the viewer.
  const title = "Loft $$ $' $& </script><script>alert(1)</script> \u2028 './assets/'";
  const html = rewriteViewerIndexHtml(PAGE, { config: { title } });
  expect(html).toContain('<script defer src="./viewer-assets/viewer.js"></script>');
  expect(html).toContain('<link rel="stylesheet" href="./viewer-assets/viewer.css">');
  // The dot doesn't match U+2028, and the match ends at the first closing tag, so this finds the
  // whole script only if both were escaped.
  const [, script = ''] = /<script id="sorn-vr-inline-config">(.*?)<\/script>/.exec(html) ?? [];
  const window: Record<string, unknown> = {};
  runInNewContext(script, { window });
  // The title has to come back unchanged, including './assets/': paths are rewritten before the
  // script is inserted.
  expect(window).toEqual({ __VR_CONFIG__: { title }, __VR_ASSET_MODE__: 'js-data' });
  expect(html.indexOf(script)).toBeLessThan(html.indexOf('viewer.js'));
  // The second run finds the existing config script and adds no other.
  expect(rewriteViewerIndexHtml(html, { config: {} }).match(/<script/g)).toHaveLength(2);
});

it.each([
  ['<p></p>', '<p></p>\n<script id="sorn-vr-inline-config">window.__VR_CONFIG__ = {};</script>\n'],
  [
    '<body>\n  </body>',
    '<body>\n      <script id="sorn-vr-inline-config">window.__VR_CONFIG__ = {};</script>\n  </body>',
  ],
])('inserts the tour into a page without scripts: %j', (page, expected) => {
  // `assetMode` is null explicitly, because an empty config would otherwise select 'js-data'.
  expect(rewriteViewerIndexHtml(page, { config: {}, assetMode: null })).toBe(expected);
});

it('adds "defer" to each script only once', () => {
  // Covers upper case, spaces around "=" and a value without quotes.
  expect(rewriteViewerIndexHtml("<SCRIPT SRC = a.js></SCRIPT><script defer src='b.js'>")).toBe(
    "<SCRIPT defer src=a.js></SCRIPT><script defer src='b.js'>",
  );
});

it('creates a script that contains the data of an asset', () => {
  // The id and the data URI are both trimmed, and the quote in the id is escaped.
  const script = buildVrAssetDataScript({ assetId: ' a"b ', dataUri: ' data:image/png;base64,AAA= ' });
  expect(script).toBe(
    'window.__VR_ASSETS=window.__VR_ASSETS||{};window.__VR_ASSETS["a\\"b"]="data:image/png;base64,AAA=";',
  );
  expect(() => buildVrAssetDataScript({ assetId: 'a', dataUri: '' })).toThrow('vr_export_asset_data_uri_missing:a');
});
