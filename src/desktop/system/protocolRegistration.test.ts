/*
 * Registers a scheme with the real desktop tools and checks that an opened address reaches the
 * program unchanged. A small script serves as the handler and leaves its arguments in a file,
 * which the tests read back. A last test replaces the runner to cover refusal on each platform.
 */
import { spawnSync } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { runProgram } from './program.ts';
import { registerProtocol } from './protocolRegistration.ts';

let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'protocol-'));
  // The desktop entry and the default handler are written below these folders, so the user's own
  // settings stay untouched. `runProgram` copies the environment at each call and passes the
  // folders on to the tools.
  for (const name of ['HOME', 'XDG_DATA_HOME', 'XDG_CONFIG_HOME']) vi.stubEnv(name, folder);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

const hasDesktopTools = process.platform === 'linux' && !spawnSync('xdg-mime', ['--version']).error;
const hasDesktopLauncher = !spawnSync('gio', ['version']).error;

describe.runIf(hasDesktopTools)('protocol registration on Linux', () => {
  /** Registers a program that writes its arguments to a file. */
  async function register(name: string, args: string[]) {
    const program = join(folder, name);
    // Dropping the first two entries, Node and the script itself, leaves the registered arguments
    // followed by the address.
    const note = `import { writeFileSync } from 'node:fs';
      writeFileSync(import.meta.dirname + '/got', JSON.stringify(process.argv.slice(2)));`;
    await writeFile(program, note);
    const command = process.execPath;
    expect(await registerProtocol({ scheme: 'sample-link', name: 'Sample', command, args: [program, ...args] })).toBe(
      true,
    );
  }
  const got = async () => JSON.parse(await readFile(join(folder, 'got'), 'utf8'));
  // A shell would act on `&` and `$(b)`, so the address arrives whole only if no step lets a shell
  // interpret it.
  const address = 'sample-link://auth/callback#token=a&type=$(b)';

  it('passes the opened address to the registered program', async () => {
    await register('program.mjs', ['--profile=a']);
    // The opener only looks for handlers if a display is set.
    await runProgram('xdg-open', [address], { environment: { DISPLAY: ':0' } });
    expect(await got()).toEqual(['--profile=a', address]);
  });

  it.runIf(hasDesktopLauncher)('escapes names and arguments so that a desktop reads them correctly', async () => {
    // Holds each character that `quoteForEntry` treats specially, and spaces, which force the
    // quotes.
    const odd = ['--profile=100% "a" $HOME `b` \\c'];
    await register('my "odd" $program.mjs', odd);
    await runProgram('gio', ['launch', join(folder, 'applications', 'sample-link-handler.desktop'), address]);
    // The launcher may return before the program has written its file. A failed read is repeated
    // too.
    await vi.waitFor(async () => expect(await got()).toEqual([...odd, address]));
  });
});

it('returns false when the system refuses', async () => {
  const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const handler = { scheme: 'sample-link', name: 'Sample', command: '/bin/sample', args: [] };
  for (const platform of ['linux', 'win32', 'darwin'] as const) {
    // A null result means that the tool can't be run. On macOS the registration fails even
    // earlier, because the command lies in no `.app` bundle.
    expect(await registerProtocol(handler, { platform, run: async () => null })).toBe(false);
  }
  expect(log).toHaveBeenCalledTimes(3);
});
