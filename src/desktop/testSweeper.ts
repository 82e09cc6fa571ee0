/** Reads names of folders, one a line, and removes them once whoever wrote them has ended. */
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';

const ATTEMPTS = 10;
/** A browser that ends still writes into its profile for a moment. */
const PAUSE_MS = 1_000;

let folders: string[] = [];
for await (const folder of createInterface({ input: process.stdin })) folders.push(folder);
for (let attempt = 0; attempt < ATTEMPTS && folders.length > 0; attempt += 1) {
  for (const folder of folders) await rm(folder, { recursive: true, force: true }).catch(() => undefined); // Still written to: the next round has it.
  await wait(PAUSE_MS);
  folders = folders.filter((folder) => existsSync(folder));
}
