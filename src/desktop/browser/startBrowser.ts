import { createHash, X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PAGES_HOST, PAGES_ORIGIN } from '../pages/requestGuard.ts';
import { type BrowserSettings, browserArguments } from './browserArguments.ts';
import { prepareBrowserProfile, type User } from './browserProfile.ts';
import { type Browser, launchBrowser } from './launchBrowser.ts';
import { locateBrowser, requireDisplay } from './locateBrowser.ts';

const SECRET_LIFETIME_SECONDS = 365 * 24 * 60 * 60;

export interface StartedBrowser extends Browser {
  /** Settles when the browser holds the cookie that the page server requires. */
  readonly admitted: Promise<unknown>;
  /** The user that the browser runs as, or null if it is the current one. */
  readonly user: User | null;
  /** The file that contains the debugging port, if there is one. */
  readonly debuggingPortFile: string;
}

/** Starts the browser that is installed on this computer, with all settings it needs to show the program's pages. */
export async function startBrowser({
  profileFolder,
  firstWindow,
  cookie,
  env,
  ...settings
}: Pick<BrowserSettings, 'headless' | 'pagesPort' | 'language' | 'debuggingPort'> & {
  profileFolder: string;
  firstWindow: string | null;
  /** The cookie that the page server requires from this browser. */
  cookie: { name: string; value: string };
  env: NodeJS.ProcessEnv;
}): Promise<StartedBrowser> {
  if (!settings.headless) requireDisplay({ env });
  const program = locateBrowser({ env });
  const profile = prepareBrowserProfile(profileFolder, { env });
  const args = browserArguments({
    ...settings,
    profileFolder: profile.folder,
    hostMap: env.TARVEXBRD_HOST_MAP,
    trustedKeys: env.TARVEXBRD_HOST_AUTHORITY ? [keyFingerprint(env.TARVEXBRD_HOST_AUTHORITY)] : [],
  });
  const browser = await launchBrowser({ program, args, profile, firstWindow, env });
  // Session cookies are deleted when the last window closes, but another window may open after that. So the cookie gets
  // an expiry date.
  const expires = Date.now() / 1000 + SECRET_LIFETIME_SECONDS;
  const owned = { ...cookie, expires, httpOnly: true, sameSite: 'Strict' } as const;
  const admitted = browser.protocol.send('Storage.setCookies', {
    // The second cookie is for pages with separate storage (partitions).
    cookies: [
      { ...owned, url: PAGES_ORIGIN },
      { ...owned, url: PAGES_ORIGIN, domain: `.${PAGES_HOST}` },
    ],
  });
  return { ...browser, admitted, user: profile.user, debuggingPortFile: join(profile.folder, 'DevToolsActivePort') };
}

function keyFingerprint(certificateFile: string): string {
  const key = new X509Certificate(readFileSync(certificateFile)).publicKey.export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(key).digest('base64');
}
