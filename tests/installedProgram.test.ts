/** The installed program: it needs no files of this repository, and installs only signed updates from its feed. */
import { execFileSync, spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, createReadStream, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { packageProgram } from '../scripts/package.ts';
import { type SignedRelease, signRelease } from '../src/desktop/system/updater/release.ts';
import { startLocalCloud } from './support/program.ts';

const NEW_VERSION = '9.9.0';
const OLD_VERSION = '1.0.0';
const PATIENT = { timeout: 240_000, interval: 200 };
/** The program logs this line after its update check. */
const STARTED = '[Auth] IPC handlers registered';

/**
 * Everything the tests write goes below this temporary folder: the release, the installed copy,
 * the home folder and the trial package. One removal at the end therefore clears it all.
 */
const folder = mkdtempSync(join(tmpdir(), 'tarvexbrd-installed-'));
const installed = join(folder, 'Tarvexbrd');
const configuration = join(installed, 'desktop-public-config.json');
/**
 * This path lies below the HOME that the started program receives, so the tests read its logs and
 * not those of the person running them.
 */
const logs = join(folder, 'home', '.config', 'tarvexbrd', 'logs');
/**
 * Each call makes a new key pair, so two calls give keys that do not match each other.
 */
const pem = () => generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }) as string;

let feed: Server;
/** The signed release, and its description in the feed. */
let signed: SignedRelease;
/**
 * The feed serialises this value anew for each request, so a test chooses the offered release by
 * assigning it before it starts the program.
 */
let described: unknown;
let env: NodeJS.ProcessEnv;

beforeAll(async () => {
  feed = createServer(({ url = '' }, answer) => {
    if (url.endsWith('.json')) answer.end(JSON.stringify(described));
    else createReadStream(join(folder, 'release', url)).pipe(answer);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which can be read only once the server is
  // listening. The listener is attached in the same turn as the listen call, so the event cannot
  // be missed.
  const [cloud] = await Promise.all([startLocalCloud(), once(feed, 'listening')]);
  const release = await packageProgram({
    target: join(folder, 'release'),
    version: NEW_VERSION,
    env: { ...cloud.environment },
    feed: `http://127.0.0.1:${(feed.address() as AddressInfo).port}`,
    signingKey: pem(),
  });
  signed = JSON.parse(readFileSync(join(folder, 'release', `${process.platform}-${process.arch}.json`), 'utf8'));
  cpSync(release.folder, installed, { recursive: true });
  const facts = join(installed, 'package.json');
  // The package was built as 9.9.0, and only the installed copy is relabelled as 1.0.0. The same
  // build thus serves as both the old version and the update.
  writeFileSync(facts, readFileSync(facts, 'utf8').replace(NEW_VERSION, OLD_VERSION));
  // This replaces the whole environment of the child process, so no other variables of the test
  // run reach it.
  env = {
    PATH: process.env.PATH,
    HOME: join(folder, 'home'),
    TARVEXBRD_SECRETS_KEYFILE: join(folder, 'home', 'secrets.key'),
    TARVEXBRD_HEADLESS: '1',
    TARVEXBRD_HOST_MAP: cloud.environment.TARVEXBRD_HOST_MAP,
    TARVEXBRD_HOST_AUTHORITY: cloud.environment.TARVEXBRD_HOST_AUTHORITY,
  };
});
afterAll(() => {
  feed.close();
  rmSync(folder, { recursive: true });
});

/**
 * Starts a program from the given folder and collects both output streams in one string. The exit
 * promise is created at once, so even a very early exit is caught, and output is a function
 * because the text keeps growing.
 */
function start(folder = installed) {
  const program = spawn(join(folder, 'tarvexbrd'), { env, stdio: ['ignore', 'pipe', 'pipe'] });
  let output = '';
  for (const stream of [program.stdout, program.stderr]) {
    // Setting the encoding keeps a multi-byte character whole when it is split between two chunks,
    // which matters for Korean messages.
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }
  return { program, exited: once(program, 'exit'), output: () => output };
}

const version = () => JSON.parse(readFileSync(join(installed, 'package.json'), 'utf8')).version;

it.each([
  ['is damaged', () => writeFileSync(configuration, '{"SUPABASE_URL":'), 'desktop_public_config_read_failed'],
  ['is missing', () => rmSync(configuration), 'desktop_public_config_missing_file'],
])('shows an error and exits when its configuration %s', async (_case, spoil, code) => {
  // The tests share one installation, so the original bytes are kept in memory and written back
  // after the case, whether the file was damaged or removed.
  const intact = readFileSync(configuration);
  spoil();
  const { exited, output } = start();
  // The exit event gives a code and a signal. Here that means code 1 and no signal, so the program
  // ended by itself.
  expect(await exited).toEqual([1, null]);
  // The sentence before the code is in the language of the system.
  expect(output()).toMatch(new RegExp(`: ${code}$`, 'm'));
  writeFileSync(configuration, intact);
});

// The releases are built by functions because the table is evaluated before beforeAll has assigned
// the signed release. The first case signs with a new key, and the second changes the checksum but
// keeps the existing signature.
it.each<[string, () => SignedRelease, string]>([
  ['with an unknown signature', () => signRelease(signed, pem()), 'update_feed_untrusted'],
  ['with a wrong checksum', () => ({ ...signed, sha256: '0'.repeat(64) }), 'update_feed_untrusted'],
])('keeps the old version when the feed offers a release %s', async (_case, forge, refusal) => {
  described = forge();
  const { program, exited, output } = start();
  // The line appears after the update check, so waiting for it ensures that the offer has been
  // judged before the program is told to stop.
  await vi.waitFor(() => expect(output()).toContain(STARTED), PATIENT);
  program.kill('SIGTERM');
  expect(await exited).toEqual([0, null]);
  expect(version()).toBe(OLD_VERSION);
  expect(readFileSync(join(logs, 'desktop-update.log'), 'utf8')).toContain(refusal);
});

/** Returns the process id of the program that the installer has started. */
function restartedProcess(): number {
  // The equals signs suppress the column headers, so each line is a process id, a parent id and
  // the arguments.
  const running = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' }).split('\n');
  // A line such as "  4242     1 /path/main.js" becomes [4242, 1]. With [50, 1] and [51, 50] in
  // the list, the filter below drops 51, because its parent 50 is listed too.
  const found = running
    .filter((line) => line.endsWith(join(installed, 'dist', 'main', 'main.js')))
    .map((line) => line.trim().split(/\s+/, 2).map(Number));
  // A process that the program has just started has the same arguments for a moment.
  const programs = found.filter(([, parent]) => !found.some(([id]) => id === parent));
  expect(programs).toHaveLength(1);
  return programs[0]?.[0] ?? Number.NaN;
}

/**
 * A busy computer may not reach the feed in time and starts the old version. The next start then installs the update.
 */
async function startUntilReplaced(): Promise<void> {
  const { program, exited, output } = start();
  const isUp = vi.waitFor(() => expect(output()).toContain(STARTED), PATIENT).then(() => true);
  // There are two outcomes: the log line appears, which means that the old version stayed up, or
  // the process exits first to be replaced.
  const startedAsItIs = await Promise.race([isUp, exited.then(() => false)]);
  if (startedAsItIs) program.kill('SIGTERM');
  // Both outcomes must end with code 0. Waiting for the exit also keeps a retry from overlapping
  // with the previous run.
  expect(await exited).toEqual([0, null]);
  if (startedAsItIs) await startUntilReplaced();
}

it('installs an update at launch and restarts as the new version', async () => {
  described = signed;
  await startUntilReplaced();
  // Without the multiline flag the dollar sign matches only the end of the whole file. The message
  // must therefore be the last entry, which is so once the new version has made its own check.
  await vi.waitFor(() => {
    expect(readFileSync(join(logs, 'desktop-update.log'), 'utf8')).toMatch(/There is no newer version\n$/);
  }, PATIENT);
  expect(version()).toBe(NEW_VERSION);
  // The restarted program was not spawned by this test, so there is no exit event to await. It is
  // stopped by its process id, and its end is read from the timing log instead.
  process.kill(restartedProcess(), 'SIGTERM');
  await vi.waitFor(() => {
    // Each line of this log is one JSON record, and the last one belongs to the latest run.
    const runs = readFileSync(join(logs, 'startup-timing.log'), 'utf8').trim().split('\n');
    expect(JSON.parse(runs.at(-1) ?? '')).toMatchObject({ app: NEW_VERSION, packaged: true, end: 'quit' });
  }, PATIENT);
});

it('includes the local cloud when it was packaged without a server', async () => {
  // The empty environment names no server, and no feed or signing key is passed either.
  const release = await packageProgram({ target: join(folder, 'trial'), env: {} });
  const { program, exited, output } = start(release.folder);
  await vi.waitFor(() => expect(output()).toContain('[Supabase] 연결 성공'), PATIENT);
  program.kill('SIGTERM');
  expect(await exited).toEqual([0, null]);
});
