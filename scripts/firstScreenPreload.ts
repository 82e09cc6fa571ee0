import type { Plugin } from 'vite';

/** Modules that the main window imports as soon as its first script runs. */
const FIRST_SCREEN = /\/src\/renderer\/(app\/MainWindow\.tsx|locales\/ko\/(common|auth)\.ts)$/;

/** What the built page loads anyway, with its attributes. */
const LOADED = /<(?:script type="module"|link rel="(modulepreload|stylesheet)") crossorigin (?:src|href)="([^"]+)"/g;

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
        const links = [
          ...[...html.matchAll(LOADED)].map(([, kind, address = '']) => preloadLink(address, kind === 'stylesheet')),
          ...wanted.map(({ fileName }) => preloadLink(`./${fileName}`)),
        ];
        return html.replace('<script>', `${links.join('\n    ')}\n    <script>`);
      },
    },
  };
}

function preloadLink(address: string, isStyle = false): string {
  return `<link rel="${isStyle ? 'preload" as="style' : 'modulepreload'}" crossorigin href="${address}">`;
}
