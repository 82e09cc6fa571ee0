/** A plain browser with an empty local page, to compare the program with. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { locateBrowserProfile, prepareBrowserProfile } from '../src/desktop/browser/browserProfile.ts';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import { discardAfterRun, makeTestFolder } from '../src/desktop/testFolders.ts';

const EMPTY_PAGE =
  '<!doctype html><script>requestAnimationFrame(() => requestAnimationFrame(() => fetch("/drawn")))</script>';

export function makeBareProfile(): string {
  const folder = makeTestFolder('tarvexbrd-bare-browser');
  discardAfterRun(locateBrowserProfile(folder).folder);
  return folder;
}

/** Resolves when the browser has drawn the first frame. */
export async function openEmptyPage(profileFolder: string) {
  const profile = prepareBrowserProfile(profileFolder);
  const drawn = Promise.withResolvers<void>();
  const server = createServer((request, response) => {
    if (request.url === '/drawn') drawn.resolve();
    response.setHeader('Content-Type', 'text/html');
    response.end(EMPTY_PAGE);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const start = performance.now();
  const browser = spawn(
    locateBrowser(),
    ['--headless=new', '--no-first-run', `--user-data-dir=${profile.folder}`, `http://127.0.0.1:${port}/`],
    { ...profile.user, env: { ...process.env, HOME: profile.folder }, stdio: 'ignore' },
  );
  await drawn.promise;
  return {
    pid: Number(browser.pid),
    drawnAfterMs: performance.now() - start,
    async close() {
      browser.kill('SIGKILL');
      await once(browser, 'exit');
      server.close();
    },
  };
}
