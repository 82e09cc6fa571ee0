/** Allows one running program per user-data folder. A second start hands its command line to the first one and ends. */
import { createHash } from 'node:crypto';
import { mkdirSync, rmSync, statSync } from 'node:fs';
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

/** Returns false if a running program has accepted `own`. Otherwise this process holds the lock until it ends. */
export async function takeInstanceLock(
  userDataFolder: string,
  own: CommandLine,
  onSecondStart: (second: CommandLine) => void,
): Promise<boolean> {
  const folder = lockFolder(userDataFolder);
  const address = lockAddress(userDataFolder, folder);
  for (;;) {
    if (await sendCommandLine(address, own)) return false;
    // While another start is setting up its socket, the socket refuses connections, just like one left by a dead
    // process. So only the holder of the guard may decide that a socket is stale and replace it.
    const guard = process.platform === 'win32' ? join(folder, address.slice(-24)) : `${address}.guard`;
    if (acquireGuard(guard)) {
      try {
        if (await sendCommandLine(address, own)) return false;
        if (process.platform !== 'win32') rmSync(address, { force: true });
        await listen(address, onSecondStart);
        return true;
      } finally {
        // Another start removes a guard that seems abandoned, so it may be gone already.
        rmSync(guard, { recursive: true, force: true });
      }
    }
    await wait(RETRY_MS);
  }
}

/** The socket lies outside the user-data folder, because that path may exceed the system's length limit for sockets. */
function lockAddress(userDataFolder: string, folder: string): string {
  const name = createHash('sha256').update(resolve(userDataFolder)).digest('hex').slice(0, 24);
  return process.platform === 'win32' ? `\\\\.\\pipe\\tarvexbrd-${name}` : join(folder, name);
}

/** Sign-in links pass through this folder, so it must not be accessible to other users. */
function lockFolder(userDataFolder: string): string {
  const usual = join(tmpdir(), `tarvexbrd-${process.getuid?.() ?? 'instances'}`);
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
  } catch {
    const made = statSync(guard, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    // If the clock was set back, the time of an old guard is in the future.
    if (Math.abs(Date.now() - made) > GUARD_LIFETIME_MS) rmSync(guard, { recursive: true, force: true });
    return false;
  }
}

/** Returns true once the running program has confirmed that it received the command line. */
function sendCommandLine(address: string, own: CommandLine): Promise<boolean> {
  return new Promise((settle) => {
    const socket = connect(address, () => socket.end(JSON.stringify(own)));
    readAll(socket).then(
      (answer) => settle(answer === 'taken'),
      () => settle(false),
    );
  });
}

function listen(address: string, onSecondStart: (second: CommandLine) => void): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    receive(socket, onSecondStart).catch(() => socket.destroy());
  });
  server.unref();
  return new Promise((settle, reject) => {
    server.once('error', reject);
    server.listen(address, () => settle(server));
  });
}

async function receive(socket: Socket, onSecondStart: (second: CommandLine) => void) {
  const { argv, workingFolder } = JSON.parse(await readAll(socket)) as CommandLine;
  socket.end('taken');
  onSecondStart({ argv: argv.map(String), workingFolder: String(workingFolder) });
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
