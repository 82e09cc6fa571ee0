/*
 * Starts a small desktop program as a child process and drives it in two ways: with requests over
 * the process channel, and with Playwright over Chromium's debugging port. The program first
 * reports where that port is written, then loads its page and waits at a dialog. The answer to the
 * dialog decides the address it opens, so the steps have to follow this order.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, test } from 'vitest';
import type { ControlRequest } from './testControl.ts';

/** The smallest possible program: one window, and one dialog whose answer decides what it opens. */
const program = (folder: string) => `
  import { createDesktop } from ${JSON.stringify(join(import.meta.dirname, 'index.ts'))};
  const folder = ${JSON.stringify(folder)};
  const desktop = createDesktop({
    version: '1.0.0', packaged: false, resourcesPath: folder, pagesFolder: folder, headless: true, testing: true,
  });
  desktop.application.setUserDataFolder(folder + '/data');
  await desktop.application.start();
  await desktop.windows.create({ width: 500, height: 300 }).page.load('page.html');
  const pressed = await desktop.dialogs.message({ message: 'Where to?', buttons: ['Home', 'Out'] });
  await desktop.shell.openExternal('https://example.com/' + pressed);
`;

test('lets a controller list windows, answer dialogs and end the program', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'controlled-'));
  await writeFile(join(folder, 'page.html'), '<title>Controlled</title>');
  await writeFile(join(folder, 'program.mjs'), program(folder));
  const env = { ...process.env, TARVEXBRD_SECRETS_KEYFILE: join(folder, 'key') };
  // Without the empty `execArgv`, the child would inherit the Node flags of the test process.
  const child = fork(join(folder, 'program.mjs'), { env, execArgv: [] });
  let lastId = 0;
  async function ask(request: Omit<ControlRequest, 'id'>) {
    lastId += 1;
    child.send({ id: lastId, ...request });
    // Takes the next message without comparing ids, so a request must be answered before the next
    // one is sent.
    const [{ answer }] = await once(child, 'message');
    return answer;
  }

  const [{ debuggingPortFile }] = await once(child, 'message');
  const [port] = (await readFile(debuggingPortFile, 'utf8')).split('\n');
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const context = browser.contexts()[0]!;
  // The window may not exist yet when the browser connects.
  const page = context.pages()[0] ?? (await context.waitForEvent('page'));
  await page.waitForURL('http://app.localhost/page.html');
  expect(await page.title()).toBe('Controlled');
  expect(await ask({ kind: 'windows' })).toEqual([{ url: 'http://app.localhost/page.html', visible: true }]);

  await ask({ kind: 'answer-dialog', dialog: 'message', value: 'Out' } as Omit<ControlRequest, 'id'>);
  // The dialog returns the position of the button: "Out" is the second of two, hence 1.
  expect(await ask({ kind: 'opened' })).toEqual([{ kind: 'address', target: 'https://example.com/1' }]);
  // Sent without `ask`, because the test waits for the exit and not for an answer.
  child.send({ id: 0, kind: 'quit' });
  const [exitCode] = await once(child, 'exit');
  expect(exitCode).toBe(0);
  await Promise.all([folder, dirname(debuggingPortFile)].map((used) => rm(used, { recursive: true, force: true })));
});
