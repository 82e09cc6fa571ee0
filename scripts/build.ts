/** Builds the pages and the main process into one folder, unless they are there already and nothing has changed since. */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import react from '@vitejs/plugin-react';
import { build } from 'vite';
import { writeThirdPartyNotices } from './notices.ts';

export const root = resolve(import.meta.dirname, '..');
const SOURCES = ['src', 'server', 'package-lock.json', 'vite.config.ts', 'scripts/build.ts'];
/** The page of exported and published tours, beside the program's own pages. */
export const TOUR_VIEWER_FOLDER = 'dist-vr-viewer';
/** The page behind guest links, which the server shows in any browser. */
export const GUEST_BOARD_FOLDER = 'dist-guest-board';
/** They bring binaries of their own. */
export const NATIVE_PACKAGES = ['sharp', '@napi-rs/keyring'];
/** What the program looks for in the folders around it. */
const SURROUNDINGS = ['package.json', 'node_modules'];
/** Warnings that say nothing about this program: directives of libraries, and a build that is slow on a busy computer. */
const CHECKS = { moduleLevelDirective: false, bundlerTimings: false };
/** Read at run time from the bundle's folder, so they must stay files of their own. */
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

/** For a build that lies outside of the checkout. */
async function linkSurroundings(folder: string): Promise<void> {
  for (const name of SURROUNDINGS) await symlink(join(root, name), join(folder, name));
}

/** A test run has an environment of its own, which would put the development form of every library into the pages. */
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

/** One classic script: a page that is opened from a disk may load no modules. */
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
    // The page's own address names a link, so its files need one that starts at the root.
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
    // One file is read sooner than the hundreds of its packages.
    ssr: { noExternal: true, external: NATIVE_PACKAGES },
    build: {
      outDir,
      emptyOutDir: false,
      ssr: true,
      target: 'node24',
      minify: false,
      // No file refers to its map: releases leave the maps out, and developers keep them to read reported stacks.
      sourcemap: 'hidden',
      rolldownOptions: {
        input: ENTRIES,
        output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js', keepNames: true },
        checks: CHECKS,
      },
    },
  });
}

/** Names, sizes and times of the sources: enough to notice every edit, quick enough to ask at every start. */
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
