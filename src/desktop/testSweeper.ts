/**
 * Reads folder names from its input, one per line, and deletes the folders after the process that wrote them has ended.
 */
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';

const ATTEMPTS = 10;
/** A browser that is ending still writes to its profile for a moment. */
const PAUSE_MS = 1_000;

let folders: string[] = [];
for await (const folder of createInterface({ input: process.stdin })) folders.push(folder);
for (let attempt = 0; attempt < ATTEMPTS && folders.length > 0; attempt += 1) {
  for (const folder of folders) await rm(folder, { recursive: true, force: true }).catch(() => undefined); // Retried in the next round.
  await wait(PAUSE_MS);
  folders = folders.filter((folder) => existsSync(folder));
}
