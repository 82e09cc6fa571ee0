import { launchProgram } from '../system/program.ts';
import { prepareBrowserProfile } from './browserProfile.ts';
import { privateFolders } from './launchBrowser.ts';
import { locateBrowser } from './locateBrowser.ts';

/**
 * Opens an address in the browser that also shows our windows, beside them and with a profile of its own. For the root
 * user, whom the system's browser refuses. Returns an error text, empty when it went well.
 */
export async function openWebPage(address: string, profileFolder: string, env = process.env): Promise<string> {
  const { folder, user } = prepareBrowserProfile(profileFolder, { env });
  const args = ['--no-first-run', '--no-default-browser-check', `--user-data-dir=${folder}`, address];
  return launchProgram(locateBrowser({ env }), args, { ...(user && privateFolders(folder)) }, user);
}
