/** Builds the pages and the main process into one folder. Does nothing if that folder is up to date. */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import react from '@vitejs/plugin-react';
import { build } from 'vite';
import { writeThirdPartyNotices } from './notices.ts';

export const root = resolve(import.meta.dirname, '..');
const SOURCES = ['src', 'server', 'package-lock.json', 'vite.config.ts', 'scripts/build.ts'];
/** The viewer page for exported and published tours. */
export const TOUR_VIEWER_FOLDER = 'dist-vr-viewer';
/** The page for guest links. The server shows it in any browser. */
export const GUEST_BOARD_FOLDER = 'dist-guest-board';
/** These packages contain native binaries, which can't be bundled. */
export const NATIVE_PACKAGES = ['sharp', '@napi-rs/keyring'];
/** The program looks for these next to the folder of its build. */
const SURROUNDINGS = ['package.json', 'node_modules'];
/** Disabled warnings: directives in libraries, and slow builds on a busy computer. */
const CHECKS = { moduleLevelDirective: false, bundlerTimings: false };
/** The program loads these from the bundle's folder at run time, so each needs a file of its own. */
const ENTRIES = {
  main: join(root, 'src/main/index.ts'),
  installer: join(root, 'src/desktop/system/updater/installer.ts'),
  sheetEngine: join(root, 'src/main/services/sheets/files/engine/sheetEngine.ts'),
  layerWorker: join(root, 'src/main/services/layers/engine/layerWorker.ts'),
};

export async function buildProgram(folder = process.env.TARVEXBRD_BUILD_FOLDER ?? join(root, 'dist')): Promise<string> {
  const mark = join(folder, 'built-from');
  const sources = await digest(SOURCES);
  if (existsSync(mark) && (await readFile(mark, 'utf8')) === sources) return folder;
  console.log('Building the program. This takes about a minute.');
  const staging = `${folder}.${process.pid}.building`;
  try {
    await mkdir(staging, { recursive: true });
    await asProduction(() =>
      Promise.all([
        buildPages(join(staging, 'pages')),
        buildMain(join(staging, 'main')),
        buildTourViewer(join(staging, TOUR_VIEWER_FOLDER)),
        buildGuestBoard(join(staging, GUEST_BOARD_FOLDER)),
        writeThirdPartyNotices(join(staging, 'THIRD_PARTY_NOTICES.txt')),
      ]),
    );
    if (!folder.startsWith(root + sep)) await linkSurroundings(staging);
    await writeFile(join(staging, 'built-from'), sources);
    await rm(folder, { recursive: true, force: true });
    await rename(staging, folder);
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
  return folder;
}

/** Links what the program needs into a build folder outside of the checkout. */
async function linkSurroundings(folder: string): Promise<void> {
  for (const name of SURROUNDINGS) await symlink(join(root, name), join(folder, name));
}

/**
 * Builds with NODE_ENV=production. A test run sets it to "test", which would bundle the development builds of
 * libraries.
 */
async function asProduction(work: () => Promise<unknown>): Promise<void> {
  const outer = process.env.NODE_ENV;
  process.env.NODE_ENV = 'production';
  try {
    await work();
  } finally {
    if (outer === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = outer;
  }
}

function buildPages(outDir: string) {
  return build({
    configFile: join(root, 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir, emptyOutDir: true, rolldownOptions: { checks: CHECKS } },
  });
}

/** Builds one classic script, because browsers don't load modules for pages opened from disk. */
export function buildTourViewer(outDir: string) {
  return build({
    configFile: false,
    root: join(root, 'src/renderer/vr/page'),
    base: './',
    publicDir: false,
    logLevel: 'warn',
    plugins: [react()],
    build: {
      outDir,
      emptyOutDir: true,
      cssCodeSplit: false,
      modulePreload: false,
      chunkSizeWarningLimit: 4096,
      rolldownOptions: {
        output: {
          format: 'iife',
          entryFileNames: 'assets/viewer.js',
          assetFileNames: ({ names: [name = ''] }) =>
            name.endsWith('.css') ? 'assets/viewer[extname]' : 'assets/fonts/[name][extname]',
        },
        checks: CHECKS,
      },
    },
  });
}

function buildGuestBoard(outDir: string) {
  return build({
    configFile: false,
    root: join(root, 'src/renderer'),
    // Guest links have paths of their own, so the page must load its scripts and styles by absolute paths.
    base: '/static/board/',
    publicDir: false,
    logLevel: 'warn',
    plugins: [react()],
    build: {
      outDir,
      emptyOutDir: true,
      target: 'es2022',
      modulePreload: { polyfill: false },
      chunkSizeWarningLimit: 4096,
      rolldownOptions: {
        input: join(root, 'src/renderer/guest.html'),
        checks: CHECKS,
      },
    },
    worker: { format: 'es' },
  });
}

function buildMain(outDir: string) {
  return build({
    configFile: false,
    root,
    logLevel: 'warn',
    publicDir: false,
    // Bundle the packages: one file loads faster than hundreds.
    ssr: { noExternal: true, external: NATIVE_PACKAGES },
    build: {
      outDir,
      emptyOutDir: false,
      ssr: true,
      target: 'node24',
      minify: false,
      // The bundles don't refer to their source maps: releases leave them out, developers use them to read reported
      // stacks.
      sourcemap: 'hidden',
      rolldownOptions: {
        input: ENTRIES,
        output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js', keepNames: true },
        checks: CHECKS,
      },
    },
  });
}

/** Hashes names, sizes and modification times instead of contents, which is fast enough for every start. */
async function digest(paths: string[]): Promise<string> {
  const hash = createHash('sha256');
  const add = async (path: string): Promise<void> => {
    const facts = await stat(join(root, path)).catch(() => null);
    if (!facts) return;
    if (!facts.isDirectory()) {
      hash.update(`${path}:${facts.size}:${facts.mtimeMs}\n`);
      return;
    }
    for (const name of (await readdir(join(root, path))).sort()) await add(`${path}/${name}`);
  };
  for (const path of paths) await add(path);
  return hash.digest('hex');
}
