/*
 * Builds a complete desktop for one test and takes it down again. The page files are written into
 * a new temporary folder, which then serves as the resources folder, the pages folder and the
 * parent of the user data, and the desktop is started on it. The caller gets the desktop together
 * with a way to open a window on a loaded page and a way to end everything.
 */
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppWindow, WindowOptions } from './contract.ts';
import { createDesktop, type DesktopOptions } from './index.ts';
import { browserFolders, discardAfterRun, makeTestFolder } from './testFolders.ts';

/** Exposes the transport under a name that test pages and `evaluate` can reach. */
const EXPOSE_TRANSPORT = `Object.defineProperty(window, 'transport', { value: transport });`;

/** Starts a real headless desktop that serves `files` as its pages. `stop` ends it and deletes everything it wrote. */
export async function startTestDesktop(files: Record<string, string> = {}, options: Partial<DesktopOptions> = {}) {
  const folder = makeTestFolder('test-desktop');
  const browsers = browserFolders(join(folder, 'data'));
  // Registered before the desktop starts, so that these folders are deleted even if the test
  // process never reaches `stop`.
  discardAfterRun(...browsers);
  // A file of the caller replaces the default `index.html`, because it is spread later.
  for (const [name, text] of Object.entries({ 'index.html': '<title>Test</title>', ...files })) {
    await writeFile(join(folder, name), text);
  }
  // An `env` in `options` replaces the whole `env` below, including the key file, so tests must
  // pass on what they need.
  const desktop = createDesktop({
    version: '1.0.0',
    packaged: false,
    resourcesPath: folder,
    pagesFolder: folder,
    headless: true,
    env: { ...process.env, TARVEXBRD_SECRETS_KEYFILE: join(folder, 'key') },
    ...options,
  });
  // Must be the same path that `browserFolders` got above, or the folders registered for deletion
  // would not be the ones in use.
  desktop.application.setUserDataFolder(join(folder, 'data'));
  await desktop.application.start();

  return {
    ...desktop,
    folder,
    async open(page = 'index.html', windowOptions: Partial<WindowOptions> = {}): Promise<AppWindow> {
      const window = desktop.windows.create({
        width: 600,
        height: 400,
        prePageScript: EXPOSE_TRANSPORT,
        ...windowOptions,
      });
      await window.page.load(page);
      return window;
    },
    async stop() {
      // The desktop must have ended before its folders are deleted, or it could still write to
      // them.
      await desktop.stop();
      for (const used of [folder, ...browsers]) await rm(used, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
