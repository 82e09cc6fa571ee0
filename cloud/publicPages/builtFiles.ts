/** Reads pages that are part of the built program. Each has its own folder. */
import { readFile } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { memberOf } from '../../src/shared/records/memberOf.ts';

export const TOUR_VIEWER = 'dist-vr-viewer';
export const GUEST_BOARD = 'dist-guest-board';

export interface BuiltFile {
  bytes: Uint8Array;
  contentType: string;
}

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  js: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  woff2: 'font/woff2',
  svg: 'image/svg+xml',
  png: 'image/png',
};

/** Returns null if the file doesn't belong to the page. */
export async function readBuiltFile(page: string, path: string): Promise<BuiltFile | null> {
  const folder = builtFolder(page);
  const file = resolve(folder, path);
  const contentType = memberOf(CONTENT_TYPES, path.split('.').at(-1) ?? '');
  if (!contentType || !file.startsWith(folder + sep)) return null;
  const bytes = await readFile(file).catch(() => null); // The file doesn't exist.
  return bytes && { bytes, contentType };
}

export function readPageHtml(page: string, file = 'index.html'): Promise<string> {
  return readFile(join(builtFolder(page), file), 'utf8');
}

function builtFolder(page: string): string {
  const { TARVEXBRD_BUILT_PROGRAM, TARVEXBRD_BUILD_FOLDER } = process.env;
  const built = TARVEXBRD_BUILT_PROGRAM ?? TARVEXBRD_BUILD_FOLDER ?? join(import.meta.dirname, '../../dist');
  return resolve(built, page);
}
