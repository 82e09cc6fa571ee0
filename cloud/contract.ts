/**
 * What the parts of the local cloud know of each other. A route family is a folder below `cloud/api` that exports one
 * `RouteFamily`; a table is a file below `cloud/schema`. Neither needs more than what stands here.
 */
export interface CloudUser {
  id: string;
  email: string;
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
  status?: number;
  headers?: Record<string, string>;
  body?: unknown;
}

export type RouteHandler = (request: ApiRequest & { user: CloudUser }, cloud: Cloud) => ApiAnswer | Promise<ApiAnswer>;
export type PublicRouteHandler = (request: ApiRequest, cloud: Cloud) => ApiAnswer | Promise<ApiAnswer>;

export interface RouteFamily {
  name: string;
  /** "POST /api/account/write-lease/acquire" → handler. Without a valid token: 401 `{ error: 'not_authenticated' }`. */
  routes: Record<string, RouteHandler>;
  publicRoutes?: Record<string, PublicRouteHandler>;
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

export interface ObjectStore {
  presignGet(bucket: string, key: string, options?: { expiresSeconds?: number; fileName?: string }): string;
  presignPut(
    bucket: string,
    key: string,
    options: { contentType: string; size: number; sha256?: string; expiresSeconds?: number },
  ): { url: string; headers: Record<string, string> };
  head(bucket: string, key: string): Promise<StoredObject | null>;
  read(bucket: string, key: string): Promise<Uint8Array | null>;
  write(bucket: string, key: string, bytes: Uint8Array, contentType: string): Promise<StoredObject>;
  remove(bucket: string, key: string): Promise<void>;
}

export interface Cloud {
  /** Everything that must outlive the process lies below this folder or in the database. */
  readonly folder: string;
  readonly database: Database;
  readonly objects: ObjectStore;
  readonly buckets: { assets: string; vr: string };
  /** The address that programs reach the API server at. */
  readonly apiAddress: string;
  now(): number;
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
  /** Folder of the cloud that runs on this computer; absent with a configured server. */
  TARVEXBRD_LOCAL_CLOUD: string;
}
