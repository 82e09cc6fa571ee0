/**
 * What the parts of the local cloud know of each other. A route family is a folder below `cloud/api` that exports one
 * `RouteFamily` as `family` and stands in the list of `cloud/api/families.ts`. It needs no more than what stands here,
 * its SQL files below `cloud/schema`, and `cloud/api/refusal.ts` for refusing a request.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';

export interface CloudUser {
  id: string;
  email: string;
  /** When the holder of the token last proved who they are, in milliseconds. Missing if the token doesn't say. */
  signedInAt?: number;
}

export interface ApiRequest {
  method: string;
  path: string;
  /** The named pieces of the route's path: "/api/history/:id" gives `id`. */
  params: Record<string, string>;
  query: URLSearchParams;
  /** Names in lower case. */
  headers: Record<string, string>;
  /** Parsed JSON; null without a body. */
  body: unknown;
  /** Taken from the verified token. Public routes get null without one. */
  user: CloudUser | null;
}

export interface ApiAnswer {
  /** 200 when absent. */
  status?: number;
  headers?: Record<string, string>;
  /** Sent as JSON, but bytes go out as they are, with the "content-type" of `headers`. */
  body?: unknown;
}

export type RouteHandler = (request: ApiRequest & { user: CloudUser }, cloud: Cloud) => ApiAnswer | Promise<ApiAnswer>;
export type PublicRouteHandler = (request: ApiRequest, cloud: Cloud) => ApiAnswer | Promise<ApiAnswer>;
export type UpgradeHandler = (request: IncomingMessage, socket: Duplex, head: Buffer, cloud: Cloud) => void;

/** Calls `run`, which carries the procedure out, once the family has done its part. */
export type AroundProcedure = <Answer>(
  call: { user: CloudUser; input: Readonly<Record<string, unknown>> },
  run: () => Promise<Answer>,
  cloud: Cloud,
) => Promise<Answer>;

export interface RouteFamily {
  name: string;
  /** "POST /api/account/write-lease/acquire" → handler. Without a valid token: 401 `{ error: 'not_authenticated' }`. */
  routes: Record<string, RouteHandler>;
  publicRoutes?: Record<string, PublicRouteHandler>;
  /** WebSockets by path; the handler checks who speaks. */
  upgrades?: Record<string, UpgradeHandler>;
  /** For procedures of the hosted back end that rely on what this family still holds in memory, by name. */
  aroundProcedures?: Record<string, AroundProcedure>;
  /** Starts what runs beside the requests (timers, jobs); answers how to stop it. */
  start?: (cloud: Cloud) => () => void | Promise<void>;
}

export interface Database {
  /** Runs with full rights. */
  sql<Row = Record<string, unknown>>(text: string, values?: readonly unknown[]): Promise<Row[]>;
  transaction<Result>(work: (database: Pick<Database, 'sql'>) => Promise<Result>): Promise<Result>;
  /** Runs under the rights of one signed-in user: row security applies, `auth.uid()` answers the id. */
  asUser<Result>(userId: string, work: (database: Pick<Database, 'sql'>) => Promise<Result>): Promise<Result>;
}

export interface StoredObject {
  key: string;
  size: number;
  contentType: string;
  /** Lower-case hexadecimal. */
  sha256: string;
}

/** Bytes for a key that nobody has stored yet. */
export interface MissingObject {
  bytes: Uint8Array;
  contentType: string;
}

/** A signed upload. The client sends exactly these headers; "content-length" may be left to its HTTP layer. */
export interface SignedPut {
  url: string;
  headers: Record<string, string>;
  /** The whole second that the signature begins at, in milliseconds. */
  signedAt: number;
}

export interface ObjectStore {
  /** Lives 60 seconds unless told otherwise. */
  presignGet(bucket: string, key: string, options?: { expiresSeconds?: number; fileName?: string }): string;
  /**
   * Signs "cache-control", "content-length", "content-type", "if-none-match" and, with `sha256`,
   * "x-amz-checksum-sha256". An object that stands under the key already is never replaced: the store answers 412.
   * Lives 300 seconds.
   */
  presignPut(
    bucket: string,
    key: string,
    options: { contentType: string; size: number; sha256?: string; cacheControl?: string; expiresSeconds?: number },
  ): SignedPut;
  /**
   * One piece of a large file: signs "content-length" and "content-md5" (Base64) alone; sent again, it replaces
   * itself.
   */
  presignPart(bucket: string, key: string, options: { size: number; md5: string; expiresSeconds?: number }): SignedPut;
  /** The lasting address of an object of the public bucket. */
  publicAddress(key: string): string;
  head(bucket: string, key: string): Promise<StoredObject | null>;
  read(bucket: string, key: string): Promise<Uint8Array | null>;
  /** For objects too large for memory. Ends as a failure when the object does not stand. `end` is the last byte. */
  stream(bucket: string, key: string, range?: { start: number; end: number }): AsyncIterable<Uint8Array>;
  /** Replaces an object of the same key. */
  write(
    bucket: string,
    key: string,
    bytes: Uint8Array | AsyncIterable<Uint8Array>,
    contentType: string,
  ): Promise<StoredObject>;
  /** Costs no disk space. Null when there is nothing to copy. */
  copy(bucket: string, from: string, to: string): Promise<StoredObject | null>;
  remove(bucket: string, key: string): Promise<void>;
  /** Asked once when a client reads an object below the prefix that is not there; what it returns is stored. */
  makeMissing(bucket: string, prefix: string, make: (key: string) => Promise<MissingObject | null>): void;
}

export interface Cloud {
  /** Everything that must outlive the process lies below this folder or in the database. */
  readonly folder: string;
  readonly database: Database;
  readonly objects: ObjectStore;
  readonly buckets: { assets: string; vr: string; public: string };
  /** The address that programs reach the API server at. */
  readonly apiAddress: string;
  /** The origin under which visitors see published tours. */
  readonly pagesAddress: string;
  /** Switches and limits by name ("TARVEXBRD_WRITE_LEASE_SECONDS"), which tests set when they start a cloud. */
  readonly settings: Readonly<Record<string, string | undefined>>;
  now(): number;
  /** 32 secret bytes for one purpose, the same in every run: for signing what clients hand back later. */
  secretKey(purpose: string): Buffer;
  /** The user of a valid access token; for sockets, since routes get theirs with the request. */
  verifyToken(token: string): Promise<CloudUser | null>;
  /** Puts a mail into the outbox that tests and the sign-in screen can read. */
  sendMail(mail: { to: string; subject: string; text: string; link?: string }): Promise<void>;
  /** Tells subscribers of a realtime channel. */
  broadcast(topic: string, event: string, payload: unknown): void;
}

/** What a program must have in its environment to use a cloud; `startCloud` answers it. */
export interface CloudEnvironment {
  SUPABASE_URL: string;
  SUPABASE_ANON_KEY: string;
  PAID_AI_SERVER_BASE_URL: string;
  VR_PUBLISH_PUBLIC_ORIGIN: string;
  R2_PUBLIC_URL_BASE: string;
  R2_ACCOUNT_ID: string;
  R2_BUCKET: string;
  R2_VR_BUCKET: string;
  /** The domain below which signed object addresses stand: https://<bucket>.<account>.<domain>/<key>. */
  TARVEXBRD_OBJECT_STORE_DOMAIN: string;
  /** Where that domain really is: "*.objects.example=127.0.0.1:43210". */
  TARVEXBRD_HOST_MAP: string;
  /** File with the certificate authority that alone is trusted for those hosts. */
  TARVEXBRD_HOST_AUTHORITY: string;
  /** Hosts with profile pictures, beside those of the real sign-in providers. */
  TARVEXBRD_AVATAR_HOSTS: string;
  /** Folder of the cloud that runs on this computer; absent with a configured server. */
  TARVEXBRD_LOCAL_CLOUD: string;
}

export interface LoggedRequest {
  method: string;
  /** With its query. */
  path: string;
  /** Names in lower case. */
  headers: Record<string, string>;
  /** Parsed JSON, else the text; null for none and for files. */
  body: unknown;
  /** Null while it runs, and when no answer reached the client. */
  status: number | null;
  /** When it arrived, in milliseconds. */
  time: number;
}

/** `path` is a prefix. */
export interface RequestFilter {
  path?: string;
  method?: string;
}

export interface Fault extends RequestFilter {
  path: string;
  /** How many requests it strikes; without it every one until the faults are cleared. */
  times?: number;
  /**
   * "refuse": nothing is done, the connection breaks. "drop-answer": everything is done, the connection breaks.
   * "delay": done after `ms`, or as soon as the faults are cleared. "status": nothing is done, the answer is `status` with `body`.
   * "cut": as "refuse", and the sockets that are open already break too.
   */
  effect: 'refuse' | 'cut' | 'drop-answer' | 'delay' | 'status';
  status?: number;
  body?: unknown;
  ms?: number;
}

/** A running cloud as tests see it, in this process or in another. */
export interface CloudControl {
  readonly environment: CloudEnvironment;
  /** Oldest first. */
  requests(filter?: RequestFilter): Promise<LoggedRequest[]>;
  fault(fault: Fault): Promise<void>;
  /** Returns how many requests met one since the last time. */
  clearFaults(): Promise<number>;
  sql<Row = Record<string, unknown>>(text: string, values?: readonly unknown[]): Promise<Row[]>;
  stop(): Promise<void>;
}
