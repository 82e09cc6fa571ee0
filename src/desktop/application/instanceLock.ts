/** Allows one running program per user-data folder. A second start hands its command line to the first one and ends. */
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { makePrivateFolder } from './privateFolder.ts';

export interface CommandLine {
  argv: readonly string[];
  workingFolder: string;
}

const RETRY_MS = 20;
/** The steps that the guard protects take far less time, so an older guard was left by a process that died. */
const GUARD_LIFETIME_MS = 5_000;
/** A running program answers at once, unless its computer is very busy. */
const ANSWER_TIMEOUT_MS = 10_000;
/** A program that is quitting may still have to upload files. */
const QUIT_TIMEOUT_MS = 30_000;
const DISK_ERRORS = new Set<string | undefined>(['ENOSPC', 'EDQUOT', 'EROFS']);
/** Every start must use the same folder, but on Linux some shells change TMPDIR. */
const TEMP_FOLDER = process.platform === 'linux' ? '/tmp' : tmpdir();

/**
 * Returns false if a running program has accepted `own`. Otherwise this process holds the lock until it ends.
 *
 * `onSecondStart` returns false if this program is already quitting. The second start then waits until this process has
 * ended, and starts the program again.
 */
export async function takeInstanceLock(
  userDataFolder: string,
  own: CommandLine,
  onSecondStart: (second: CommandLine) => boolean,
  { answerTimeoutMs = ANSWER_TIMEOUT_MS, quitTimeoutMs = QUIT_TIMEOUT_MS, tempFolder = TEMP_FOLDER } = {},
): Promise<boolean> {
  const folder = lockFolder(userDataFolder, tempFolder);
  const address = lockAddress(userDataFolder, folder);
  const processFile = `${join(folder, lockName(userDataFolder))}.pid`;
  const passOn = () => sendCommandLine(address, own, { processFile, answerTimeoutMs });
  const quitDeadline = Date.now() + quitTimeoutMs;
  for (;;) {
    let answer = await passOn();
    // While another start is setting up its socket, the socket refuses connections, just like one left by a dead
    // process. So only the holder of the guard may decide that a socket is stale and replace it.
    const guard = process.platform === 'win32' ? join(folder, address.slice(-24)) : `${address}.guard`;
    if (!answer && acquireGuard(guard)) {
      try {
        answer = await passOn();
        if (!answer) {
          if (process.platform !== 'win32') rmSync(address, { force: true });
          await listen(address, onSecondStart);
          writeProcessId(processFile);
          // Don't delete these files when this process exits: it still saves its data then, and the next start would no
          // longer wait for that.
          return true;
        }
      } finally {
        // Another start removes a guard that seems abandoned, so it may be gone already.
        rmSync(guard, { recursive: true, force: true });
      }
    }
    if (answer === 'taken') return false;
    if (answer === 'quitting' && Date.now() > quitDeadline) throw codedError('program_still_quitting');
    await wait(RETRY_MS);
  }
}

/** The socket lies outside the user-data folder, because that path may exceed the system's length limit for sockets. */
function lockAddress(userDataFolder: string, folder: string): string {
  const name = lockName(userDataFolder);
  return process.platform === 'win32' ? `\\\\.\\pipe\\tarvexbrd-${name}` : join(folder, name);
}

function lockName(userDataFolder: string): string {
  return createHash('sha256').update(resolve(userDataFolder)).digest('hex').slice(0, 24);
}

/** Sign-in links pass through this folder, so it must not be accessible to other users. */
function lockFolder(userDataFolder: string, tempFolder: string): string {
  const usual = join(tempFolder, `tarvexbrd-${process.getuid?.() ?? 'instances'}`);
  if (makePrivateFolder(usual)) return usual;
  // Another user has created this folder, and must not be able to keep the program from starting.
  const own = join(userDataFolder, 'lock');
  if (makePrivateFolder(own)) return own;
  throw Object.assign(new Error(`${usual} and ${own} are open to other users.`), { code: 'instance_lock_refused' });
}

function acquireGuard(guard: string): boolean {
  try {
    mkdirSync(guard);
    return true;
  } catch (error) {
    // Retrying doesn't help then, and the program would never start nor say why.
    if (DISK_ERRORS.has((error as NodeJS.ErrnoException).code)) throw error;
    const made = statSync(guard, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    // If the clock was set back, the time of an old guard is in the future.
    if (Math.abs(Date.now() - made) > GUARD_LIFETIME_MS) rmSync(guard, { recursive: true, force: true });
    return false;
  }
}

/**
 * Returns null if no program is running. Throws `program_not_responding`, with the id of the process, if the running
 * program doesn't answer.
 */
function sendCommandLine(
  address: string,
  own: CommandLine,
  { processFile, answerTimeoutMs }: { processFile: string; answerTimeoutMs: number },
): Promise<'taken' | 'quitting' | null> {
  return new Promise((settle, reject) => {
    const socket = connect(address, () => socket.end(JSON.stringify(own)));
    // The system accepts connections on behalf of a frozen process, which then never reads them.
    const timer = setTimeout(() => {
      socket.destroy();
      reject(codedError('program_not_responding', { pid: readProcessId(processFile) }));
    }, answerTimeoutMs);
    readAll(socket)
      .then(
        (answer) => settle(answer === 'taken' || answer === 'quitting' ? answer : null),
        () => settle(null),
      )
      .finally(() => clearTimeout(timer));
  });
}

function writeProcessId(file: string): void {
  try {
    writeFileSync(file, String(process.pid), { mode: 0o600 });
  } catch {
    // The program also works without this file, for example if the temporary folder is full. It is only needed to end a
    // frozen program.
  }
}

function readProcessId(file: string): number | null {
  try {
    return Number(readFileSync(file, 'utf8')) || null;
  } catch {
    // An older version of the program is running, which doesn't write this file, or there was no space for it.
    return null;
  }
}

function codedError(code: string, details: { pid?: number | null } = {}): Error {
  return Object.assign(new Error(code), { code, ...details });
}

function listen(address: string, onSecondStart: (second: CommandLine) => boolean): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    receive(socket, onSecondStart).catch(() => socket.destroy());
  });
  server.unref();
  return new Promise((settle, reject) => {
    server.once('error', reject);
    server.listen(address, () => settle(server));
  });
}

async function receive(socket: Socket, onSecondStart: (second: CommandLine) => boolean) {
  const { argv, workingFolder } = JSON.parse(await readAll(socket)) as CommandLine;
  const isAccepted = onSecondStart({ argv: argv.map(String), workingFolder: String(workingFolder) });
  socket.end(isAccepted ? 'taken' : 'quitting');
}

/** Unlike Node's own stream helpers, this leaves the writing side of the socket open for the answer. */
function readAll(socket: Socket): Promise<string> {
  return new Promise((settle, reject) => {
    const chunks: Buffer[] = [];
    socket.on('data', (chunk: Buffer) => chunks.push(chunk));
    socket.once('end', () => settle(Buffer.concat(chunks).toString()));
    socket.once('error', reject);
  });
}
