/** One running program per user-data folder. Whoever comes second hands its command line over and ends. */
import { createHash } from 'node:crypto';
import { lstatSync, mkdirSync, rmdirSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

export interface CommandLine {
  argv: readonly string[];
  workingFolder: string;
}

const RETRY_MS = 20;
/** Nobody needs longer between the two steps that the guard protects, so an older one belongs to a dead process. */
const GUARD_LIFETIME_MS = 5_000;

/** False: a running program has taken `own`. The lock lives as long as this process. */
export async function takeInstanceLock(
  userDataFolder: string,
  own: CommandLine,
  onSecondStart: (second: CommandLine) => void,
): Promise<boolean> {
  const address = lockAddress(userDataFolder);
  for (;;) {
    if (await handOver(address, own)) return false;
    // Between its first and its last step a socket refuses everybody, as one left by a dead process does. So only the
    // holder of the guard may judge and replace it.
    if (enterGuard(address)) {
      try {
        if (await handOver(address, own)) return false;
        if (process.platform !== 'win32') rmSync(address, { force: true });
        await listen(address, onSecondStart);
        return true;
      } finally {
        rmdirSync(guardFolder(address));
      }
    }
    await wait(RETRY_MS);
  }
}

/** Outside the user-data folder, whose path may be longer than the system allows for a socket. */
function lockAddress(userDataFolder: string): string {
  const name = createHash('sha256').update(resolve(userDataFolder)).digest('hex').slice(0, 24);
  return process.platform === 'win32' ? `\\\\.\\pipe\\tarvexbrd-${name}` : join(lockFolder(), name);
}

/** Links that sign somebody in pass through here, so nobody else may have made the folder. */
function lockFolder(): string {
  const user = process.getuid?.();
  const folder = join(tmpdir(), `tarvexbrd-${user ?? 'instances'}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const { uid, mode } = lstatSync(folder);
  if (user === undefined || (uid === user && (mode & 0o077) === 0)) return folder;
  throw Object.assign(new Error(`${folder} is open to somebody else.`), { code: 'instance_lock_refused' });
}

function guardFolder(address: string): string {
  return process.platform === 'win32' ? join(lockFolder(), address.slice(-24)) : `${address}.guard`;
}

function enterGuard(address: string): boolean {
  const guard = guardFolder(address);
  try {
    mkdirSync(guard);
    return true;
  } catch {
    const made = statSync(guard, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    if (Date.now() - made > GUARD_LIFETIME_MS) rmSync(guard, { recursive: true, force: true });
    return false;
  }
}

/** True once the running program has confirmed it. */
function handOver(address: string, own: CommandLine): Promise<boolean> {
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

/** Unlike the stream's own helpers this leaves the other direction open. */
function readAll(socket: Socket): Promise<string> {
  return new Promise((settle, reject) => {
    const chunks: Buffer[] = [];
    socket.on('data', (chunk: Buffer) => chunks.push(chunk));
    socket.once('end', () => settle(Buffer.concat(chunks).toString()));
    socket.once('error', reject);
  });
}
