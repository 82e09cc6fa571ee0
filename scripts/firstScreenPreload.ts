import type { Plugin } from 'vite';

/** Modules that the main window imports as soon as its first script runs. */
const FIRST_SCREEN = /\/src\/renderer\/(app\/MainWindow\.tsx|locales\/ko\/(common|auth)\.ts)$/;

/**
 * Adds preload links for these modules to the page, so that the browser fetches them together with the first script.
 */
export function firstScreenPreload(): Plugin {
  return {
    name: 'first-screen-preload',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(_html, { bundle = {}, path }) {
        if (!path.endsWith('/index.html')) return [];
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
        const wanted = chunks.filter(({ facadeModuleId }) => facadeModuleId && FIRST_SCREEN.test(facadeModuleId));
        return wanted.map(({ fileName }) => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', crossorigin: true, href: `./${fileName}` },
          injectTo: 'head',
        }));
      },
    },
  };
}
