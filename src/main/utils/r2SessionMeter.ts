/**
 * Counts the signed-in account's use of the object store, in memory. An account change resets the counters and makes
 * earlier tokens invalid. Errors while counting never affect the request itself.
 */
export const R2_CONTEXTS = Object.freeze([
  'history_list',
  'history_detail',
  'material_history',
  'online_library',
  'video_player',
  '3d_preview',
  'asset_repair',
  'asset_exists',
  'asset_save',
  'startup_health',
  'maintenance',
  'other',
] as const);
export const R2_OPERATIONS = Object.freeze(['get', 'head', 'put', 'list', 'delete', 'other'] as const);

export type R2Context = (typeof R2_CONTEXTS)[number];
export type R2Operation = (typeof R2_OPERATIONS)[number];

/**
 * The epoch is the number of the meter that was current when the token was made.
 * `completeR2Request` and `recordAssetCacheEvent` refuse a token whose epoch is no longer the
 * current one.
 */
export interface R2SessionToken {
  readonly epoch: number;
  readonly context: R2Context;
}

export interface R2RequestToken extends R2SessionToken {
  readonly operation: R2Operation;
  readonly startedAtMs: number;
}

/** The name of a context, or an object with the context in one of these fields. */
export type R2ContextInput =
  | string
  | {
      context?: unknown;
      surface?: unknown;
      r2Surface?: unknown;
      r2Context?: unknown;
      usageContext?: unknown;
      sessionToken?: R2SessionToken | null;
      r2SessionToken?: R2SessionToken | null;
    };

export interface R2RequestResult {
  requestBytes?: unknown;
  responseBytes?: unknown;
  durationMs?: unknown;
  requestAttempts?: unknown;
  ok?: boolean;
  notFound?: boolean;
  unmeasuredRequestBytes?: boolean;
}

/**
 * The keys must be trimmed and in lower case, because `contextOf` normalizes a name before it
 * looks here.
 */
const CONTEXT_ALIASES = new Map<string, R2Context>([
  ['history_preview', 'history_list'],
  ['history_asset', 'history_list'],
  ['material_preview', 'material_history'],
  ['asset_load', 'asset_repair'],
  ['asset_cache', 'asset_repair'],
  ['asset:save', 'asset_save'],
]);

/**
 * Maps event names to counters. The values also feed `CONTEXT_COUNTERS` and the totals, so a new
 * event needs only an entry here.
 */
const CACHE_COUNTERS = {
  asset_read_request: 'assetReadRequests',
  local_file_hit: 'localFileCacheHits',
  remote_read_start: 'remoteReadStarts',
  in_flight_join: 'inFlightJoins',
  negative_cache_hit: 'negativeCacheHits',
  repaired_from_remote: 'repairedFromRemote',
  remote_missing: 'remoteMissing',
  remote_unavailable: 'remoteUnavailable',
  cache_write_failed: 'cacheWriteFailed',
} as const;
export type AssetCacheEvent = keyof typeof CACHE_COUNTERS;

const OPERATION_COUNTERS = [
  'sdkCalls',
  'requestAttempts',
  'retries',
  'succeeded',
  'failed',
  'notFound',
  'requestBytes',
  'unmeasuredRequestBytes',
  'responseBytes',
  'maxResponseBytes',
  'totalDurationMs',
] as const;
const CONTEXT_COUNTERS = [
  'sdkCalls',
  'requestAttempts',
  'retries',
  'getCalls',
  'headCalls',
  'putCalls',
  'failedCalls',
  'downloadedBytes',
  'uploadedBytes',
  'unmeasuredUploads',
  ...Object.values(CACHE_COUNTERS),
] as const;

const CALLS_BY_OPERATION = { get: 'getCalls', head: 'headCalls', put: 'putCalls' } as const;

const LIMITATIONS = Object.freeze({
  directPublicUrlReadsExcluded: true,
  rendererMemoryCacheHitsExcluded: true,
  serverWorkerR2Excluded: true,
  directClientSendOutsideWrapperExcluded: true,
  sdkRetriesSeparatelyCounted: true,
  uploadBytesArePayloadSizeNotWireBytes: true,
});

let identityProvider: () => unknown = () => null;
/**
 * Must come after the lists of names and counters, because `newMeter` reads them while the module
 * loads.
 */
let meter = newMeter(1);

/** The provider returns the id of the signed-in user. Any value except a string means that nobody is signed in. */
export function configureSessionIdentityProvider(provider: () => unknown): void {
  identityProvider = typeof provider === 'function' ? provider : () => null;
  followIdentity();
}

export function beginR2SessionTrace(input: R2ContextInput): R2SessionToken | null {
  return unlessBroken(null, () => Object.freeze({ epoch: followIdentity().epoch, context: contextOf(input) }));
}

export function beginR2Request(
  input: Exclude<R2ContextInput, string> & { operation?: unknown; startedAtMs?: unknown },
): R2RequestToken | null {
  return unlessBroken(null, () => {
    const { epoch } = followIdentity();
    const startedAtMs = Number.isFinite(input.startedAtMs) ? Number(input.startedAtMs) : Date.now();
    // A session token supplies only its context. The epoch is the current one, so the request
    // belongs to the account that is signed in when it begins.
    const context = traceOf(input)?.context ?? contextOf(input);
    return Object.freeze({ epoch, operation: memberOf(R2_OPERATIONS, input.operation), context, startedAtMs });
  });
}

/** Returns false if nothing was counted. */
export function completeR2Request(token: R2RequestToken | null, result: R2RequestResult = {}): boolean {
  return unlessBroken(false, () => {
    const { epoch, operations, contexts } = followIdentity();
    // A null token has no epoch and is refused as well. Completing a token doesn't use it up, so
    // the caller must do it once per request.
    if (token?.epoch !== epoch) return false;
    const { operation, context } = token;
    // Missing, invalid, zero and negative numbers become 1. For example, 3.7 gives 3 attempts and
    // 2 retries, and `'x'` gives 1 attempt without a retry.
    const attempts = Math.max(Math.floor(Number(result.requestAttempts)) || 1, 1);
    const requestBytes = amountOf(result.requestBytes);
    const responseBytes = amountOf(result.responseBytes);
    const failed = result.ok === false;
    const unmeasured = result.unmeasuredRequestBytes === true;

    const byOperation = operations[operation];
    // A missing duration is measured from the start of the request. If the clock was set back
    // meanwhile, `amountOf` turns the negative difference into 0.
    add(byOperation, {
      sdkCalls: 1,
      requestAttempts: attempts,
      retries: attempts - 1,
      requestBytes,
      responseBytes,
      unmeasuredRequestBytes: Number(unmeasured),
      totalDurationMs: amountOf(result.durationMs ?? Date.now() - token.startedAtMs),
      succeeded: Number(!failed),
      failed: Number(failed),
      notFound: Number(result.notFound === true),
    });
    byOperation.maxResponseBytes = Math.max(byOperation.maxResponseBytes, responseBytes);

    // The cast only satisfies the compiler. For `list`, `delete` and `other` the result is null,
    // and spreading null below adds no counter.
    const calls = operation in CALLS_BY_OPERATION ? CALLS_BY_OPERATION[operation as 'get'] : null;
    add(contexts[context], {
      sdkCalls: 1,
      requestAttempts: attempts,
      retries: attempts - 1,
      ...(calls && { [calls]: 1 }),
      failedCalls: Number(failed),
      downloadedBytes: responseBytes,
      uploadedBytes: requestBytes,
      unmeasuredUploads: Number(operation === 'put' && unmeasured),
    });
    return true;
  });
}

/** Returns false if nothing was counted. */
export function recordAssetCacheEvent(input: Exclude<R2ContextInput, string> & { event: unknown }): boolean {
  return unlessBroken(false, () => {
    const { epoch, contexts } = followIdentity();
    const trace = traceOf(input);
    // An event without a token counts for the current account, but one with a token must come from
    // the current epoch.
    if (trace && trace.epoch !== epoch) return false;
    const event = normalized(input.event);
    // `hasOwn` keeps out inherited names such as `constructor`, which lead to no counter.
    if (!Object.hasOwn(CACHE_COUNTERS, event)) return false;
    add(contexts[trace?.context ?? contextOf(input)], { [CACHE_COUNTERS[event as AssetCacheEvent]]: 1 });
    return true;
  });
}

export function resetR2SessionMetrics() {
  // The higher epoch makes open tokens invalid even if the account stays the same.
  meter = newMeter(meter.epoch + 1);
  return getR2SessionMetrics();
}

export function getR2SessionMetrics() {
  const { startedAt, operations, contexts } = followIdentity();
  // Calls, attempts and bytes are taken from the operations. Cache events have no operation, so
  // their totals are summed over the contexts.
  const all = Object.values(operations);
  // A read that fails because the object is missing raises both `failed` and `notFound`, so
  // `getFailed` subtracts one from the other: 3 failed reads with 1 missing object give 2. An
  // object reported missing without `ok: false` raises only `notFound`, hence the lower limit of
  // 0.
  const { get, head, put } = operations;
  return {
    ok: true,
    schemaVersion: 1,
    source: 'process-memory',
    scope: 'current-auth-session',
    startedAt,
    generatedAt: new Date().toISOString(),
    totals: {
      sdkCalls: sumOf(all, 'sdkCalls'),
      requestAttempts: sumOf(all, 'requestAttempts'),
      retries: sumOf(all, 'retries'),
      succeededCalls: sumOf(all, 'succeeded'),
      failedCalls: sumOf(all, 'failed'),
      getCalls: get.sdkCalls,
      getSucceeded: get.succeeded,
      getNotFound: get.notFound,
      getFailed: Math.max(get.failed - get.notFound, 0),
      downloadedBytes: get.responseBytes,
      maxDownloadedBytes: get.maxResponseBytes,
      headCalls: head.sdkCalls,
      headExists: Math.max(head.succeeded - head.notFound, 0),
      headMissing: head.notFound,
      headFailed: Math.max(head.failed - head.notFound, 0),
      putCalls: put.sdkCalls,
      uploadedBytes: put.requestBytes,
      unmeasuredUploads: put.unmeasuredRequestBytes,
      ...Object.fromEntries(
        Object.values(CACHE_COUNTERS).map((counter) => [counter, sumOf(Object.values(contexts), counter)]),
      ),
    },
    byOperation: R2_OPERATIONS.map((operation) => ({ operation, ...operations[operation] })),
    byContext: R2_CONTEXTS.map((context) => ({ context, ...contexts[context] })),
    limitations: { ...LIMITATIONS },
  };
}

type Meter = ReturnType<typeof newMeter>;

function newMeter(epoch: number) {
  return {
    identity: currentIdentity(),
    epoch,
    startedAt: new Date().toISOString(),
    operations: bucketsOf(R2_OPERATIONS, OPERATION_COUNTERS),
    contexts: bucketsOf(R2_CONTEXTS, CONTEXT_COUNTERS),
  };
}

/**
 * An account change is noticed here, at the next use of the meter, and not when it happens.
 * Callers must work with the returned meter, because the earlier one may just have been replaced.
 */
function followIdentity(): Meter {
  if (currentIdentity() !== meter.identity) meter = newMeter(meter.epoch + 1);
  return meter;
}

/**
 * An id that consists only of spaces counts as nobody. Because of the trimming, `' u '` and `'u'`
 * are the same account.
 */
function currentIdentity(): string {
  try {
    const identity = identityProvider();
    return typeof identity === 'string' && identity.trim() ? identity.trim() : 'anonymous';
  } catch {
    return 'anonymous'; // The user is unknown, so the numbers belong to no account.
  }
}

function bucketsOf<Name extends string, Counter extends string>(names: readonly Name[], counters: readonly Counter[]) {
  const empty = Object.fromEntries(counters.map((counter) => [counter, 0])) as Record<Counter, number>;
  // Each name gets its own copy. With a shared object, a count for one name would appear under all
  // of them.
  return Object.fromEntries(names.map((name) => [name, { ...empty }])) as Record<Name, Record<Counter, number>>;
}

/**
 * `NoInfer` takes the counter names from the bucket alone. A misspelled amount then fails to
 * compile instead of putting NaN into a new field.
 */
function add<Counter extends string>(
  bucket: Record<Counter, number>,
  amounts: Partial<Record<NoInfer<Counter>, number>>,
): void {
  for (const [counter, amount] of Object.entries<number | undefined>(amounts)) {
    bucket[counter as Counter] += amount ?? 0;
  }
}

function sumOf<Counter extends string>(buckets: Record<Counter, number>[], counter: NoInfer<Counter>): number {
  return buckets.reduce((sum, bucket) => sum + bucket[counter], 0);
}

function traceOf(input: Exclude<R2ContextInput, string>): R2SessionToken | null {
  return input.sessionToken ?? input.r2SessionToken ?? null;
}

function contextOf(input: R2ContextInput): R2Context {
  const named = typeof input === 'string' ? input : namedContext(input);
  const name = normalized(named);
  return CONTEXT_ALIASES.get(name) ?? memberOf(R2_CONTEXTS, name);
}

/**
 * The first field that isn't null or undefined decides, even if it holds no known name: an empty
 * `context` gives `other`, although `surface` may be set. `r2Context` can be the name itself or an
 * object with a `surface`, while `usageContext` must be such an object.
 */
function namedContext({ context, surface, r2Surface, r2Context, usageContext }: Exclude<R2ContextInput, string>) {
  return context ?? surface ?? r2Surface ?? surfaceOf(r2Context) ?? r2Context ?? surfaceOf(usageContext);
}

function surfaceOf(value: unknown): unknown {
  return (value as { surface?: unknown } | null | undefined)?.surface;
}

/**
 * `' GET '` gives `get`. Unknown names and values that aren't strings give `other`, for which both
 * lists have a bucket.
 */
function memberOf<Member extends string>(members: readonly Member[], value: unknown): Member | 'other' {
  return members.find((member) => member === normalized(value)) ?? 'other';
}

function normalized(value: unknown): string {
  return typeof value === 'string' ? value.trim().toLowerCase() : '';
}

/**
 * Keeps a counter from falling or becoming NaN: 10.4 becomes 10, while negative, infinite and
 * unreadable values become 0.
 */
function amountOf(value: unknown): number {
  const amount = Number(value);
  return Number.isFinite(amount) && amount > 0 ? Math.round(amount) : 0;
}

/**
 * `record` must be synchronous, since the rejection of a promise would not be caught here. Counts
 * that were added before the error stay.
 */
function unlessBroken<Result>(fallback: Result, record: () => Result): Result {
  try {
    return record();
  } catch {
    return fallback;
  }
}
