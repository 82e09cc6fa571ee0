import { posix } from 'node:path';
import type { Plugin, Rolldown } from 'vite';
import auth from '../src/renderer/locales/ko/auth.ts';
import common from '../src/renderer/locales/ko/common.ts';

/** Modules that the main window imports as soon as its first script runs. */
const FIRST_SCREEN = /\/src\/renderer\/(app\/MainWindow\.tsx|locales\/ko\/(common|auth)\.ts)$/;

/** What the built page loads anyway. */
const LOADED = /<(?:script type="module"|link rel="(?:modulepreload|stylesheet)") crossorigin (?:src|href)="([^"]+)"/g;

/** A part of the program's font, and the characters that it contains. */
const FONT_PART = /@font-face{font-family:Pretendard Variable;[^}]*url\(([^)]+)\)[^}]*unicode-range:([^;}]+)/g;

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
        const links = [
          ...new Set([...loaded, ...filesOf(wanted, chunks).map((path) => `./${path}`)].map(preloadLink)),
          ...Object.values(bundle).flatMap((file) =>
            file.type === 'asset' && file.fileName.endsWith('.css')
              ? fontLinks(file.fileName, String(file.source))
              : [],
          ),
        ];
        return html.replace('<script>', `${links.join('\n    ')}\n    <script>`);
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

/** Returns links for the parts of the font that the Korean sign-in screen needs. The page would request them much later. */
function fontLinks(fileName: string, css: string): string[] {
  const needed = [...new Set(JSON.stringify({ auth, common }))].map((character) => character.codePointAt(0) ?? 0);
  const isNeeded = (ranges: string) =>
    ranges.split(',').some((range) => {
      const [first = 0, last = first] = range
        .replace(/U\+/i, '')
        .split('-')
        .map((code) => Number.parseInt(code, 16));
      return needed.some((code) => code >= first && code <= last);
    });
  return [...css.matchAll(FONT_PART)]
    .filter(([, , ranges = '']) => isNeeded(ranges))
    .map(([, address = '']) => posix.join(posix.dirname(fileName), address))
    .map((path) => `<link rel="preload" as="font" type="font/woff2" crossorigin href="./${path}">`);
}
