/**
 * Starts a cloud in this process: the hosted back end, the API server and the object store, with their data in one
 * folder.
 */
import { hkdfSync, randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { memberOf } from '../src/shared/records/memberOf.ts';
import { loadFamilies } from './api/families.ts';
import { createApi } from './api/router.ts';
import type { Cloud, CloudControl, CloudEnvironment, RouteFamily } from './contract.ts';
import { createControlServer } from './control.ts';
import {
  FolderLockedError,
  lockCloudFolder,
  readAddress,
  readKey,
  readSourcesVersion,
  writeAddress,
} from './folder.ts';
import { createHostedBackEnd } from './hosted/index.ts';
import { createFaults } from './http/faults.ts';
import { observeRequests, observeUpgrades } from './http/observeRequests.ts';
import { KEEP_ALIVE_MS } from './http/request.ts';
import { createRequestLog } from './http/requestLog.ts';
import { createModelHost } from './models/index.ts';
import { BUCKETS, openObjectStore } from './objects/index.ts';
import { savePortrait } from './portraits.ts';
import { createPublicPages } from './publicPages/index.ts';

export interface CloudOptions {
  folder: string;
  /** See `Cloud.settings`. */
  settings?: Cloud['settings'];
  now?: () => number;
  /** Stops automatically when no program has been connected for a while. */
  endWhenUnused?: boolean;
}

const UNUSED_AFTER_MS = 10_000;
const LAST_REQUESTS_MS = 2_000;
const [PORT_WAIT_MS, PORT_RETRY_MS] = [3_000, 100];

/** Throws `FolderLockedError` if another cloud uses the folder. */
export async function startCloud(options: CloudOptions): Promise<CloudControl> {
  const running = new AsyncDisposableStack();
  try {
    return await start(options, running);
  } catch (error) {
    await running.disposeAsync();
    throw error;
  }
}

/** Everything that must be cleaned up is added to the stack, which runs in reverse order. */
async function start(options: CloudOptions, running: AsyncDisposableStack): Promise<CloudControl> {
  const { settings = {}, now = Date.now } = options;
  const folder = resolve(options.folder);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const release = lockCloudFolder(folder);
  if (!release) throw new FolderLockedError(`Another cloud runs on ${folder}.`);
  running.defer(release);

  const web = createServer({ keepAliveTimeout: KEEP_ALIVE_MS });
  const webAddress = () => `http://127.0.0.1:${portOf(web)}`;
  // A separate origin, so that published pages of users can't access the other services.
  const pages = createServer({ keepAliveTimeout: KEEP_ALIVE_MS });
  const pagesAddress = () => `http://127.0.0.1:${portOf(pages)}`;
  const hosted = await createHostedBackEnd({
    folder: join(folder, 'hosted'),
    address: webAddress,
    now,
    accessTokenSeconds: Number(settings.TARVEXBRD_ACCESS_TOKEN_SECONDS) || undefined,
    savePortrait: (accountId) => savePortrait(cloud, accountId),
    aroundProcedure(name) {
      const around = families.map(({ aroundProcedures = {} }) => memberOf(aroundProcedures, name)).find(Boolean);
      return around && ((call, run) => around(call, run, cloud));
    },
  });
  running.defer(() => hosted.close());
  const { database, verifyToken, sendMail, broadcast } = hosted;
  const masterKey = await readKey(join(folder, 'key'));
  const secretKey = (purpose: string) => Buffer.from(hkdfSync('sha256', masterKey, '', purpose, 32));
  const store = await openObjectStore({ folder: join(folder, 'objects'), database, secretKey, now });
  const cloud: Cloud = {
    folder,
    database,
    objects: store.objects,
    buckets: BUCKETS,
    settings,
    now,
    secretKey,
    verifyToken,
    sendMail,
    broadcast,
    get apiAddress() {
      return webAddress();
    },
    get pagesAddress() {
      return pagesAddress();
    },
  };
  const families = await loadFamilies();
  const api = createApi(families, cloud);

  const log = createRequestLog(now);
  const faults = createFaults();
  const operations: Omit<CloudControl, 'environment'> = {
    requests: async (filter) => log.list(filter),
    async fault(fault) {
      faults.add(fault);
      if (fault.effect !== 'cut') return;
      sockets.cut(fault);
      pageSockets.cut(fault);
    },
    clearFaults: async () => faults.clear(),
    sql: database.sql,
    stop: () => running.disposeAsync(),
  };
  const secret = randomBytes(32).toString('hex');
  const control = createControlServer({ secret, operations, issueBrowserPass: hosted.issueBrowserPass });
  const answer = observeRequests({ log, faults }, async (request, response) => {
    if (!(await hosted.handleRequest(request, response))) await api.handleRequest(request, response);
  });
  web.on('request', (request, response) => {
    // Programs compare the expiry of leases and tokens with this time.
    response.setHeader('date', new Date(now()).toUTCString());
    if (!control.handleRequest(request, response)) answer(request, response);
  });
  const sockets = observeUpgrades({ log, faults }, (request, socket, head) => {
    if (!hosted.handleUpgrade(request, socket, head) && !api.handleUpgrade(request, socket, head)) socket.destroy();
  });
  web.on('upgrade', sockets.accept);
  const objects = createSecureServer({ ...store.tls, keepAliveTimeout: KEEP_ALIVE_MS });
  const models = createModelHost({ objects: store.objects, bucket: BUCKETS.public });
  objects.on('request', observeRequests({ log, faults }, models.before(store.handleRequest)));
  const publicPages = createPublicPages(cloud);
  pages.on('request', observeRequests({ log, faults }, publicPages.handleRequest));
  const pageSockets = observeUpgrades({ log, faults }, publicPages.handleUpgrade);
  pages.on('upgrade', pageSockets.accept);

  // Background work of the route families ends after the last request.
  const work = running.use(new AsyncDisposableStack());
  running.defer(async () => void (await Promise.all([web, objects, pages].map(closeServer))));
  running.defer(() => {
    sockets.endAll();
    pageSockets.endAll();
  });
  running.defer(control.close);
  const previous = await readAddress(folder);
  const ports = {
    web: await listen(web, previous?.ports.web),
    objects: await listen(objects, previous?.ports.objects),
    pages: await listen(pages, previous?.ports.pages),
  };
  for (const family of families) work.defer(startFamily(family, cloud));

  const environment: CloudEnvironment = {
    SUPABASE_URL: webAddress(),
    SUPABASE_ANON_KEY: hosted.anonKey,
    PAID_AI_SERVER_BASE_URL: webAddress(),
    VR_PUBLISH_PUBLIC_ORIGIN: pagesAddress(),
    ...store.environment(ports.objects),
    TARVEXBRD_LOCAL_CLOUD: folder,
  };
  await writeAddress(folder, { environment, ports, secret, pid: process.pid, sources: await readSourcesVersion() });
  if (options.endWhenUnused) {
    control.endWhenUnused(Number(settings.TARVEXBRD_CLOUD_UNUSED_AFTER_MS) || UNUSED_AFTER_MS);
  }
  return { environment, ...operations };
}

function startFamily(family: RouteFamily, cloud: Cloud): () => void | Promise<void> {
  try {
    return family.start?.(cloud) ?? (() => {});
  } catch (error) {
    console.error(`[cloud] The work of ${family.name} could not be started:`, error);
    return () => {};
  }
}

/**
 * Listens on the loopback address. Waits for the port of the previous run if it is in use, because running programs
 * still use it. If another program keeps the port, uses a new one; running programs then lose the connection.
 */
async function listen(server: Server, wanted = 0): Promise<number> {
  for (let port = wanted, deadline = Date.now() + PORT_WAIT_MS; ; ) {
    const failure = await listenAt(server, port);
    if (!failure) return portOf(server);
    if (failure.code !== 'EADDRINUSE' || !port) throw failure;
    if (Date.now() < deadline) await wait(PORT_RETRY_MS);
    else port = 0;
  }
}

function listenAt(server: Server, port: number): Promise<NodeJS.ErrnoException | null> {
  return new Promise((answer) => {
    const settle = (failure: NodeJS.ErrnoException | null) => {
      server.off('error', settle).off('listening', listening);
      answer(failure);
    };
    const listening = () => settle(null);
    server.once('error', settle).once('listening', listening).listen(port, '127.0.0.1');
  });
}

function portOf(server: Server): number {
  return (server.address() as AddressInfo).port;
}

function closeServer(server: Server): Promise<void> {
  return new Promise((closed) => {
    server.close(() => closed());
    setTimeout(() => server.closeAllConnections(), LAST_REQUESTS_MS).unref();
  });
}
