import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createClient } from '@supabase/supabase-js';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { LOCAL_CLOUD } from '../src/shared/constants/localCloud.ts';
import type { CloudControl } from './contract.ts';
import { connectCloud } from './control.ts';
import { FolderLockedError, readAddress } from './folder.ts';
import { startCloud } from './start.ts';

let folder: string;
let cloud: CloudControl;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'cloud-'));
  cloud = await startCloud({ folder });
});
afterAll(async () => {
  await cloud.stop();
  await rm(folder, { recursive: true });
});

/** Creates a confirmed account and returns its token. */
async function signUp(email: string): Promise<string> {
  const client = createClient(cloud.environment.SUPABASE_URL, cloud.environment.SUPABASE_ANON_KEY);
  await client.auth.signUp({ email, password: 'correct horse' });
  const [mail] = await cloud.sql<{ link: string }>('select link from local_cloud.outbox where to_address = $1', [
    email,
  ]);
  await fetch(mail?.link ?? '', { redirect: 'manual' });
  const { data } = await client.auth.signInWithPassword({ email, password: 'correct horse' });
  return data.session?.access_token ?? '';
}

async function readHelpGuide(token: string): Promise<number> {
  const address = `${cloud.environment.PAID_AI_SERVER_BASE_URL}/api/account/help-guide`;
  return (await fetch(address, { headers: { authorization: `Bearer ${token}` } })).status;
}

test('accepts tokens of the hosted back end in the API server, even after a restart', async () => {
  const token = await signUp('user@example.com');
  expect(await readHelpGuide(token)).toBe(200);
  expect(await readHelpGuide(`${token}x`)).toBe(401);
  await expect(startCloud({ folder })).rejects.toThrow(FolderLockedError);

  const { environment } = cloud;
  const socket = new WebSocket(
    `${environment.SUPABASE_URL}/realtime/v1/websocket?apikey=${environment.SUPABASE_ANON_KEY}`,
  );
  await new Promise((opened) => socket.addEventListener('open', opened));
  await cloud.stop();
  cloud = await startCloud({ folder });
  expect(cloud.environment).toEqual(environment);
  expect(await readHelpGuide(token)).toBe(200);
});

test('lets another process read requests and simulate failures in every service', async () => {
  const control = await connectCloud(folder);
  const { SUPABASE_URL, SUPABASE_ANON_KEY } = control.environment;
  await control.fault({ path: '/rest/v1/', effect: 'status', status: 503 });
  const read = () => fetch(`${SUPABASE_URL}/rest/v1/boards?select=id`, { headers: { apikey: SUPABASE_ANON_KEY } });
  expect((await read()).status).toBe(503);
  await control.clearFaults();
  expect((await read()).status).not.toBe(503);
  const seen = await control.requests({ path: '/rest/v1/boards' });
  expect(seen.map(({ status }) => status)).toEqual([503, expect.any(Number)]);
  expect(await control.sql('select $1::timestamptz as time', ['2030-01-01'])).toEqual([
    { time: new Date('2030-01-01') },
  ]);
  await expect(control.sql('select nothing')).rejects.toThrow('nothing');

  const askAs = (secret = 'guessed') => ({ method: 'POST', headers: { [LOCAL_CLOUD.secretHeader]: secret } });
  const passAddress = SUPABASE_URL + LOCAL_CLOUD.browserPassPath;
  const pass = await (await fetch(passAddress, askAs((await readAddress(folder))?.secret))).text();
  const outbox = await fetch(`${SUPABASE_URL}/outbox?pass=${pass}`, { headers: { origin: 'http://other.localhost' } });
  expect(outbox.status).toBe(200);
  expect(outbox.headers.get('access-control-allow-origin'), 'mails are no script’s').toBeNull();
  for (const address of [passAddress, `${SUPABASE_URL}/_control`])
    expect((await fetch(address, askAs())).status, address).toBe(403);
});
