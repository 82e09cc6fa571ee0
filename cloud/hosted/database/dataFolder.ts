import { randomUUID } from 'node:crypto';
import { cpSync, existsSync } from 'node:fs';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { PGlite } from '@electric-sql/pglite';
import { renameDurably } from '../../folder.ts';
import { flushFolder } from './durableFiles.ts';

export interface Template {
  /** Says what is in it: a folder of the same name is taken as it is. */
  name: string;
  make(dataFolder: string): Promise<void>;
}

/**
 * Data folders are kept beside the build of Postgres that made them, so that a new build never meets an old one's. Making
 * one takes seconds, copying it a fraction of one.
 */
const TEMPLATES = dirname(createRequire(import.meta.url).resolve('@electric-sql/pglite'));
const OUTDATED_AFTER_MS = 60 * 60 * 1000;

const EMPTY: Template = {
  name: 'data-folder-empty',
  make: async (dataFolder) => (await PGlite.create(dataFolder)).close(),
};

/** Makes the data folder when there is none. It appears whole: a start cut short leaves nothing that looks like one. */
export async function ensureDataFolder(dataFolder: string, template = EMPTY): Promise<void> {
  if (existsSync(dataFolder)) return;
  await mkdir(dirname(dataFolder), { recursive: true });
  const staging = `${dataFolder}.new`;
  await rm(staging, { recursive: true, force: true });
  const kept = join(TEMPLATES, template.name);
  if (!copied(kept, staging)) {
    await rm(staging, { recursive: true, force: true });
    await template.make(staging);
    await keepTemplate(staging, kept);
  }
  await flushFolder(staging);
  await renameDurably(staging, dataFolder);
}

async function keepTemplate(folder: string, template: string): Promise<void> {
  const staging = `${template}.${randomUUID()}`;
  try {
    cpSync(folder, staging, { recursive: true });
    await rename(staging, template);
    await removeOutdated(template);
  } catch {
    // An installed program may not write here, and another start may have been quicker; either costs only time.
    await rm(staging, { recursive: true, force: true }).catch(() => {});
  }
}

/** Whoever changes the schema makes a template with every change. */
async function removeOutdated(template: string): Promise<void> {
  const names = (await readdir(TEMPLATES)).filter((name) => /^data-folder-\w{12}/.test(name));
  for (const path of names.map((name) => join(TEMPLATES, name))) {
    const isOutdated = path !== template && (await stat(path)).mtimeMs < Date.now() - OUTDATED_AFTER_MS;
    if (isOutdated) await rm(path, { recursive: true, force: true });
  }
}

/** A thousand small files: copied one by one in the background they take many times as long. */
function copied(from: string, to: string): boolean {
  try {
    cpSync(from, to, { recursive: true });
    return true;
  } catch {
    return false; // There is none, or another start is just removing it.
  }
}
