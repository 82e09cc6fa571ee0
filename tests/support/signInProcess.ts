/**
 * The main process's sign-in without its windows: every start has the memory of a new process, on the folder that the
 * last one left behind.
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
  const links = load.createDeepLinkManager({
    application: { argv: [], on: () => () => {} } as unknown as Application,
    auth: authService,
    linkInvites: { setPendingToken: () => false },
    getMainWindow: () => main.window,
  });

  return {
    session: authSessionProvider,
    db: load.getDb(),
    /** Addresses that went to the system's browser. */
    opened,
    restore: authService.initAuth,
    /** What the main window was told, oldest first. */
    told: () => main.sent as SentEvent[],
    /** Asks as the main window, or as the library window. */
    ask<Name extends keyof Calls>(
      channel: Name,
      payload?: Calls[Name]['argument'],
      from: 'main' | 'library' = 'main',
    ): Promise<Calls[Name]['answer']> {
      return call(channel, payload, from === 'main' ? main.page : library.page) as Promise<Calls[Name]['answer']>;
    },
    /** A link of the program's own scheme, as the system hands it over. Answers what the main window heard of it. */
    async openLink(link: string): Promise<SentEvent['payload'] | undefined> {
      const before = main.sent.length;
      await links.handleDeepLink(link);
      return (main.sent.slice(before) as SentEvent[]).findLast(({ channel }) => channel.startsWith('auth:oauth'))
        ?.payload;
    },
  };
}

/** Follows a mailed link, or sends a provider's page, and answers the link that the callback page opens. */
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

/** Chooses an account on the page that a social sign-in opened, and answers the link that comes back. */
export async function chooseSocialAccount(address: string, email: string, name: string): Promise<string> {
  const page = await (await fetch(await withBrowserPass(address))).text();
  const state = /name="state" value="([^"]+)"/.exec(page)?.[1] ?? '';
  return followToProgram(new URL('/auth/v1/callback', address).href, { state, email, name });
}
