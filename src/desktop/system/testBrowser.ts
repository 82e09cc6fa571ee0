/*
 * Starts the located browser headless on a fresh profile and returns it with an extended `close`.
 * The profile folder is also registered for removal after the run, which covers tests that don't
 * get as far as closing.
 */
import { rm } from 'node:fs/promises';
import { browserArguments } from '../browser/browserArguments.ts';
import { prepareBrowserProfile } from '../browser/browserProfile.ts';
import { type Browser, launchBrowser } from '../browser/launchBrowser.ts';
import { locateBrowser } from '../browser/locateBrowser.ts';
import { discardAfterRun, makeTestFolder } from '../testFolders.ts';

/** Launches a real headless browser for tests. Its profile is deleted when it ends. */
export async function launchTestBrowser({ pagesPort = 9 } = {}): Promise<Browser> {
  const userData = makeTestFolder('test-browser');
  const profile = prepareBrowserProfile(userData);
  discardAfterRun(profile.folder);
  const args = browserArguments({
    profileFolder: profile.folder,
    headless: true,
    pagesPort,
    hostMap: undefined,
    trustedKeys: [],
    language: 'en-US',
    debuggingPort: false,
  });
  const browser = await launchBrowser({ program: locateBrowser(), args, profile, firstWindow: null });
  return {
    ...browser,
    // The browser has to end first, since a running one may still write to its profile. Retries
    // bridge the moment in which files are still locked, and `force` accepts a folder that is
    // already gone.
    async close() {
      await browser.close();
      for (const folder of [userData, profile.folder])
        await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
