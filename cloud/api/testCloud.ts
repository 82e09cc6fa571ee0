/**
 * An API server for tests of route families, with a real database and an adjustable clock. There is no sign-in: the
 * token is the user's id.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Cloud, CloudUser, RouteFamily } from '../contract.ts';
import { openDatabase } from '../hosted/database/openDatabase.ts';
import { KEEP_ALIVE_MS } from '../http/request.ts';
import { BUCKETS, openObjectStore } from '../objects/index.ts';
import { createApi } from './router.ts';

export interface TestUser extends CloudUser {
  post(path: string, body?: unknown, headers?: Record<string, string>): Promise<TestAnswer>;
  get(path: string): Promise<TestAnswer>;
  /** For methods other than GET and POST. */
  send(method: string, path: string, body?: unknown): Promise<TestAnswer>;
}

export interface TestAnswer {
  status: number;
  body: Record<string, unknown>;
}

/** Adds a private project to the account. It has no boards yet. */
export async function addProject(
  { sql }: Pick<Cloud['database'], 'sql'>,
  { id, ownerId, name }: { id: string; ownerId: string; name: string },
): Promise<void> {
  // The rows go in from the outside inward: the project carries its owner, the folder names that
  // project, and the board names both.
  await sql(`insert into projects_v2 (id, user_id, scope_type, name) values ('personal_x', $1, 'personal', 'x')`, [
    ownerId,
  ]);
  await sql(`insert into board_folders (id, project_id, name) values ('proj_1', 'personal_x', 'x')`);
  await sql(
    `insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name)
     values ($1, $2, 'proj_1', 'proj_1', 'personal_x', $3)`,
    [id, ownerId, name],
  );
}

export async function startTestCloud(...families: RouteFamily[]) {
  const folder = await mkdtemp(join(tmpdir(), 'cloud-'));
  const database = await openDatabase(join(folder, 'postgres'));
  // The key depends only on the purpose, padded with spaces or cut to 32 characters, so both sides
  // of a test derive the same one. Purposes that agree in their first 32 characters share a key.
  const secretKey = (purpose: string) => Buffer.from(purpose.padEnd(32).slice(0, 32));
  // Time stands still until a test assigns `clock.time`. Every user of `now` sees the change at
  // once, because the function reads this object on each call.
  const clock = { time: Date.UTC(2030, 0, 1) };
  const now = () => clock.time;
  const settings: Record<string, string> = {};
  // Filled by `signUp` and read by `verifyToken`. A user inserted with plain SQL has no entry, so
  // `signedInAt` is undefined for them.
  const signIns = new Map<string, number>();
  const store = await openObjectStore({ folder: join(folder, 'objects'), database, secretKey, now });

  async function verifyToken(token: string): Promise<CloudUser | null> {
    // The id is compared as text, so a token of any form simply finds no row instead of failing in
    // a cast.
    const [user] = await database.sql<CloudUser>('select id, email from auth.users where id::text = $1', [token]);
    return user ? { ...user, signedInAt: signIns.get(user.id) } : null;
  }

  // The handler refers to `api`, which is created further down: the API needs the cloud, and the
  // cloud needs the port of a listening server. No caller knows the address before this function
  // returns.
  const server = createServer({ keepAliveTimeout: KEEP_ALIVE_MS }, (request, response) => {
    api.handleRequest(request, response).catch((error) => {
      console.error(error);
      response.writeHead(500).end();
    });
  });
  // Port 0 lets the system pick a free port, so several test clouds can run side by side.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const apiAddress = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const cloud: Cloud = {
    folder,
    database,
    objects: store.objects,
    buckets: BUCKETS,
    apiAddress,
    pagesAddress: 'http://127.0.0.1',
    settings,
    now,
    secretKey,
    verifyToken,
    sendMail: async () => {},
    broadcast: () => {},
  };
  const api = createApi(families, cloud);

  async function send(method: string, path: string, init: RequestInit): Promise<TestAnswer> {
    const answer = await fetch(apiAddress + path, { method, ...init });
    // An answer without a body is read as `{}`, so tests can look at `body` in any case.
    return { status: answer.status, body: JSON.parse((await answer.text()) || '{}') };
  }

  return {
    cloud,
    clock,
    settings,
    async signUp(email: string): Promise<TestUser> {
      const [user] = await database.sql<CloudUser>('insert into auth.users (email) values ($1) returning id, email', [
        email,
      ]);
      if (!user) throw new Error('No user was made.');
      // Taken from the test clock, so moving the clock forward makes this sign-in older.
      signIns.set(user.id, clock.time);
      const authorization = `Bearer ${user.id}`;
      return {
        ...user,
        post: (path, body, headers) =>
          send('POST', path, { headers: { authorization, ...headers }, body: JSON.stringify(body) }),
        get: (path) => send('GET', path, { headers: { authorization } }),
        send: (method, path, body) => send(method, path, { headers: { authorization }, body: JSON.stringify(body) }),
      };
    },
    async stop() {
      // Kept-alive connections would hold the server open. The database closes before the folder
      // is removed, since its files are in there.
      server.closeAllConnections();
      server.close();
      await database.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}
