/** The page of a published tour: the same viewer as in exported tours, with files that it loads when it shows them. */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { buildInlineVrConfigScript } from '../../src/shared/vr/exports/vrExportZipPlanner.ts';
import { memberOf, recordOf, textOf } from '../../src/shared/vr/values.ts';
import { escapeHtml } from './html.ts';

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  js: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  woff2: 'font/woff2',
  svg: 'image/svg+xml',
  png: 'image/png',
};

/** `scripts` are the digests that a content security policy needs to let the page's own scripts run. */
export async function tourPage(
  generationId: string,
  config: Readonly<Record<string, unknown>>,
): Promise<{ html: string; scripts: string[] }> {
  const viewer = await readFile(join(viewerFolder(), 'index.html'), 'utf8');
  const globals = { __VR_ASSET_BASE__: `./${generationId}/`, __VR_LEAD_URL__: './leads' };
  const assignments = Object.entries(globals).map(([name, value]) => `window.${name}=${JSON.stringify(value)};`);
  const inline = `${buildInlineVrConfigScript(config)}<script>${assignments.join('')}</script>`;
  // The title that visitors see in the tour; messengers show it beside a shared link.
  const { viewerTitle } = recordOf(recordOf(config.settings).viewer);
  const title = escapeHtml(textOf(viewerTitle).trim() || textOf(config.title));
  const page = viewer
    .replace(/(["'])\.?\/assets\//g, '$1/static/assets/')
    // With functions: a title may contain "$'", which would be expanded.
    .replace(
      /<title>.*?<\/title>/,
      () => `<title>${title}</title><meta property="og:title" content="${title}"><link rel="icon" href="data:,">`,
    );
  const start = page.search(/<script/i);
  return {
    html: page.slice(0, start) + inline + page.slice(start),
    scripts: [...inline.matchAll(/<script[^>]*>(.*?)<\/script>/gs)].map(([, script = '']) => digestOf(script)),
  };
}

/** Null for anything that the viewer doesn't consist of. */
export async function readViewerFile(path: string): Promise<{ bytes: Uint8Array; contentType: string } | null> {
  const folder = viewerFolder();
  const file = resolve(folder, path);
  const contentType = memberOf(CONTENT_TYPES, path.split('.').at(-1) ?? '');
  if (!contentType || !file.startsWith(folder + sep)) return null;
  const bytes = await readFile(file).catch(() => null); // There is no such file.
  return bytes && { bytes, contentType };
}

/** Part of the built program. */
function viewerFolder(): string {
  const { TARVEXBRD_BUILT_PROGRAM, TARVEXBRD_BUILD_FOLDER } = process.env;
  const built = TARVEXBRD_BUILT_PROGRAM ?? TARVEXBRD_BUILD_FOLDER ?? join(import.meta.dirname, '../../dist');
  return resolve(built, 'dist-vr-viewer');
}

function digestOf(script: string): string {
  return `'sha256-${createHash('sha256').update(script).digest('base64')}'`;
}
