/** The page of a published tour. It uses the same viewer as exported tours, but loads files only when it shows them. */
import { createHash } from 'node:crypto';
import { buildInlineVrConfigScript } from '../../src/shared/vr/exports/vrExportZipPlanner.ts';
import { objectOf, stringOf } from '../../src/shared/vr/values.ts';
import { readPageHtml, TOUR_VIEWER } from './builtFiles.ts';
import { escapeHtml } from './html.ts';

/** `scripts` are the hashes that the content security policy needs to allow the page's inline scripts. */
export async function tourPage(
  generationId: string,
  config: Readonly<Record<string, unknown>>,
): Promise<{ html: string; scripts: string[] }> {
  const viewer = await readPageHtml(TOUR_VIEWER);
  const globals = { __VR_ASSET_BASE__: `./${generationId}/`, __VR_LEAD_URL__: './leads' };
  const assignments = Object.entries(globals).map(([name, value]) => `window.${name}=${JSON.stringify(value)};`);
  const inline = `${buildInlineVrConfigScript(config)}<script>${assignments.join('')}</script>`;
  // Messengers show this title next to a shared link.
  const { viewerTitle } = objectOf(objectOf(config.settings).viewer);
  const title = escapeHtml(stringOf(viewerTitle).trim() || stringOf(config.title));
  const page = viewer
    .replace(/(["'])\.?\/assets\//g, '$1/static/assets/')
    // Pass functions to `replace`: a title may contain "$'", which would be expanded in a string.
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

function digestOf(script: string): string {
  return `'sha256-${createHash('sha256').update(script).digest('base64')}'`;
}
