/**
 * Starts a Postgres server for the tests, with its data in a new folder. It uses the Postgres of the Debian package.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync } from 'node:fs';
import { chown, mkdir, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';

const VERSIONS = '/usr/lib/postgresql';
const SETTINGS = {
  listen_addresses: '127.0.0.1',
  unix_socket_directories: '',
  // Each test worker runs several clouds, and each cloud opens up to ten connections.
  max_connections: '400',
  // The data is deleted after the run, so it needn't survive a power failure.
  fsync: 'off',
};

export interface PostgresServer {
  /** Connection URL without a database name. */
  address: string;
  stop(): Promise<void>;
}

/** Returns null if Postgres is not installed. */
export async function startPostgresServer(folder: string): Promise<PostgresServer | null> {
  const programs = findPrograms();
  if (!programs) return null;
  const data = join(folder, 'data');
  const password = randomBytes(16).toString('hex');
  const passwordFile = join(folder, 'password');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(passwordFile, password, { mode: 0o600 });
  // Postgres refuses to run as root.
  const user = process.getuid?.() === 0 ? { uid: idOf('-u'), gid: idOf('-g') } : {};
  if (user.uid) for (const path of [folder, passwordFile]) await chown(path, user.uid, user.gid);

  const options = { ...user, cwd: folder };
  const initialize = ['-D', data, '-U', 'postgres', '--auth=scram-sha-256', `--pwfile=${passwordFile}`, '--no-sync'];
  execFileSync(join(programs, 'initdb'), [...initialize, '--encoding=UTF8', '--locale=C.UTF-8'], options);
  const port = await findFreePort();
  const settings = Object.entries(SETTINGS).flatMap(([name, value]) => ['-c', `${name}=${value}`]);
  const server = spawn(join(programs, 'postgres'), ['-D', data, '-p', String(port), ...settings], {
    ...options,
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  await waitUntilReady(server);
  return {
    address: `postgres://postgres:${password}@127.0.0.1:${port}`,
    async stop() {
      // SIGINT is Postgres's "fast shutdown": it closes open connections instead of waiting for them.
      server.kill('SIGINT');
      if (server.exitCode === null) await once(server, 'exit');
    },
  };
}

function findPrograms(): string | undefined {
  if (!existsSync(VERSIONS)) return;
  const folders = readdirSync(VERSIONS).map((version) => join(VERSIONS, version, 'bin'));
  return folders.filter((folder) => existsSync(join(folder, 'initdb'))).at(-1);
}

function idOf(kind: '-u' | '-g'): number {
  return Number(execFileSync('id', [kind, 'postgres'], { encoding: 'utf8' }));
}

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  server.close();
  return typeof address === 'object' && address ? address.port : 0;
}

function waitUntilReady(server: ChildProcess): Promise<void> {
  let log = '';
  return new Promise((ready, failed) => {
    server.on('exit', () => failed(new Error(`Postgres could not start.\n${log}`)));
    server.stderr?.setEncoding('utf8').on('data', (text: string) => {
      log = (log + text).slice(-10_000);
      if (log.includes('ready to accept connections')) ready();
    });
  });
}
