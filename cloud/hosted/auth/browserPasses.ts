/**
 * One-time passes for web pages that only the program may open in the user's browser. Other users of the computer can
 * see the address while the browser starts, so only the first browser that uses a pass gets access.
 */
import { randomBytes } from 'node:crypto';
import { LOCAL_CLOUD } from '../../../src/shared/constants/localCloud.ts';
import type { HostedService } from '../http.ts';
import { languageOf } from '../pages/layout.ts';
import { refusedPage } from '../pages/refusedPage.ts';

/** The page can be reloaded for this long. */
const LIFETIME_MS = 60 * 60 * 1000;
const COOKIE = 'cloud-browser';

export function createBrowserPasses(now: () => number) {
  const passes = new Map<string, { expiresAt: number; browser: string | null }>();

  function issue(): string {
    for (const [pass, { expiresAt }] of passes) if (expiresAt <= now()) passes.delete(pass);
    const pass = randomSecret();
    passes.set(pass, { expiresAt: now() + LIFETIME_MS, browser: null });
    return pass;
  }

  /** Wraps a service, so that it only responds to browsers with a pass. */
  function guard(service: HostedService): HostedService {
    return async (request) => {
      const pass = passes.get(request.query.get(LOCAL_CLOUD.browserPassParameter) ?? '');
      const browser = new RegExp(`(?:^|; )${COOKIE}=([\\w-]+)`).exec(request.headers.cookie ?? '')?.[1];
      const isOpen = pass && pass.expiresAt > now() && (pass.browser === null || pass.browser === browser);
      if (!isOpen) return refusedPage(languageOf(request.headers));
      pass.browser = browser ?? randomSecret();
      const answer = await service(request);
      const cookie = `${COOKIE}=${pass.browser}; Path=/; HttpOnly; SameSite=Strict`;
      return { ...answer, headers: { ...answer.headers, 'set-cookie': cookie } };
    };
  }

  return { issue, guard };
}

function randomSecret(): string {
  return randomBytes(24).toString('base64url');
}
