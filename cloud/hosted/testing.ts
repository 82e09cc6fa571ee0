import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createClient, type SupabaseClient } from '@supabase/supabase-js';
import { KEEP_ALIVE_MS } from '../http/request.ts';
import { createHostedBackEnd, type HostedBackEndOptions } from './index.ts';

/** Starts the back end on a local server for tests, with clients like those of the program. */
export async function startForTest(options: Partial<HostedBackEndOptions> = {}) {
  const folder = options.folder ?? (await mkdtemp(join(tmpdir(), 'hosted-')));
  let address = '';
  const backEnd = await createHostedBackEnd({ folder, address: () => address, ...options });
  const server = createServer({ keepAliveTimeout: KEEP_ALIVE_MS }, async (request, response) => {
    if (!(await backEnd.handleRequest(request, response))) response.writeHead(404).end();
  });
  server.on('upgrade', (request, socket, head) => {
    if (!backEnd.handleUpgrade(request, socket, head)) socket.destroy();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  /** Returns a client with the same settings as in the program. */
  function client(): SupabaseClient {
    return createClient(address, backEnd.anonKey, {
      auth: { persistSession: false, autoRefreshToken: false, flowType: 'implicit' },
    });
  }

  /** Adds a one-time pass to the address of a guarded page, as the program does. */
  const withPass = (page: string) => `${page}${page.includes('?') ? '&' : '?'}pass=${backEnd.issueBrowserPass()}`;

  async function lastMail(to: string) {
    const [mail] = await backEnd.database.sql<{ subject: string; text: string; link: string }>(
      'select * from local_cloud.outbox where to_address = $1 order by id desc limit 1',
      [to],
    );
    if (!mail) throw new Error(`No mail to ${to}`);
    return mail;
  }

  /** Opens a link like a browser, and returns the values that the callback page would pass to the program. */
  async function follow(link: string, form?: Record<string, string>): Promise<Record<string, string>> {
    const response = await fetch(link, {
      redirect: 'manual',
      ...(form ? { method: 'POST', body: new URLSearchParams(form) } : {}),
    });
    const target = new URL(response.headers.get('location') ?? '', link);
    return { page: target.pathname, ...Object.fromEntries(new URLSearchParams(target.hash.slice(1) || target.search)) };
  }

  /** Creates a confirmed account, and a client that is signed in to it. */
  async function signUp(email: string, password = 'correct horse') {
    const own = client();
    await own.auth.signUp({ email, password });
    const { access_token = '', refresh_token = '' } = await follow((await lastMail(email)).link);
    const { data, error } = await own.auth.setSession({ access_token, refresh_token });
    if (error || !data.user) throw error ?? new Error('No user');
    return { client: own, userId: data.user.id, email, accessToken: access_token };
  }

  async function stop(keepFolder = false) {
    await backEnd.close();
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
    if (!keepFolder) await rm(folder, { recursive: true, force: true });
  }

  return { backEnd, folder, address, client, withPass, lastMail, follow, signUp, stop };
}

export type TestBackEnd = Awaited<ReturnType<typeof startForTest>>;
