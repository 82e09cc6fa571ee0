/**
 * Runs the sign-in of the main process without windows. Each call loads the modules again, which simulates a restart
 * with the same data folder.
 */
import fs from 'node:fs';
import { vi } from 'vitest';
import type { CloudControl } from '../../cloud/contract.ts';
import type { Application } from '../../src/desktop/contract.ts';
import { withBrowserPass } from '../../src/main/bootstrap/localCloudPages.ts';
import type { AuthEvents } from '../../src/shared/channels/auth.ts';
import type { Calls } from '../../src/shared/channels/index.ts';

type SentEvent = { [Name in keyof AuthEvents]: { channel: Name; payload: AuthEvents[Name] } }[keyof AuthEvents];

export type SignInProcess = Awaited<ReturnType<typeof startSignInProcess>>;

export async function startSignInProcess(userDataFolder: string) {
  vi.resetModules();
  fs.mkdirSync(userDataFolder, { recursive: true });
  const load = {
    ...(await import('../../src/main/utils/appPaths.ts')),
    ...(await import('../../src/main/db/index.ts')),
    ...(await import('../../src/main/supabase/auth/authPlatform.ts')),
    ...(await import('../../src/main/services/window/fakeWindow.ts')),
    ...(await import('../../src/main/bootstrap/deepLinkManager.ts')),
  };
  const authService = await import('../../src/main/supabase/authService.ts');
  const { authSessionProvider } = await import('../../src/main/supabase/auth/authSessionProvider.ts');

  load.bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' });
  await load.initDb();
  load.getDb().init();
  const main = load.createFakeWindow();
  const library = load.createFakeWindow();
  library.page.url += '?mode=library';
  const opened: string[] = [];
  load.bindAuthPlatform({
    secrets: {
      available: () => true,
      encrypt: (text) => Buffer.from(text).reverse(),
      decrypt: (bytes) => Buffer.from(bytes).reverse().toString(),
    },
    windows: { all: () => [main.window, library.window] },
    shell: { openExternal: async (address) => void opened.push(address) },
  });
  const { channels, call } = load.createFakeChannels();
  authService.register(channels);
  let agrees = false;
  const links = load.createDeepLinkManager({
    application: { argv: [], on: () => () => {} } as unknown as Application,
    dialogs: { message: async () => (agrees ? 1 : 0) },
    auth: authService,
    linkInvites: { setPendingToken: () => false },
    getMainWindow: () => main.window,
  });

  return {
    session: authSessionProvider,
    db: load.getDb(),
    /** The addresses that were opened in the system browser. */
    opened,
    restore: authService.initAuth,
    /** The events that the main window has received, oldest first. */
    told: () => main.sent as SentEvent[],
    /** Calls a channel from the main window or from the library window. */
    ask<Name extends keyof Calls>(
      channel: Name,
      payload?: Calls[Name]['argument'],
      from: 'main' | 'library' = 'main',
    ): Promise<Calls[Name]['answer']> {
      return call(channel, payload, from === 'main' ? main.page : library.page) as Promise<Calls[Name]['answer']>;
    },
    /**
     * Opens a link with the program's own URL scheme. Returns the sign-in event that the main window received. `isAgreed`
     * is the answer to the question whether to use an account that this program doesn't expect.
     */
    async openLink(link: string, { isAgreed = false } = {}): Promise<SentEvent['payload'] | undefined> {
      agrees = isAgreed;
      const before = main.sent.length;
      await links.handleDeepLink(link);
      return (main.sent.slice(before) as SentEvent[]).findLast(({ channel }) => channel.startsWith('auth:oauth'))
        ?.payload;
    },
  };
}

/**
 * Opens a link from an email, or submits the form of a sign-in provider. Returns the link that opens the program again.
 */
export async function followToProgram(address: string, form?: Record<string, string>): Promise<string> {
  const answer = await fetch(address, {
    redirect: 'manual',
    ...(form && { method: 'POST', body: new URLSearchParams(form) }),
  });
  const { search, hash } = new URL(answer.headers.get('location') ?? '', address);
  return `tarvexboard://auth/callback${search}${hash}`;
}

export async function newestMail(cloud: CloudControl, to: string): Promise<{ subject: string; link: string }> {
  const [mail] = await cloud.sql<{ subject: string; link: string }>(
    'select subject, link from local_cloud.outbox where to_address = $1 order by id desc limit 1',
    [to],
  );
  if (!mail) throw new Error(`No mail to ${to}`);
  return mail;
}

/** Selects an account on the page of a social sign-in. Returns the link that opens the program again. */
export async function chooseSocialAccount(address: string, email: string, name: string): Promise<string> {
  const page = await (await fetch(await withBrowserPass(address))).text();
  const state = /name="state" value="([^"]+)"/.exec(page)?.[1] ?? '';
  return followToProgram(new URL('/auth/v1/callback', address).href, { state, email, name });
}
