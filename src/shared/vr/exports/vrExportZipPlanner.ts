/**
 * The files of an offline tour, and how they work without a server. A page that is opened from a disk may load scripts
 * but no other files, so every asset is in a script of its own, and the tour itself is in the page.
 */
import { isRecord } from '../../records/looseValues.ts';
import { normalizeVrAssetId } from '../vrAssetReferenceModel.ts';
import type { VrExportManifestAsset } from './vrExportManifest.ts';

export const VIEWER_ASSET_SOURCE_PREFIX = 'assets/';
/** The viewer's own files make room for those of the tour. */
export const VIEWER_ASSET_ARCHIVE_PREFIX = 'viewer-assets/';
export const VIEWER_INDEX_ENTRY = 'index.html';
export const EXPORT_CONFIG_ENTRY = 'config.json';
export const VR_CONFIG_GLOBAL_NAME = '__VR_CONFIG__';
/** Asset id to data URI, filled by the asset scripts. */
export const VR_ASSETS_GLOBAL_NAME = '__VR_ASSETS';
export const VR_ASSET_MODE_GLOBAL_NAME = '__VR_ASSET_MODE__';
export const VR_ASSET_MODE_JS_DATA = 'js-data';
export const VR_CONFIG_INLINE_SCRIPT_ID = 'sorn-vr-inline-config';

const SAMPLE_PREFIX = `${VIEWER_ASSET_SOURCE_PREFIX}sample_`;
const CONFIG_SCRIPT_MARK = `id="${VR_CONFIG_INLINE_SCRIPT_ID}"`;

/** Null for a name that names nothing. Throws for one that leads out of the archive. */
export function normalizeArchivePath(value: unknown): string | null {
  const path = String(value ?? '')
    .replaceAll('\\', '/')
    .replace(/^[\s/]+/, '')
    .trimEnd();
  if (path === '' || path.includes('\0')) return null;
  if (/^[a-z]:\//i.test(path) || path.split('/').includes('..')) throw new Error(`zip_entry_path_invalid:${path}`);
  return path;
}

/** Null for a file of the viewer that stays out of the export. */
export function mapViewerArchivePath(relativePath: unknown): string | null {
  const path = normalizeArchivePath(relativePath);
  if (path === null || path === EXPORT_CONFIG_ENTRY || path.startsWith(SAMPLE_PREFIX)) return null;
  if (!path.startsWith(VIEWER_ASSET_SOURCE_PREFIX)) return path;
  return VIEWER_ASSET_ARCHIVE_PREFIX + path.slice(VIEWER_ASSET_SOURCE_PREFIX.length);
}

export function buildVrAssetDataEntryPath(assetId: unknown): string {
  // Half a character cannot be encoded.
  const name = encodeURIComponent(requireAssetId(assetId).toWellFormed());
  return normalizeArchivePath(`${VIEWER_ASSET_SOURCE_PREFIX}${name}.js`) ?? '';
}

export function mapManifestAssetArchivePath(asset: VrExportManifestAsset | string): string {
  const path = normalizeArchivePath(typeof asset === 'string' ? asset : asset.path);
  if (typeof asset !== 'string') return buildVrAssetDataEntryPath(asset.assetId);
  const fileName = path?.split('/').at(-1) ?? '';
  return buildVrAssetDataEntryPath(fileName.replace(/\.[^.]*$/, ''));
}

/** The text around the data URI, for writers that don't hold a whole video in memory: Base64 needs no escaping. */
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

/** Browsers refuse module scripts and cross-origin requests of a page that is opened from a disk. */
export function stripFileProtocolUnsafeAttributes(html: string): string {
  return html
    .replace(/\s+type\s*=\s*(?:"module"|'module')/gi, '')
    .replace(/\s+crossorigin(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'>]+))?(?=[\s/>])/gi, '');
}

/** The tour must be in the page before the viewer starts. */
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

/** By position and not by `replace`: the title of a tour may contain "$'", which `replace` would expand. */
function insertScript(page: string, script: string): string {
  const firstScript = page.search(/<script/i);
  if (firstScript >= 0) return `${page.slice(0, firstScript)}${script}\n    ${page.slice(firstScript)}`;
  const bodyEnd = [...page.matchAll(/<\/body>/gi)].at(-1)?.index;
  if (bodyEnd === undefined) return `${page}\n${script}\n`;
  return `${page.slice(0, bodyEnd)}    ${script}\n  ${page.slice(bodyEnd)}`;
}

/** Every file of an offline tour, each once. */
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

/** JSON that can't end the script element around it. */
function inlineJson(value: unknown): string {
  return JSON.stringify(value).replace(/[<>&\u2028\u2029]/g, (character) => ESCAPES[character] ?? character);
}
