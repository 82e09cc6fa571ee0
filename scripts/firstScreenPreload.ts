import type { Plugin, Rolldown } from 'vite';

/** Modules that the main window imports as soon as its first script runs. */
const FIRST_SCREEN = /\/src\/renderer\/(app\/MainWindow\.tsx|locales\/ko\/(common|auth)\.ts)$/;

/** What the built page loads anyway. */
const LOADED = /<(?:script type="module"|link rel="(?:modulepreload|stylesheet)") crossorigin (?:src|href)="([^"]+)"/g;

/**
 * Adds preload links to the page for these modules, and for everything that it loads. They are placed before its inline
 * script: that one waits for the browser process, and all requests behind it would wait, too.
 */
export function firstScreenPreload(): Plugin {
  return {
    name: 'first-screen-preload',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {}, path }) {
        if (!path.endsWith('/index.html')) return html;
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
        const wanted = chunks.filter(({ facadeModuleId }) => facadeModuleId && FIRST_SCREEN.test(facadeModuleId));
        const loaded = [...html.matchAll(LOADED)].map(([, address = '']) => address);
        const links = new Set([...loaded, ...filesOf(wanted, chunks).map((path) => `./${path}`)].map(preloadLink));
        return html.replace('<script>', `${[...links].join('\n    ')}\n    <script>`);
      },
    },
  };
}

/** Returns the files of the chunks, and of all that they import: the browser would only find those after loading them. */
function filesOf(wanted: readonly Rolldown.OutputChunk[], chunks: readonly Rolldown.OutputChunk[]): string[] {
  const files = new Set<string>();
  const add = (chunk: Rolldown.OutputChunk) => {
    if (files.has(chunk.fileName)) return;
    files.add(chunk.fileName);
    for (const path of chunk.viteMetadata?.importedCss ?? []) files.add(path);
    for (const imported of chunks) if (chunk.imports.includes(imported.fileName)) add(imported);
  };
  wanted.forEach(add);
  return [...files];
}

function preloadLink(address: string): string {
  const kind = address.endsWith('.css') ? 'preload" as="style' : 'modulepreload';
  return `<link rel="${kind}" crossorigin href="${address}">`;
}
