/*
 * Checks the steps around a browser start: finding an installed program, building its command
 * line, preparing its profile folder and cleaning up copies of files. The cases share one
 * temporary folder that exists from the first case to the last, so each uses its own names in it.
 * Cases that need Linux or root are skipped elsewhere. The root cases also create folders in
 * `/var/tmp`, which the shared cleanup doesn't reach, so they delete these themselves.
 */
import { spawnSync } from 'node:child_process';
import {
  chownSync,
  existsSync,
  mkdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { browserArguments } from './browserArguments.ts';
import { prepareBrowserProfile } from './browserProfile.ts';
import { locateBrowser, requireDisplay } from './locateBrowser.ts';
import { createReadableCopies } from './readableCopies.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'browser-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

describe('locating the browser', () => {
  const windowsFolders = { ProgramFiles: 'C:\\Programs', LocalAppData: 'C:\\Me' };
  const edge = 'C:\\Programs\\Microsoft\\Edge\\Application\\msedge.exe';
  const ownChrome = 'C:\\Me\\Google\\Chrome\\Application\\chrome.exe';
  // Each row holds the platform, the environment, the installed programs and the expected one. In
  // the second row the path from the environment wins over a browser in `PATH`, and in the third
  // the user's own Chrome wins over Edge.
  it.each([
    ['linux', { PATH: '/usr/bin:/opt/bin' }, ['/opt/bin/google-chrome'], '/opt/bin/google-chrome'],
    ['linux', { PATH: '/usr/bin', TARVEXBRD_BROWSER: '/my/own' }, ['/usr/bin/chromium', '/my/own'], '/my/own'],
    ['win32', windowsFolders, [edge, ownChrome], ownChrome],
    ['win32', windowsFolders, [edge], edge],
  ] as const)('%s with %o', (platform, env, installed: readonly string[], found) => {
    expect(locateBrowser({ platform, env, isProgram: (path) => installed.includes(path) })).toBe(found);
  });

  it.runIf(process.platform === 'linux')('skips Chromium from the Snap Store, which cannot read the profile', () => {
    const programs = join(folder, 'programs');
    mkdirSync(programs);
    const install = (name: string, script: string) =>
      writeFileSync(join(programs, name), `#!/bin/sh\n${script} "$@"\n`, { mode: 0o755 });
    install('snap', 'exec snapd');
    // The two Snap variants differ: `chromium` is a link to the `snap` program, while
    // `chromium-browser` is a script that starts a path under `/snap/bin`.
    symlinkSync('snap', join(programs, 'chromium'));
    install('chromium-browser', 'exec /snap/bin/chromium');
    const locate = () => locateBrowser({ platform: 'linux', env: { PATH: programs } });
    expect(locate).toThrow(expect.objectContaining({ code: 'browser_is_snap' }));
    // The same search succeeds once another browser is there, so a Snap program is passed over and
    // does not end the search.
    install('microsoft-edge', 'exec /opt/microsoft/msedge/msedge');
    expect(locate()).toBe(join(programs, 'microsoft-edge'));
  });

  it.each([
    ['no browser', () => locateBrowser({ env: {}, isProgram: () => false }), 'browser_not_found'],
    ['a wrong name for it', () => locateBrowser({ env: { TARVEXBRD_BROWSER: '/none' } }), 'browser_not_found'],
    ['no screen', () => requireDisplay({ env: {}, platform: 'linux' }), 'display_missing'],
  ])('reports in one line that there is %s', (_case, start, code) => {
    expect(start).toThrow(expect.objectContaining({ code, message: expect.stringMatching(/^[^\n]+$/) }));
  });
});

describe('the browser command line', () => {
  const settings = {
    profileFolder: '/profile',
    headless: false,
    pagesPort: 1234,
    trustedKeys: ['key'],
    language: 'ko-KR',
    debuggingPort: false,
  };

  it('maps hosts to this computer and opens no debugging port', () => {
    const args = browserArguments({ ...settings, hostMap: '*.objects.example=127.0.0.1:43210' });
    expect(args).toContain(
      '--host-resolver-rules=MAP app.localhost:80 127.0.0.1:1234,MAP *.app.localhost:80 127.0.0.1:1234,MAP *.objects.example:443 127.0.0.1:43210',
    );
    expect(args.join(' ')).not.toContain('--remote-debugging-port');
  });

  // The first mapping leaves this computer, the second tries to append another rule after the
  // port, and the third has no address.
  it.each(['bank.example=203.0.113.5:443', 'a=127.0.0.1:1 MAP * evil.example', 'a'])(
    'refuses the host mapping %s',
    (hostMap) => {
      expect(() => browserArguments({ ...settings, hostMap })).toThrow(
        expect.objectContaining({ code: 'host_map_invalid' }),
      );
    },
  );
});

describe('the browser profile', () => {
  it('starts with our settings and is not overwritten later', () => {
    // A user id other than 0 keeps the profile in the given folder, even when the tests themselves
    // run as root.
    const profile = prepareBrowserProfile(join(folder, 'profile'), { userId: 1_000 });
    const file = join(profile.folder, 'Default', 'Preferences');
    expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ credentials_enable_service: false });
    // The mask keeps the permission bits of the group and of others, so mode 0o600 gives 0.
    expect(statSync(file).mode & 0o077).toBe(0);
    writeFileSync(file, 'changed');
    // The second call finds the `Default` folder and therefore doesn't write the preferences
    // again.
    prepareBrowserProfile(join(folder, 'profile'), { userId: 1_000 });
    expect(readFileSync(file, 'utf8')).toBe('changed');
  });

  it.runIf(process.getuid?.() === 0)('is refused when its folder belongs to another user', async () => {
    const { folder: own, user } = prepareBrowserProfile(join(folder, 'root'), { env: {} });
    expect(statSync(own)).toMatchObject({ uid: user?.uid });
    await rm(own, { recursive: true });
    mkdirSync(own);
    // The id 4242 is neither root nor the expected owner 65534, which an empty environment
    // selects. Either of those two would be accepted.
    chownSync(own, 4_242, 4_242);
    expect(() => prepareBrowserProfile(join(folder, 'root'), { env: {} })).toThrow(
      expect.objectContaining({ code: 'browser_profile_refused' }),
    );
    await rm(own, { recursive: true });
  });
});

/** Only root can change the owner of files. */
it.runIf(process.getuid?.() === 0)('deletes the readable copies of killed programs, but not those in use', async () => {
  // `spawnSync` returns after the process has ended, so the first id belongs to a finished process
  // and the second to this running one.
  const killed = spawnSync(process.execPath, ['--version']).pid;
  const left = [killed, process.pid].map((processId) => `/var/tmp/tarvexbrd-files-${processId}-test`);
  for (const path of left) {
    mkdirSync(path, { recursive: true });
    // Both folders get the same old time, so that only the process id in their names tells them
    // apart.
    utimesSync(path, 0, 0);
  }
  const plan = join(folder, 'plan.txt');
  writeFileSync(plan, 'Oak');
  const copies = createReadableCopies({ uid: 65_534, gid: 65_534 });
  const copy = await copies.createCopy(plan);
  expect(copies.originalOf(copy)).toBe(plan);
  expect(left.map(existsSync)).toEqual([false, true]);
  for (const path of [left[1]!, dirname(dirname(copy))]) await rm(path, { recursive: true });
});
