/** For tests: a separate user-data folder and a signed-in user. */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, vi } from 'vitest';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { testSession } from '../../supabase/auth/testBackEnd.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';

export const USERS = ['3f2504e0-4f89-41d3-9a0c-0305e82c3301', '3f2504e0-4f89-41d3-9a0c-0305e82c3302'] as const;

export function signIn(userId: string = USERS[0]): void {
  authSessionProvider.beginSessionIncarnation(testSession(userId));
}

export function setUpVrAccount() {
  const account = { userData: '' };
  beforeEach(() => {
    account.userData = realpathSync(mkdtempSync(join(tmpdir(), 'tarvexbrd-vr-')));
    bindAppPaths({ userDataFolder: account.userData, packaged: false, platform: 'linux' });
    signIn();
    vi.spyOn(console, 'warn').mockImplementation(() => {});
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
    authSessionProvider.clearCurrentSession();
    rmSync(account.userData, { recursive: true, force: true });
  });
  return account;
}

/** Every color results in a different file. */
export function panorama(width: number, height: number, background = '#887766') {
  return sharp({ create: { width, height, channels: 3, background } });
}
