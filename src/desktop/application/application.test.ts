import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppWindow } from '../contract.ts';
import { createApplication } from './application.ts';
import { systemFolder } from './systemFolders.ts';

const exit = vi.spyOn(process, 'exit');
beforeEach(() => void exit.mockImplementation((() => {}) as never));
afterEach(() => void exit.mockReset());

function createProgram(...refusals: boolean[]) {
  const windows = refusals.map((refuses) => {
    const window = {
      destroyed: false,
      close() {
        window.destroyed = !refuses;
      },
    };
    return window as unknown as AppWindow & { destroyed: boolean };
  });
  const stop = vi.fn(async () => {});
  const application = createApplication({
    version: '1.0.0',
    packaged: false,
    developmentLaunch: true,
    resourcesPath: '/',
    argv: [],
    windows: () => windows.filter((window) => !window.destroyed),
    registerProtocol: async () => true,
    start: async () => {},
    stop,
  });
  const heard: string[] = [];
  for (const event of ['before-quit', 'will-quit', 'window-all-closed'] as const) {
    application.on(event, () => heard.push(event));
  }
  return { application, heard, stop, windows };
}

test('quits once every window has closed', async () => {
  const { application, heard, stop } = createProgram(false, false);
  application.quit();
  application.lastWindowClosed();
  application.quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledOnce());
  expect(stop).toHaveBeenCalledOnce();
  expect(heard).toEqual(['before-quit', 'will-quit']);
});

test('keeps running when a window prevents the quit, and quits when that window closes later', () => {
  const { application, heard, stop } = createProgram(true, false);
  application.quit();
  expect(stop).not.toHaveBeenCalled();
  application.lastWindowClosed();
  expect(heard).toEqual(['before-quit', 'window-all-closed']);
});

test('waits for a listener that prevented the quit to call quit again', async () => {
  const { application, stop } = createProgram();
  const off = application.on('before-quit', ({ prevent }) => prevent());
  application.quit();
  expect(stop).not.toHaveBeenCalled();
  off();
  application.quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalled());
});

test('finds system folders that the user has moved', async () => {
  const home = await mkdtemp(join(tmpdir(), 'home-'));
  await writeFile(
    join(home, 'user-dirs.dirs'),
    'XDG_DOWNLOAD_DIR="$HOME/받은 파일"\nXDG_PICTURES_DIR="/data/pictures"\n',
  );
  const places = { home, platform: 'linux', env: { XDG_CONFIG_HOME: home } } as const;
  expect(systemFolder('downloads', places)).toBe(join(home, '받은 파일'));
  expect(systemFolder('pictures', places)).toBe('/data/pictures');
  expect(systemFolder('documents', places)).toBe(join(home, 'Documents'));
  await rm(home, { recursive: true });
});
