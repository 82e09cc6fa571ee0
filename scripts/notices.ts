/** Collects the licenses of all packages that ship with the program. */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';

const root = resolve(import.meta.dirname, '..');
const LICENCE_FILE = /^(licen[cs]e|notice|copying)/i;

interface LockedPackage {
  version?: string;
  license?: string;
  dev?: boolean;
}

export async function writeThirdPartyNotices(file: string): Promise<void> {
  const lock = JSON.parse(await readFile(join(root, 'package-lock.json'), 'utf8'));
  const shipped = Object.entries<LockedPackage>(lock.packages).filter(([path, { dev }]) => path !== '' && !dev);
  const notices = await Promise.all(shipped.map(([path, locked]) => noticeOf(path, locked)));
  await writeFile(file, notices.filter(Boolean).join(`\n${'-'.repeat(80)}\n\n`));
}

async function noticeOf(path: string, { version, license }: LockedPackage): Promise<string | null> {
  const folder = join(root, path);
  const files = await readdir(folder).catch(() => null); // The lock file also lists packages for other platforms.
  if (!files) return null;
  const texts = await Promise.all(
    files.filter((name) => LICENCE_FILE.test(name)).map((name) => readFile(join(folder, name), 'utf8').catch(() => '')),
  );
  const name = path.slice(path.lastIndexOf('node_modules/') + 'node_modules/'.length);
  return [`${name} ${version ?? ''}  (${license ?? 'see below'})`, '', ...texts].join('\n');
}
