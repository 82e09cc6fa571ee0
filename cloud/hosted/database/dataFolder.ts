import { randomUUID } from 'node:crypto';
import { cpSync, existsSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { PGlite } from '@electric-sql/pglite';

/**
 * An empty data folder, kept beside the build of Postgres that made it, so that a new build never meets an old one's.
 * Making one takes seconds, copying it a fraction of one.
 */
const TEMPLATE = join(dirname(createRequire(import.meta.url).resolve('@electric-sql/pglite')), 'empty-data-folder');

/** Makes the data folder when there is none. It appears whole: a start cut short leaves nothing that looks like one. */
export async function ensureDataFolder(dataFolder: string, template = TEMPLATE): Promise<void> {
  if (existsSync(dataFolder)) return;
  await mkdir(dirname(dataFolder), { recursive: true });
  const staging = `${dataFolder}.new`;
  await rm(staging, { recursive: true, force: true });
  if (existsSync(template)) {
    copyFolder(template, staging);
  } else {
    await (await PGlite.create(staging)).close();
    await keepTemplate(staging, template);
  }
  await rename(staging, dataFolder);
}

async function keepTemplate(folder: string, template: string) {
  const staging = `${template}.${randomUUID()}`;
  try {
    copyFolder(folder, staging);
    await rename(staging, template);
  } catch {
    // An installed program may not write here, and another start may have been quicker; either costs only time.
    await rm(staging, { recursive: true, force: true }).catch(() => {});
  }
}

/** A thousand small files: copied one by one in the background they take many times as long. */
function copyFolder(from: string, to: string) {
  cpSync(from, to, { recursive: true });
}
