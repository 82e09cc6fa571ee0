/** Test helpers: creates sessions like those of the back end, and runs a sign-in server that refreshes them. */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { AuthSession } from './authSessionProvider.ts';

type Handler = (request: IncomingMessage, response: ServerResponse) => void;
type Answer = { status: number; body: object };

export interface TestSessionOptions {
  name?: string;
  /** The id of the sign-in that created the session. Defaults to `name`. */
  signInId?: string;
  expiresIn?: number;
  bannedUntil?: string;
}

export function testSession(userId: string, options: TestSessionOptions = {}): AuthSession {
  const { name = 'first', signInId = name, expiresIn = 3600, bannedUntil } = options;
  const expiresAt = Math.floor(Date.now() / 1000) + expiresIn;
  const claims = { sub: userId, exp: expiresAt, session_id: signInId, name };
  const user = { id: userId, app_metadata: {}, user_metadata: {}, aud: 'authenticated', created_at: '2026-01-01' };
  return {
    access_token: [{ alg: 'none', typ: 'JWT' }, claims, {}].map(encode).join('.'),
    refresh_token: encode(claims),
    expires_in: expiresIn,
    expires_at: expiresAt,
    token_type: 'bearer',
    user: bannedUntil ? { ...user, banned_until: bannedUntil } : user,
  };
}

/** Returns a session named "renewed" for every refresh, and rejects every password unless `rule` accepts it. */
export async function startTestBackEnd() {
  const backEnd = {
    url: '',
    /**
     * The calls so far, each with the name of the session whose token was sent: "user first", "token first", "logout
     * first".
     */
    calls: [] as string[],
    /** Overrides the response to a call, or delays it. */
    rule: (async () => null) as (call: string) => Promise<Answer | null>,
    /** How far the server's clock is ahead of this computer's. */
    clockAheadMs: 0,
    /** Handles requests that don't belong to the sign-in service. */
    handle: ((_request, response) => void response.writeHead(404).end()) as Handler,
    close(): void {
      server.closeAllConnections();
      server.close();
    },
  };

  async function answerSignIn(call: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    let body = '';
    for await (const chunk of request) body += chunk;
    if (request.url?.endsWith('grant_type=password')) {
      backEnd.calls.push('password');
      const { status, body: answer } = (await backEnd.rule('password')) ?? { status: 400, body: {} };
      return void response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(answer));
    }
    const token = call === 'token' ? JSON.parse(body).refresh_token : request.headers.authorization?.split('.')[1];
    const { sub: userId, session_id: signInId, name } = JSON.parse(Buffer.from(token, 'base64url').toString());
    backEnd.calls.push(`${call} ${name}`);
    const renewed = testSession(userId, { name: 'renewed', signInId });
    const { status, body: answer } = (await backEnd.rule(call)) ?? {
      status: 200,
      body: call === 'token' ? renewed : renewed.user,
    };
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(answer));
  }

  const server = createServer((request, response) => {
    response.setHeader('date', new Date(Date.now() + backEnd.clockAheadMs).toUTCString());
    const call = /^\/auth\/v1\/(\w+)/.exec(request.url ?? '')?.[1];
    if (call) void answerSignIn(call, request, response);
    else backEnd.handle(request, response);
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  backEnd.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return backEnd;
}

function encode(part: object): string {
  return Buffer.from(JSON.stringify(part)).toString('base64url');
}
