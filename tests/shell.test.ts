/** The program around the pages: one instance per data folder, protected interfaces, and work that survives crashes. */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { beforeAll, expect, it, vi } from 'vitest';
import { prepareBrowserProfile } from '../src/desktop/browser/browserProfile.ts';
import { createSecrets } from '../src/desktop/system/secrets.ts';
import { type LocalCloud, launchProgram, type Program, signUp } from './support/program.ts';
import { openCloud, openProgram } from './support/screens.ts';

/**
 * The tests share the account, the program and the page below and build on each other in file
 * order, so one test can't be run alone or moved without changing what the later ones find.
 */
const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };
const INVITE = 'A'.repeat(43);
/**
 * Polls every 100 ms for up to four minutes, since starts, reloads and crash handling vary widely
 * in duration.
 */
const PATIENT = { timeout: 240_000, interval: 100 };

let cloud: LocalCloud;
let program: Program;
let page: Page;

beforeAll(async () => {
  cloud = await openCloud();
  [program, page] = await openProgram({ cloud });
  await signUp(program, ACCOUNT);
  // The locators in this file search for English texts, and the reload makes the page start again
  // with the stored language.
  await page.evaluate(() => localStorage.setItem('sorn.language', 'en'));
  await page.reload();
  await page.getByRole('button', { name: 'New project' }).first().click();
  await write('Oak floor', 700);
  // Later tests look for this sticker after a freeze and a restart, so it has to be stored before
  // they begin.
  await page.getByText('Saved').waitFor();
});

/**
 * Acts on whichever window `page` currently refers to. Callers pass different `x` values (700 and
 * 400) because the height is fixed, which keeps the second sticker off the first.
 */
async function write(text: string, x: number): Promise<void> {
  await page.getByRole('button', { name: 'Sticker' }).click();
  await page.mouse.click(x, 450);
  await page.keyboard.type(text);
  await page.keyboard.press('Escape');
}

/** Returns the dialogs about an unresponsive or crashed window that are open now. */
const prompts = () =>
  page
    .context()
    .pages()
    .filter((open) => open.url().includes('closePrompt.html?'));

/** Waits until the page has loaded, because it ignores the command before that. */
async function crashPage(): Promise<void> {
  // Returns the session instead of `true`, because `waitUntil` resolves with the first truthy
  // value. The crash command then goes through a session that has just proved to be connected to a
  // loaded page.
  const isLoaded = async () => {
    const session = await page.context().newCDPSession(page);
    // While the page is crashed, the call doesn't return.
    const state = session.send('Runtime.evaluate', { expression: 'document.readyState' }).catch(() => null);
    // A crashed page loses this race after two seconds and yields `null`, so the next poll tries
    // again with a new session.
    const answer = await Promise.race([state, wait(2_000, null)]);
    return answer?.result.value === 'complete' ? session : null;
  };
  const session = await vi.waitUntil(isLoaded, PATIENT);
  // Subscribed before the command is sent, otherwise the event could pass unnoticed and the wait
  // would never end.
  const crashed = new Promise((resolve) => session.once('Inspector.targetCrashed', resolve));
  session.send('Page.crash').catch(() => {}); // After the crash, the call can't return.
  await crashed;
}

it('passes the command line of a second start to the running program', async () => {
  // Uses the profile of the running program, so this process hands over its arguments and ends
  // with code 0.
  const second = await launchProgram({ cloud, profile: program.profile, args: [`tarvexboard://invite/${INVITE}`] });
  expect(await second.exited).toBe(0);
  await vi.waitFor(() => expect(program.log()).toContain('[LinkInvite] Invite link received'), PATIENT);
  const invitation = page.getByRole('dialog').filter({ hasText: 'There’s no invite behind this link' });
  await invitation.getByRole('button', { name: 'Close' }).click();
  await invitation.waitFor({ state: 'detached' });
  expect(program.log()).not.toContain(INVITE);
});

it('offers the bridge only to its own pages, and its server only to itself', async () => {
  // Errors are returned as text, so a refused call doesn't reject the whole evaluation and both
  // results can be compared together.
  const [inner, refusal] = await page.evaluate(async () => {
    const frame = Object.assign(document.createElement('iframe'), { src: '/index.html' });
    const loaded = new Promise((resolve) => frame.addEventListener('load', resolve));
    document.body.append(frame);
    await loaded;
    const bridge = typeof Reflect.get(frame.contentWindow ?? {}, 'tarvexbrdBridge');
    frame.remove();
    try {
      return [bridge, await globalThis.tarvexbrdBridge?.invoke('admin:list-users')];
    } catch (error) {
      return [bridge, String(error)];
    }
  });
  expect([inner, refusal]).toEqual(['undefined', 'Error: [renderer-bridge] channel not allowed: admin:list-users']);

  // Leaving the app's address must not move the window; the target shows up in `opened()` instead.
  const address = page.url();
  await page.evaluate(() => location.assign('https://example.com/elsewhere'));
  await vi.waitFor(async () => expect(await program.opened()).toHaveLength(1), PATIENT);
  expect(page.url()).toBe(address);

  const browser = execFileSync('ps', ['-o', 'args=', '--ppid', String(program.process.pid)], { encoding: 'utf8' });
  const port = Number(/app\.localhost:80 127\.0\.0\.1:(\d+)/.exec(browser)?.[1]);
  for (const path of ['/index.html', '/_bridge', '/_files/x']) {
    const status = await new Promise((resolve, reject) => {
      // The host name is the one the browser uses, but the cookie value is made up, so knowing the
      // port and host must not be enough.
      const headers = { host: 'app.localhost', cookie: 'tarvexbrd-run=guess' };
      get({ port, path, headers }, (answer) => resolve(answer.resume().statusCode)).on('error', reject);
    });
    expect(status, path).toBe(403);
  }
});

it('asks only once when a frozen window is closed repeatedly, and stays open if the user cancels', async () => {
  // Opened before the freeze, because this session later has to stop the endless loop.
  const session = await page.context().newCDPSession(page);
  // The timer lets `evaluate` return before the loop starts; a direct loop would block the test
  // too.
  await page.evaluate(
    () =>
      void setTimeout(() => {
        for (;;);
      }),
  );
  for (let click = 0; click < 3; click += 1) {
    void program.quit();
    await wait(200);
  }
  await vi.waitFor(() => expect(prompts()).toHaveLength(1), PATIENT);
  await prompts()[0]?.locator('#wait').waitFor();
  // The wait above succeeds as soon as one prompt exists, so this pause gives a surplus one time
  // to appear.
  await wait(1_000);
  const [prompt, ...others] = prompts();
  expect(others).toEqual([]);
  // The window closes before the key is released.
  await Promise.all([prompt?.waitForEvent('close'), prompt?.keyboard.press('Escape').catch(() => {})]);
  await session.send('Runtime.terminateExecution');
  await page.getByText('Oak floor').waitFor();
  expect(program.process.exitCode).toBeNull();
});

it('reloads a crashed page twice, and asks at the third crash', async () => {
  for (const mode of ['reloaded', 'reloaded', 'failed']) {
    // Prompts from earlier crashes may still be open, so only those added by this crash are
    // compared.
    const before = prompts();
    await crashPage();
    await vi.waitFor(() => {
      const asked = prompts().filter((prompt) => !before.includes(prompt));
      expect(asked.map((prompt) => new URL(prompt.url()).searchParams.get('mode'))).toEqual([mode]);
    }, PATIENT);
  }
  const [prompt] = prompts();
  const ended = new Promise((resolve) => program.process.once('exit', resolve));
  await prompt?.getByRole('button', { name: 'Close', exact: true }).click();
  expect(await ended).toBe(0);
});

it('keeps work that could not be sent to the server after closing and after kills at any moment', async () => {
  // Read before `page` is replaced, since the new window doesn't return to this board on its own.
  const board = new URL(page.url()).hash;
  [program, page] = await openProgram({ cloud, profile: program.profile });
  // The board isn't opened again by itself after the crashes.
  await page.getByText('The window stopped responding here').waitFor();
  await page.evaluate((address) => location.assign(address), board);
  await page.getByText('Oak floor').waitFor();
  // The count is high enough to outlast the test's editing, so the new sticker exists only locally
  // when the program quits.
  await cloud.fault({ path: '/', effect: 'refuse', times: 1_000_000 });
  await write('Walnut shelf', 400);
  expect(await program.quit()).toBe(0);
  await cloud.clearFaults();

  for (let start = 0; start < 5; start += 1) {
    const { child, exited } = await launchProgram({ cloud, profile: program.profile });
    // Gives a delay from 200 to just under 4,200 ms, so the kills hit different stages of starting
    // and sending.
    await wait(200 + Math.random() * 4_000);
    child.kill('SIGKILL');
    // The next start must not meet a living process, or it would hand over and exit as in the
    // first test.
    await exited;
  }
  [program, page] = await openProgram({ cloud, profile: program.profile });
  await page.getByText('Walnut shelf').waitFor();
  // The visible text proves only the local copy. The query proves that the work reached the
  // server, in exactly one row despite the interrupted starts.
  await vi.waitFor(async () => {
    const rows = await cloud.sql("select 1 from board_canvases where nodes_json::text like '%Walnut shelf%'");
    expect(rows).toHaveLength(1);
  }, PATIENT);
});

it('writes no password, token or link to logs, files or unrelated requests', async () => {
  const [linkToken, linkRenewal] = ['x'.repeat(60), 'y'.repeat(60)];
  const link = `tarvexboard://auth/callback#access_token=${linkToken}&refresh_token=${linkRenewal}&type=magiclink`;
  expect(await (await launchProgram({ cloud, profile: program.profile, args: [link] })).exited).toBe(0);
  // The real tokens are read from the stored session with the profile's own key, so the search
  // below covers values actually in use.
  const sealed = createSecrets({ keyFile: join(program.profile, 'secrets.key') });
  await sealed.prepare();
  const session = JSON.parse(sealed.decrypt(readFileSync(join(program.userData, 'tarvexboard', 'session.enc'))));
  const { access_token: token, refresh_token: renewal } = session;
  // Puts the token into both the message and the address, two places from which it must not reach
  // the log.
  await program.invoke('log:renderer-error', {
    message: `Refused: Bearer ${token}`,
    context: { url: `/?key=${token}` },
  });
  await vi.waitFor(() => expect(program.log()).toContain('account_switch_requires_signout'), PATIENT);
  expect(await program.quit()).toBe(0);

  const secrets = { password: ACCOUNT.password, token, renewal, linkToken, linkRenewal, invite: INVITE };
  // Returns the names of the secrets found, so a failed expectation shows `token` and not its
  // value.
  const found = (text: string) =>
    Object.entries(secrets).flatMap(([name, secret]) => (text.includes(secret) ? name : []));
  const { folder: pages } = prepareBrowserProfile(join(program.userData, 'browser'));
  const files = [program.userData, pages].flatMap((folder) =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name)),
  );
  // Without this, a wrong folder would give an empty list and the next check would pass without
  // searching anything.
  expect(files.length).toBeGreaterThan(50);
  // Latin-1 maps each byte to one character, so binary files can be searched as well.
  expect(files.filter((file) => found(readFileSync(file, 'latin1')).length > 0)).toEqual([]);
  expect(found(program.log())).toEqual([]);

  const requests = await cloud.requests();
  // The authorization header is left out because the token belongs there. Bodies are exempt only
  // under the two path prefixes: a password in the body of `/auth/v1/token` passes, but a token in
  // that request's path is still reported.
  const misplaced = requests.filter(({ path, headers: { authorization: _, ...headers }, body }) => {
    const takesSecrets = /^\/(auth\/v1|api\/link-invites)\//.test(path);
    return found(path + JSON.stringify(headers) + (takesSecrets ? '' : JSON.stringify(body))).length > 0;
  });
  expect(misplaced.map(({ path }) => path)).toEqual([]);
});
