import { launchProgram } from '../system/program.ts';
import { prepareBrowserProfile } from './browserProfile.ts';
import { writableFolderEnvironment } from './launchBrowser.ts';
import { locateBrowser } from './locateBrowser.ts';

/**
 * Opens an address in the browser that also shows our windows, with a separate profile. For systems without a default
 * browser, and for the root user, as whom the default browser refuses to run. Returns an error text, or an empty string on
 * success.
 */
export async function openWebPage(address: string, profileFolder: string, env = process.env): Promise<string> {
  const { folder, user } = prepareBrowserProfile(profileFolder, { env });
  const args = ['--no-first-run', '--no-default-browser-check', `--user-data-dir=${folder}`, address];
  return launchProgram(locateBrowser({ env }), args, { ...(user && writableFolderEnvironment(folder)) }, user);
}
