/*
 * Tests windows on a virtual screen, where position, visibility, focus and dialogs behave as they
 * do for a user. Most tests share one screen and one desktop, so windows of earlier tests stay
 * open during later ones. Window changes take effect with a delay, so the expectations are polled.
 * Without the needed display programs, the tests are skipped.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestDesktop } from '../testDesktop.ts';
import { isPrintDialog } from './printDialog.ts';

const DISPLAY_PROGRAMS = ['/usr/bin/Xvfb', '/usr/bin/openbox', '/usr/bin/xdotool'];
const hasDisplay = DISPLAY_PROGRAMS.every((program) => existsSync(program));

/** Starts a virtual screen with a window manager, because window managers affect how windows behave. */
async function startDisplay({ managed = true } = {}) {
  // With `-displayfd 3`, the server picks a free display number itself and writes it to descriptor
  // 3, which is the fourth entry of `stdio`. Parallel runs therefore don't compete for a number.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  // The number is written once the server accepts connections, so this also waits until it is
  // ready. An output of `5` and a line break becomes `:5`.
  const [number] = await once(server.stdio[3] as Readable, 'data');
  const display = `:${`${number}`.trim()}`;
  const manager = managed && spawn('openbox', { env: { ...process.env, DISPLAY: display }, stdio: 'ignore' });
  return {
    display,
    stop() {
      if (manager) manager.kill();
      server.kill();
    },
  };
}

let screen: Awaited<ReturnType<typeof startDisplay>>;
let desktop: Awaited<ReturnType<typeof startTestDesktop>>;

beforeAll(async () => {
  if (!hasDisplay) return;
  screen = await startDisplay();
  desktop = await startTestDesktop(
    {
      'index.html':
        '<title>Page</title><script>count = 0; (function draw() { count++; requestAnimationFrame(draw); })()</script>',
    },
    { headless: false, env: { ...process.env, DISPLAY: screen.display } },
  );
});

// Both are unset if the display programs are missing, because `beforeAll` returns early then.
afterAll(async () => {
  await desktop?.stop();
  screen?.stop();
});

async function nativeState(window: Parameters<typeof desktop.sessionOf>[0]) {
  const { bounds } = await desktop.sessionOf(window).send('Browser.getWindowForTarget');
  return bounds;
}

test.runIf(hasDisplay)('centers windows on the screen, including the first one', async () => {
  for (const window of [await desktop.open(), await desktop.open()]) {
    // The screen has 1600 x 1000 pixels, so x is (1600 - 600) / 2 = 500 and y is (1000 - 400) / 2
    // = 300.
    await vi.waitFor(async () => expect(await window.bounds()).toEqual({ x: 500, y: 300, width: 600, height: 400 }));
  }
});

test.runIf(hasDisplay)('keeps a hidden window invisible at its full size until it is shown', async () => {
  const window = await desktop.open('index.html', { show: false, width: 1000, height: 700 });
  expect(window.visible).toBe(false);
  expect(await nativeState(window)).toMatchObject({ windowState: 'minimized' });
  // Although its window is minimized, the page must see its full size and count as visible, so
  // that it is laid out and drawn before it is shown.
  const shownSize = () => window.page.evaluate('[innerWidth, innerHeight, document.visibilityState]');
  await vi.waitFor(async () => expect(await shownSize()).toEqual([1000, 700, 'visible']));
  // The page counts its animation frames, so a growing number proves that the hidden page is still
  // drawing.
  const drawn = Number(await window.page.evaluate('count'));
  await vi.waitFor(async () => expect(await window.page.evaluate('count')).toBeGreaterThan(drawn + 2));

  window.show();
  const shown = { windowState: 'normal', left: 300, top: 150, width: 1000, height: 700 };
  await vi.waitFor(async () => expect(await nativeState(window)).toMatchObject(shown));
  expect(window.visible).toBe(true);
});

test.runIf(hasDisplay)('does not cover other windows with a hidden one if there is no window manager', async () => {
  const bare = await startDisplay({ managed: false });
  const other = await startTestDesktop({}, { headless: false, env: { ...process.env, DISPLAY: bare.display } });
  try {
    const window = await other.open('index.html', { show: false, width: 1000, height: 700 });
    // Without a window manager, the window isn't hidden by minimizing but lies left of the screen.
    // At a width of 1000, an x below -1000 leaves no part of it visible.
    await vi.waitFor(async () => expect((await window.bounds()).x).toBeLessThan(-1000));
    window.show();
    const shown = { x: 300, y: 150, width: 1000, height: 700 };
    await vi.waitFor(async () => expect(await window.bounds()).toEqual(shown));
  } finally {
    // The desktop must end before the display that its windows are on.
    await other.stop();
    bare.stop();
  }
});

test.runIf(hasDisplay)('reports a cancelled print dialog as not printed', async () => {
  const window = await desktop.open('index.html', { width: 1000, height: 700 });
  // The print dialog is a browser target of its own and is recognized by its address.
  const showsDialog = async () => {
    const { targetInfos } = await desktop.sessionOf(window).send('Target.getTargets');
    return targetInfos.some(({ url }) => isPrintDialog(url));
  };
  const printed = window.page.print();
  await vi.waitFor(async () => expect(await showsDialog()).toBe(true));
  // The dialog appears before it accepts keys.
  await vi.waitFor(async () => {
    // A key that comes too early is lost, so each retry presses it again until the dialog is gone.
    await promisify(execFile)('xdotool', ['key', 'Escape'], { env: { ...process.env, DISPLAY: screen.display } });
    expect(await showsDialog()).toBe(false);
  });
  expect(await printed).toBe(false);

  // Pressed while the dialog is still opening.
  let isOpen = true;
  const next = window.page.print().finally(() => {
    isOpen = false;
  });
  // Keeps pressing until `print` settles, so that a key also arrives at every stage of opening.
  while (isOpen) {
    await promisify(execFile)('xdotool', ['key', 'Escape'], { env: { ...process.env, DISPLAY: screen.display } });
  }
  expect(await next).toBe(false);
});

test.runIf(hasDisplay)('opens a window even if every other page hangs', async () => {
  // These windows, left over from earlier tests, hang from here on, so the tests below must open
  // their own.
  for (const { page } of desktop.windows.all()) {
    page.evaluate('for (;;);').catch(() => {
      // This request never gets an answer.
    });
  }
  const window = await desktop.open();
  expect(await window.page.evaluate('document.title')).toBe('Page');
});

const hasDialogs = hasDisplay && ['/usr/bin/zenity', '/usr/bin/xprop'].every((program) => existsSync(program));

test.runIf(hasDialogs)('keeps a dialog in front when the user clicks the window behind it', async () => {
  // The shared desktop got the display through its `env` option only. The `xdotool` and `xprop`
  // calls below inherit the environment of the test process, so it must be set there too.
  vi.stubEnv('DISPLAY', screen.display);
  const window = await desktop.open();
  const saved = desktop.dialogs.save({ window, title: 'Save the plan', defaultPath: 'plan.pdf' });
  const run = promisify(execFile);
  const findDialog = async () => (await run('xdotool', ['search', '--name', 'Save the plan'])).stdout.trim();
  // The search fails while no window has this title, and `waitFor` repeats it until it returns an
  // id.
  const dialog = await vi.waitFor(findDialog);
  await vi.waitFor(async () => {
    // This property names the window that a dialog belongs to, and window managers keep the dialog
    // above that window. If it is not set, `xprop` prints no window id.
    const { stdout } = await run('xprop', ['-id', dialog, 'WM_TRANSIENT_FOR']);
    expect(stdout).toContain('window id');
  });
  await run('xdotool', ['windowactivate', '--sync', dialog, 'key', 'Escape']);
  expect(await saved).toBeNull();
});

test.runIf(hasDisplay)('opens and closes the developer tools with the same call', async () => {
  const window = await desktop.open();
  const session = desktop.sessionOf(window);
  const isShown = async () => {
    const { targetInfos } = await session.send('Target.getTargets');
    return targetInfos.some(({ url }) => url.startsWith('devtools://'));
  };
  // The third call shows that closing the tools also forgets them, so that they can be opened
  // again. Each round waits for the result, because `toggleDevTools` returns before the browser
  // has acted.
  for (const expected of [true, false, true]) {
    window.page.toggleDevTools();
    await vi.waitFor(async () => expect(await isShown()).toBe(expected));
  }
  window.destroy();
});
