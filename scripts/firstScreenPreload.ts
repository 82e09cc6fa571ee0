import type { Plugin } from 'vite';

/** Modules that the main window asks for once its first script runs. The browser can fetch and compile them before. */
const FIRST_SCREEN = /\/src\/renderer\/(app\/MainWindow\.tsx|locales\/ko\/(common|auth)\.ts)$/;

/** Names the modules of the first screen in the page, so that they load together with its script and not after it. */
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
