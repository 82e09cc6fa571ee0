/**
 * Lets other processes control a running cloud, if they can read the cloud's folder. Programs keep a connection open
 * while they use the cloud. Tests read requests, simulate failures and run SQL. Calls use Node's own serialization,
 * which preserves dates and bytes.
 */
import { type IncomingMessage, request as requestHttp, type ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { deserialize, serialize } from 'node:v8';
import { LOCAL_CLOUD } from '../src/shared/constants/localCloud.ts';
import type { CloudControl } from './contract.ts';
import { type CloudAddress, isFolderUnlocked, readAddress } from './folder.ts';
import { readBody } from './http/request.ts';
import { isSameText } from './secrets.ts';

const PATH = '/_control';
/** Don't wait forever: another program may use the port by now. */
const ANSWER_LIMIT_MS = 10_000;
const MAX_CALL_BYTES = 64 * 1024 * 1024;
const CALLS = ['requests', 'fault', 'clearFaults', 'sql'] as const satisfies (keyof CloudControl)[];

export function createControlServer({
  secret,
  operations,
  issueBrowserPass,
}: {
  secret: string;
  operations: Omit<CloudControl, 'environment'>;
  issueBrowserPass: () => string;
}) {
  const connections = new Set<ServerResponse>();
  let closed = false;
  let unusedLimitMs: number | null = null;
  let unused: NodeJS.Timeout | undefined;

  function waitForPrograms(): void {
    if (unusedLimitMs === null || closed || connections.size > 0) return;
    clearTimeout(unused);
    unused = setTimeout(operations.stop, unusedLimitMs);
  }

  function keepConnection(response: ServerResponse): void {
    connections.add(response);
    clearTimeout(unused);
    response.flushHeaders();
    response.once('close', () => {
      connections.delete(response);
      waitForPrograms();
    });
  }

  async function answerCall(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const body = await readBody(request, MAX_CALL_BYTES);
    const [name, ...values]: unknown[] = body ? deserialize(body) : [];
    const call = CALLS.find((known) => known === name);
    if (!call) return void response.writeHead(400).end();
    try {
      response.end(serialize(await Reflect.apply(operations[call], operations, values)));
    } catch (error) {
      response.writeHead(500).end(String(error instanceof Error ? error.message : error));
    }
  }

  return {
    /** Returns false if the request is not for this server. */
    handleRequest(request: IncomingMessage, response: ServerResponse): boolean {
      if (request.url !== PATH && request.url !== LOCAL_CLOUD.browserPassPath) return false;
      if (!isSameText(String(request.headers[LOCAL_CLOUD.secretHeader]), secret)) response.writeHead(403).end();
      else if (closed) response.writeHead(503).end();
      else if (request.url === LOCAL_CLOUD.browserPassPath) response.end(issueBrowserPass());
      else if (request.method === 'GET') keepConnection(response);
      else if (request.method === 'DELETE') response.end(() => void operations.stop());
      else void answerCall(request, response);
      return true;
    },

    /** Stops the cloud after this time without connected programs. */
    endWhenUnused(afterMs: number): void {
      unusedLimitMs = afterMs;
      waitForPrograms();
    },

    close(): void {
      closed = true;
      clearTimeout(unused);
      for (const connection of connections) connection.end();
    },
  };
}

/** Connects a test to the cloud that runs with this folder. */
export async function connectCloud(folder: string): Promise<CloudControl> {
  const address = await readAddress(folder);
  if (!address) throw new Error(`No cloud has run on ${folder}.`);
  const { environment, secret } = address;

  async function send(method: string, body?: BodyInit): Promise<Buffer> {
    const headers = { [LOCAL_CLOUD.secretHeader]: secret };
    const answer = await fetch(environment.PAID_AI_SERVER_BASE_URL + PATH, { method, headers, body });
    if (!answer.ok) throw new Error(await answer.text());
    return Buffer.from(await answer.arrayBuffer());
  }

  async function call<Answer>(name: (typeof CALLS)[number], ...values: unknown[]): Promise<Answer> {
    return deserialize(await send('POST', new Uint8Array(serialize([name, ...values]))));
  }

  return {
    environment,
    requests: (filter) => call('requests', filter),
    fault: (fault) => call('fault', fault),
    clearFaults: () => call('clearFaults'),
    sql: (text, values) => call('sql', text, values),
    async stop() {
      await send('DELETE');
      while (!isFolderUnlocked(folder)) await wait(20);
    },
  };
}

/** Returns false if no cloud is running at this address. Another program may use the port now and never respond. */
export async function askToStop({ environment, secret }: CloudAddress): Promise<boolean> {
  const headers = { [LOCAL_CLOUD.secretHeader]: secret };
  const request = { method: 'DELETE', headers, signal: AbortSignal.timeout(ANSWER_LIMIT_MS) };
  const answer = await fetch(environment.PAID_AI_SERVER_BASE_URL + PATH, request).catch(() => null);
  return answer?.ok === true;
}

/**
 * Opens a connection that tells the cloud that it is in use. Returns null if no cloud is running. `ended` resolves when
 * the cloud stops. The connection doesn't prevent this process from exiting.
 */
export function openKeepAliveConnection({
  environment,
  secret,
}: CloudAddress): Promise<{ ended: Promise<void> } | null> {
  return new Promise((held) => {
    const request = requestHttp(environment.PAID_AI_SERVER_BASE_URL + PATH, {
      agent: false,
      headers: { [LOCAL_CLOUD.secretHeader]: secret },
    });
    request.setTimeout(ANSWER_LIMIT_MS, () => request.destroy());
    request.on('error', () => held(null));
    request.on('response', (response) => {
      request.setTimeout(0);
      request.socket?.unref();
      response.on('error', () => {}).resume(); // the cloud may end first
      const ended = new Promise<void>((gone) => response.once('close', gone));
      held(response.statusCode === 200 ? { ended } : null);
    });
    request.end();
  });
}
