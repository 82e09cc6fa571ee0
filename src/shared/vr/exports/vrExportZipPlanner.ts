/**
 * Plans the files of an offline tour. A page that is opened from disk can load scripts but no other files. Therefore
 * each asset is stored in a script, and the tour itself in the page.
 */
import { isRecord } from '../../records/looseValues.ts';
import { normalizeVrAssetId } from '../vrAssetReferenceModel.ts';
import type { VrExportManifestAsset } from './vrExportManifest.ts';

export const VIEWER_ASSET_SOURCE_PREFIX = 'assets/';
/** The viewer's own files are moved to this folder, so that they don't conflict with the files of the tour. */
export const VIEWER_ASSET_ARCHIVE_PREFIX = 'viewer-assets/';
export const VIEWER_INDEX_ENTRY = 'index.html';
export const EXPORT_CONFIG_ENTRY = 'config.json';
export const VR_CONFIG_GLOBAL_NAME = '__VR_CONFIG__';
/** Maps asset ids to data URIs. The asset scripts add their data to it. */
export const VR_ASSETS_GLOBAL_NAME = '__VR_ASSETS';
export const VR_ASSET_MODE_GLOBAL_NAME = '__VR_ASSET_MODE__';
export const VR_ASSET_MODE_JS_DATA = 'js-data';
export const VR_CONFIG_INLINE_SCRIPT_ID = 'sorn-vr-inline-config';

const SAMPLE_PREFIX = `${VIEWER_ASSET_SOURCE_PREFIX}sample_`;
const CONFIG_SCRIPT_MARK = `id="${VR_CONFIG_INLINE_SCRIPT_ID}"`;

/** Returns null if the name is empty. Throws if it leads out of the archive. */
export function normalizeArchivePath(value: unknown): string | null {
  const path = String(value ?? '')
    .replaceAll('\\', '/')
    .replace(/^[\s/]+/, '')
    .trimEnd();
  if (path === '' || path.includes('\0')) return null;
  if (/^[a-z]:\//i.test(path) || path.split('/').includes('..')) throw new Error(`zip_entry_path_invalid:${path}`);
  return path;
}

/** Returns null for files of the viewer that aren't exported. */
export function mapViewerArchivePath(relativePath: unknown): string | null {
  const path = normalizeArchivePath(relativePath);
  if (path === null || path === EXPORT_CONFIG_ENTRY || path.startsWith(SAMPLE_PREFIX)) return null;
  if (!path.startsWith(VIEWER_ASSET_SOURCE_PREFIX)) return path;
  return VIEWER_ASSET_ARCHIVE_PREFIX + path.slice(VIEWER_ASSET_SOURCE_PREFIX.length);
}

export function buildVrAssetDataEntryPath(assetId: unknown): string {
  // Unpaired surrogates can't be encoded.
  const name = encodeURIComponent(requireAssetId(assetId).toWellFormed());
  return normalizeArchivePath(`${VIEWER_ASSET_SOURCE_PREFIX}${name}.js`) ?? '';
}

export function mapManifestAssetArchivePath(asset: VrExportManifestAsset | string): string {
  const path = normalizeArchivePath(typeof asset === 'string' ? asset : asset.path);
  if (typeof asset !== 'string') return buildVrAssetDataEntryPath(asset.assetId);
  const fileName = path?.split('/').at(-1) ?? '';
  return buildVrAssetDataEntryPath(fileName.replace(/\.[^.]*$/, ''));
}

/** Returns the text before and after the data URI, so that a large video can be streamed. Base64 needs no escaping. */
export function vrAssetDataScriptAround(assetId: unknown): { before: string; after: string } {
  const assets = `window.${VR_ASSETS_GLOBAL_NAME}`;
  return { before: `${assets}=${assets}||{};${assets}[${inlineJson(requireAssetId(assetId))}]="`, after: '";' };
}

export function buildVrAssetDataScript({ assetId, dataUri }: { assetId: unknown; dataUri: string }): string {
  const { before, after } = vrAssetDataScriptAround(assetId);
  const uri = dataUri.trim();
  if (!uri) throw new Error(`vr_export_asset_data_uri_missing:${requireAssetId(assetId)}`);
  return `${before}${inlineJson(uri).slice(1, -1)}${after}`;
}

export function buildInlineVrConfigScript(config: unknown, { assetMode }: { assetMode?: string | null } = {}): string {
  if (!isRecord(config)) return '';
  const mode = assetMode ? `window.${VR_ASSET_MODE_GLOBAL_NAME} = ${inlineJson(assetMode)};` : '';
  return `<script ${CONFIG_SCRIPT_MARK}>window.${VR_CONFIG_GLOBAL_NAME} = ${inlineJson(config)};${mode}</script>`;
}

/** Browsers block module scripts and cross-origin requests of pages that are opened from disk. */
export function stripFileProtocolUnsafeAttributes(html: string): string {
  return html
    .replace(/\s+type\s*=\s*(?:"module"|'module')/gi, '')
    .replace(/\s+crossorigin(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'>]+))?(?=[\s/>])/gi, '');
}

/** Adds "defer" to the scripts, because the tour must be loaded before the viewer starts. */
export function ensureExternalScriptsDefer(html: string): string {
  return html.replace(/<script\b[^>]*>/gi, (tag) => {
    const source = /\s+src\s*=\s*(?=["'][^"']*["']|[^\s"'>])/i;
    if (!source.test(tag)) return tag;
    const isDeferred = /\sdefer(?=[\s=>]|$)/i.test(tag);
    return tag.replace(source, isDeferred ? ' src=' : ' defer src=');
  });
}

export function rewriteViewerIndexHtml(
  html: string,
  { config, assetMode = config ? VR_ASSET_MODE_JS_DATA : null }: { config?: unknown; assetMode?: string | null } = {},
): string {
  const page = ensureExternalScriptsDefer(stripFileProtocolUnsafeAttributes(html)).replace(
    /(["'])\.?\/assets\//g,
    (_, quote: string) => `${quote}./${VIEWER_ASSET_ARCHIVE_PREFIX}`,
  );
  const script = page.includes(CONFIG_SCRIPT_MARK) ? '' : buildInlineVrConfigScript(config, { assetMode });
  return script ? insertScript(page, script) : page;
}

/** Doesn't use `replace`, because the title of a tour could contain "$'", which has a special meaning there. */
function insertScript(page: string, script: string): string {
  const firstScript = page.search(/<script/i);
  if (firstScript >= 0) return `${page.slice(0, firstScript)}${script}\n    ${page.slice(firstScript)}`;
  const bodyEnd = [...page.matchAll(/<\/body>/gi)].at(-1)?.index;
  if (bodyEnd === undefined) return `${page}\n${script}\n`;
  return `${page.slice(0, bodyEnd)}    ${script}\n  ${page.slice(bodyEnd)}`;
}

/** Returns all files of an offline tour without duplicates. */
export function buildVrExportZipEntryList({
  viewerEntries,
  manifestAssets,
}: {
  viewerEntries: readonly string[];
  manifestAssets: readonly (VrExportManifestAsset | string)[];
}): string[] {
  const names = [
    ...viewerEntries.map(mapViewerArchivePath),
    EXPORT_CONFIG_ENTRY,
    ...manifestAssets.map(mapManifestAssetArchivePath),
  ];
  return [...new Set(names.flatMap((name) => normalizeArchivePath(name) ?? []))];
}

function requireAssetId(assetId: unknown): string {
  const id = normalizeVrAssetId(assetId);
  if (!id) throw new Error('vr_export_asset_id_missing');
  return id;
}

const ESCAPES: Readonly<Record<string, string>> = {
  '<': '\\u003C',
  '>': '\\u003E',
  '&': '\\u0026',
  '\u2028': '\\u2028',
  '\u2029': '\\u2029',
};

/** Escapes the JSON so that it can't close the script element. */
function inlineJson(value: unknown): string {
  return JSON.stringify(value).replace(/[<>&\u2028\u2029]/g, (character) => ESCAPES[character] ?? character);
}
