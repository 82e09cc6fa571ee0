/** Gives the user's browser access to the pages of the local cloud that only the program may open. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { LOCAL_CLOUD } from '../../shared/constants/localCloud.ts';
import { recordOf } from '../../shared/records/looseValues.ts';

const ANSWER_LIMIT_MS = 10_000;

/** Returns the address to open in the browser. */
export async function withBrowserPass(address: string, env: NodeJS.ProcessEnv = process.env): Promise<string> {
  const page = URL.parse(address);
  const server = URL.parse(env.SUPABASE_URL ?? '');
  const folder = env.TARVEXBRD_LOCAL_CLOUD;
  const isGuarded = page?.origin === server?.origin && LOCAL_CLOUD.guardedPages.some((path) => path === page?.pathname);
  if (!page || !server || !folder || !isGuarded) return address;
  const { secret } = recordOf(JSON.parse(await readFile(join(folder, LOCAL_CLOUD.addressFile), 'utf8')));
  const answer = await fetch(new URL(LOCAL_CLOUD.browserPassPath, server), {
    method: 'POST',
    headers: { [LOCAL_CLOUD.secretHeader]: String(secret) },
    signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
  });
  if (!answer.ok) throw new Error(`The local cloud gave no pass: ${answer.status}`);
  page.searchParams.set(LOCAL_CLOUD.browserPassParameter, await answer.text());
  return page.href;
}
