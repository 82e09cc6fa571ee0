import { randomUUID } from 'node:crypto';
import { cpSync, existsSync } from 'node:fs';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { PGlite } from '@electric-sql/pglite';
import { renameDurably } from '../../folder.ts';
import { flushFolder } from './durableFiles.ts';

export interface Template {
  /** Identifies the content. An existing template with the same name is reused. */
  name: string;
  make(dataFolder: string): Promise<void>;
}

/**
 * Templates of data folders are stored next to the Postgres build that created them, so that a new build never opens an
 * old template. Creating a data folder takes seconds, copying one takes a fraction of a second.
 */
const TEMPLATES = dirname(createRequire(import.meta.url).resolve('@electric-sql/pglite'));
const OUTDATED_AFTER_MS = 60 * 60 * 1000;

const EMPTY: Template = {
  name: 'data-folder-empty',
  make: async (dataFolder) => (await PGlite.create(dataFolder)).close(),
};

/**
 * Creates the data folder if it doesn't exist. It is renamed into place at the end, so that an interrupted start leaves
 * no incomplete folder.
 */
export async function ensureDataFolder(dataFolder: string, template = EMPTY): Promise<void> {
  if (existsSync(dataFolder)) return;
  await mkdir(dirname(dataFolder), { recursive: true });
  const staging = `${dataFolder}.new`;
  await rm(staging, { recursive: true, force: true });
  const kept = join(TEMPLATES, template.name);
  if (!tryCopy(kept, staging)) {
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
    // Fails in a read-only installation, or if another start was faster. The template only saves time, so ignore the
    // error.
    await rm(staging, { recursive: true, force: true }).catch(() => {});
  }
}

/** Deletes old templates, because every change of the schema creates a new one. */
async function removeOutdated(template: string): Promise<void> {
  const names = (await readdir(TEMPLATES)).filter((name) => /^data-folder-\w{12}/.test(name));
  for (const path of names.map((name) => join(TEMPLATES, name))) {
    const isOutdated = path !== template && (await stat(path)).mtimeMs < Date.now() - OUTDATED_AFTER_MS;
    if (isOutdated) await rm(path, { recursive: true, force: true });
  }
}

/** Copies synchronously: copying a thousand small files asynchronously takes many times as long. */
function tryCopy(from: string, to: string): boolean {
  try {
    cpSync(from, to, { recursive: true });
    return true;
  } catch {
    return false; // The template doesn't exist, or another start is deleting it.
  }
}
