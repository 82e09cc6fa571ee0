/** The page of a published tour: the same viewer as in exported tours, with files that it loads when it shows them. */
import { createHash } from 'node:crypto';
import { buildInlineVrConfigScript } from '../../src/shared/vr/exports/vrExportZipPlanner.ts';
import { recordOf, textOf } from '../../src/shared/vr/values.ts';
import { readPageHtml, TOUR_VIEWER } from './builtFiles.ts';
import { escapeHtml } from './html.ts';

/** `scripts` are the digests that a content security policy needs to let the page's own scripts run. */
export async function tourPage(
  generationId: string,
  config: Readonly<Record<string, unknown>>,
): Promise<{ html: string; scripts: string[] }> {
  const viewer = await readPageHtml(TOUR_VIEWER);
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

function digestOf(script: string): string {
  return `'sha256-${createHash('sha256').update(script).digest('base64')}'`;
}
