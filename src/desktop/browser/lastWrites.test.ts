/*
 * Runs one small program twice in separate processes and checks that the second run reads what the
 * first stored in `localStorage`. Both runs use the same data folder. The program calls
 * `process.exit()` directly after storing and never closes the browser itself, so the value must
 * reach the disk without an orderly shutdown.
 */
import { execFile } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, it } from 'vitest';
import { browserFolders, discardAfterRun, makeTestFolder } from '../testFolders.ts';

/** Prints what the previous run has stored in the page, stores a value, and exits at once. */
const PROGRAM = `
  import { createDesktop } from ${JSON.stringify(new URL('../index.ts', import.meta.url))};
  const folder = process.argv[1];
  const env = { ...process.env, TARVEXBRD_SECRETS_KEYFILE: folder + '/key' };
  const desktop = createDesktop({ version: '1', packaged: false, resourcesPath: folder, pagesFolder: folder, headless: true, env });
  desktop.application.setUserDataFolder(folder + '/data');
  await desktop.application.start();
  const { page } = desktop.windows.create({ width: 600, height: 400 });
  await page.load('index.html');
  console.log(await page.evaluate("localStorage.getItem('floor')"));
  await page.evaluate("localStorage.setItem('floor', 'oak')");
  process.exit();
`;

it('keeps what a page has stored right before the program exits', async () => {
  const folder = makeTestFolder('last-writes');
  discardAfterRun(...browserFolders(join(folder, 'data')));
  await writeFile(join(folder, 'index.html'), '<title>Page</title>');
  // With `--eval` there is no script path, so the program finds `folder` at index 1 of
  // `process.argv`.
  const run = () => promisify(execFile)(process.execPath, ['--input-type=module', '--eval', PROGRAM, folder]);
  expect((await run()).stdout).toBe('null\n');
  expect((await run()).stdout).toBe('oak\n');
});
