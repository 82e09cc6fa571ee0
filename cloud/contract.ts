/**
 * Types that the parts of the local cloud share. A route family is a folder in `cloud/api` that exports a `RouteFamily`
 * named `family` and is listed in `cloud/api/families.ts`. It uses only this file, its SQL files in `cloud/schema`, and
 * `cloud/api/refusal.ts` for rejecting requests.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';

export interface CloudUser {
  id: string;
  email: string;
  /** When the user last signed in, in milliseconds. Missing if the token doesn't contain it. */
  signedInAt?: number;
}

export interface ApiRequest {
  method: string;
  path: string;
  /** Parameters of the route's path: "/api/history/:id" has `id`. */
  params: Record<string, string>;
  query: URLSearchParams;
  /** Names are in lower case. */
  headers: Record<string, string>;
  /** Parsed JSON, or null without a body. */
  body: unknown;
  /** The user of the verified token. Null for requests to public routes without a token. */
  user: CloudUser | null;
}

export interface ApiAnswer {
  /** Defaults to 200. */
  status?: number;
  headers?: Record<string, string>;
  /** Sent as JSON. Binary data is sent unchanged, with the "content-type" in `headers`. */
  body?: unknown;
}

export type RouteHandler = (request: ApiRequest & { user: CloudUser }, cloud: Cloud) => ApiAnswer | Promise<ApiAnswer>;
export type PublicRouteHandler = (request: ApiRequest, cloud: Cloud) => ApiAnswer | Promise<ApiAnswer>;
export type UpgradeHandler = (request: IncomingMessage, socket: Duplex, head: Buffer, cloud: Cloud) => void;

/** Runs code around a database procedure. `run` calls the procedure. */
export type ProcedureMiddleware = <Answer>(
  call: { user: CloudUser; input: Readonly<Record<string, unknown>> },
  run: () => Promise<Answer>,
  cloud: Cloud,
) => Promise<Answer>;

export interface RouteFamily {
  name: string;
  /**
   * Handlers by method and path, such as "POST /api/account/write-lease/acquire". Requests without a valid token get
   * status 401 and `{ error: 'not_authenticated' }`.
   */
  routes: Record<string, RouteHandler>;
  publicRoutes?: Record<string, PublicRouteHandler>;
  /** WebSockets by path. The handler must check access itself. */
  upgrades?: Record<string, UpgradeHandler>;
  /** Wrappers for database procedures that need data that this family keeps in memory, by procedure name. */
  aroundProcedures?: Record<string, ProcedureMiddleware>;
  /** Starts timers and background jobs. Returns a function that stops them. */
  start?: (cloud: Cloud) => () => void | Promise<void>;
}

export interface Database {
  /** Runs with full access rights. */
  sql<Row = Record<string, unknown>>(text: string, values?: readonly unknown[]): Promise<Row[]>;
  transaction<Result>(work: (database: Pick<Database, 'sql'>) => Promise<Result>): Promise<Result>;
  /** Runs with the rights of a signed-in user: row-level security applies, and `auth.uid()` returns the user's id. */
  asUser<Result>(userId: string, work: (database: Pick<Database, 'sql'>) => Promise<Result>): Promise<Result>;
}

export interface StoredObject {
  key: string;
  size: number;
  contentType: string;
  /** In lower-case hexadecimal. */
  sha256: string;
}

/** Content for a missing object, created on request. */
export interface MissingObject {
  bytes: Uint8Array;
  contentType: string;
}

/** A signed upload. The client must send exactly these headers; it may let its HTTP library set "content-length". */
export interface SignedPut {
  url: string;
  headers: Record<string, string>;
  /** Start of the signature's validity in milliseconds, rounded to a second. */
  signedAt: number;
}

export interface ObjectStore {
  /** Returns a signed URL, valid for 60 seconds by default. */
  presignGet(bucket: string, key: string, options?: { expiresSeconds?: number; fileName?: string }): string;
  /**
   * Signs the headers "cache-control", "content-length", "content-type", "if-none-match" and, with `sha256`,
   * "x-amz-checksum-sha256". Existing objects are never replaced: the store responds with 412. Valid for 300 seconds by
   * default.
   */
  presignPut(
    bucket: string,
    key: string,
    options: { contentType: string; size: number; sha256?: string; cacheControl?: string; expiresSeconds?: number },
  ): SignedPut;
  /**
   * Signs the upload of one part of a large file. Only "content-length" and "content-md5" (Base64) are signed. A
   * repeated upload replaces the part.
   */
  presignPart(bucket: string, key: string, options: { size: number; md5: string; expiresSeconds?: number }): SignedPut;
  /** Returns the permanent URL of an object in the public bucket. */
  publicAddress(key: string): string;
  head(bucket: string, key: string): Promise<StoredObject | null>;
  read(bucket: string, key: string): Promise<Uint8Array | null>;
  /** For objects that are too large for memory. Throws if the object doesn't exist. `end` is the last byte. */
  stream(bucket: string, key: string, range?: { start: number; end: number }): AsyncIterable<Uint8Array>;
  /** Replaces an existing object with the same key. */
  write(
    bucket: string,
    key: string,
    bytes: Uint8Array | AsyncIterable<Uint8Array>,
    contentType: string,
  ): Promise<StoredObject>;
  /** Uses no additional disk space. Returns null if the source doesn't exist. */
  copy(bucket: string, from: string, to: string): Promise<StoredObject | null>;
  remove(bucket: string, key: string): Promise<void>;
  /**
   * Registers a function that creates missing objects with this prefix when a client first reads them. The result is
   * stored.
   */
  makeMissing(bucket: string, prefix: string, make: (key: string) => Promise<MissingObject | null>): void;
}

export interface Cloud {
  /** Persistent data must be in this folder or in the database. */
  readonly folder: string;
  readonly database: Database;
  readonly objects: ObjectStore;
  readonly buckets: { assets: string; vr: string; public: string };
  /** Base URL of the API server. */
  readonly apiAddress: string;
  /** Origin of published tours. */
  readonly pagesAddress: string;
  /**
   * Feature switches and limits by name, such as "TARVEXBRD_WRITE_LEASE_SECONDS". Tests set them when they start a
   * cloud.
   */
  readonly settings: Readonly<Record<string, string | undefined>>;
  now(): number;
  /**
   * Returns a 32-byte key for one purpose, which stays the same after restarts. Used to sign data that clients send
   * back later.
   */
  secretKey(purpose: string): Buffer;
  /**
   * Returns the user of an access token, or null if it is invalid. For sockets; routes get the user with the request.
   */
  verifyToken(token: string): Promise<CloudUser | null>;
  /** Adds a mail to the outbox, which tests and the sign-in screen can read. */
  sendMail(mail: { to: string; subject: string; text: string; link?: string }): Promise<void>;
  /** Sends an event to all subscribers of a realtime channel. */
  broadcast(topic: string, event: string, payload: unknown): void;
}

/** Environment variables that a program needs to use a cloud. `startCloud` returns them. */
export interface CloudEnvironment {
  SUPABASE_URL: string;
  SUPABASE_ANON_KEY: string;
  PAID_AI_SERVER_BASE_URL: string;
  VR_PUBLISH_PUBLIC_ORIGIN: string;
  R2_PUBLIC_URL_BASE: string;
  R2_ACCOUNT_ID: string;
  R2_BUCKET: string;
  R2_VR_BUCKET: string;
  /** Domain of signed object URLs: https://<bucket>.<account>.<domain>/<key>. */
  TARVEXBRD_OBJECT_STORE_DOMAIN: string;
  /** Actual address of that domain: "*.objects.example=127.0.0.1:43210". */
  TARVEXBRD_HOST_MAP: string;
  /** Path of the certificate authority that programs must trust for these hosts, and no other. */
  TARVEXBRD_HOST_AUTHORITY: string;
  /** Hosts of profile pictures, in addition to those of real sign-in providers. */
  TARVEXBRD_AVATAR_HOSTS: string;
  /** Data folder of the cloud on this computer. Missing if a real server is configured. */
  TARVEXBRD_LOCAL_CLOUD: string;
}

export interface LoggedRequest {
  method: string;
  /** Includes the query. */
  path: string;
  /** Names are in lower case. */
  headers: Record<string, string>;
  /** Parsed JSON, otherwise text. Null for requests without a body and for files. */
  body: unknown;
  /** Null while the request is running, and if no response reached the client. */
  status: number | null;
  /** Time of arrival in milliseconds. */
  time: number;
}

/** `path` is a prefix. */
export interface RequestFilter {
  path?: string;
  method?: string;
}

export interface Fault extends RequestFilter {
  path: string;
  /** Number of requests to affect. By default, the fault applies until all faults are cleared. */
  times?: number;
  /**
   * "refuse": does nothing and closes the connection. "drop-answer": handles the request, then closes the connection
   * without a response. "delay": handles the request after `ms`, or as soon as the faults are cleared. "status": does
   * nothing and responds with `status` and `body`. "cut": like "refuse", but also closes all open sockets.
   */
  effect: 'refuse' | 'cut' | 'drop-answer' | 'delay' | 'status';
  status?: number;
  body?: unknown;
  ms?: number;
}

/** Controls a running cloud from tests, in the same process or another one. */
export interface CloudControl {
  readonly environment: CloudEnvironment;
  /** Returns the received requests, oldest first. */
  requests(filter?: RequestFilter): Promise<LoggedRequest[]>;
  fault(fault: Fault): Promise<void>;
  /** Returns the number of requests that were affected since the last call. */
  clearFaults(): Promise<number>;
  sql<Row = Record<string, unknown>>(text: string, values?: readonly unknown[]): Promise<Row[]>;
  stop(): Promise<void>;
}
