/*
 * Checks which addresses may be opened and how targets reach the system's opener. The address
 * tests use the recording shell, which runs the real checks but starts no program. The Linux tests
 * run the real launch path against a script named `xdg-open` that comes first in `PATH`, so its
 * output and exit code decide the outcome.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createRecordingShell, createShell } from './shell.ts';

describe('opening web addresses', () => {
  // The opener receives the parsed form of the address, so the scheme becomes lower case and a
  // bare host gains a slash.
  it.each([
    ['https://example.com/a?b=1&c=$(x)', 'https://example.com/a?b=1&c=$(x)'],
    ['HTTP://example.com', 'http://example.com/'],
    ['mailto:somebody@example.com?subject=hi', 'mailto:somebody@example.com?subject=hi'],
  ])('opens %s', async (url, target) => {
    const shell = createRecordingShell();
    await shell.openExternal(url);
    expect(shell.opened).toEqual([{ kind: 'address', target }]);
  });

  // A Windows path does parse as an address, with the scheme `c:`, and is refused by the scheme
  // list. `--help` doesn't parse at all.
  it.each([
    'file:///etc/passwd',
    'javascript:alert(1)',
    'smb://server/share',
    '--help',
    'C:\\Windows\\notepad.exe',
    '',
  ])('refuses %j', async (url) => {
    const shell = createRecordingShell();
    await expect(shell.openExternal(url)).rejects.toMatchObject({ code: 'external_address_refused' });
    expect(shell.opened).toEqual([]);
  });
});

describe.runIf(process.platform === 'linux')('opening things with the system', () => {
  let folder: string;

  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), 'shell-'));
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  });
  afterEach(async () => {
    vi.unstubAllEnvs();
    await rm(folder, { recursive: true });
  });

  async function standIn(script: string) {
    await writeFile(join(folder, 'xdg-open'), `#!/bin/sh\n${script}`);
    await chmod(join(folder, 'xdg-open'), 0o755);
  }

  it('passes any path as a single argument', async () => {
    // Records the argument count and the first argument. A path split at its spaces would give a
    // count above 1, and an evaluated `$(…)` would change the text.
    await standIn(`printf '%s|' "$#" "$1" > ${folder}/asked`);
    const path = join(folder, 'a b; $(touch owned) "c".txt');
    // The file has to exist, because `openPath` reports a missing path without starting the
    // opener.
    await writeFile(path, '');
    expect(await createShell().openPath(path)).toBe('');
    expect(await readFile(join(folder, 'asked'), 'utf8')).toBe(`1|${path}|`);
  });

  it('uses the fallback browser only for web addresses', async () => {
    await standIn('exit 3');
    const browse = vi.fn(async () => '');
    const shell = createShell({ browse });
    await shell.openExternal('https://example.com');
    expect(browse).toHaveBeenCalledExactlyOnceWith('https://example.com/');
    // The fallback would have succeeded here, so the rejection shows that a mail address doesn't
    // reach it.
    await expect(shell.openExternal('mailto:a@example.com')).rejects.toMatchObject({ message: 'external_open_failed' });
  });

  it('reports failures', async () => {
    await standIn('exit 3');
    expect(await createShell().openPath(folder)).toBe('xdg-open ended with code 3');
    expect(await createShell().openPath(join(folder, 'missing'))).toContain('does not exist');
    // Without a `browse` option there is no fallback, and the opener's failure becomes the
    // rejection.
    await expect(createShell().openExternal('https://example.com')).rejects.toMatchObject({
      message: 'external_open_failed',
    });
  });
});
