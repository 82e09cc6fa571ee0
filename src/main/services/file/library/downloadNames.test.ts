/*
 * Checks that freeDownloadPath keeps only the last part of a name, and uses a neutral name if a
 * library would refuse it. The folder doesn't exist, so no file in it can force a number.
 */
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { freeDownloadPath } from './downloadNames.ts';

test.each([
  ['house.skp', 'house.skp'],
  ['../../.ssh/costs.csv', 'costs.csv'],
  ['C:\\Windows\\costs.csv', 'costs.csv'],
  ['invoice.pdf.exe', 'download'],
  ['.bash_profile', 'download'],
  ['..', 'download'],
  [null, 'download'],
])('saves a file that a card calls %j as %s', async (given, saved) => {
  const folder = join(tmpdir(), 'no-such-folder');
  const path = await freeDownloadPath(folder, given, new Set());
  expect([dirname(path), basename(path)]).toEqual([folder, saved]);
});
