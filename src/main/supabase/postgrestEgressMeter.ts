/** Measures the traffic between the main process and the back end. The numbers are held in memory only. */
import { codedError, messageOf } from '../../shared/errors/codedError.ts';
import { httpFetch } from '../utils/http.ts';
import { contentLengthOf, describeBackEndRequest, type RequestFacts } from './backEndRequestFacts.ts';

/**
 * One finished request: the facts taken before it was sent, joined with its outcome. Ids follow
 * the order in which requests were recorded, which can differ from the order in which they were
 * sent.
 */
export interface EgressMeasurement extends RequestFacts {
  id: number;
  /** 0 if there was no response. */
  status: number;
  ok: boolean;
  responseBytes: number;
  totalBytes: number;
  /**
   * The time until `fetch` settled. Counting the body isn't included.
   */
  durationMs: number;
  finishedAt: string;
  error: string;
}

/**
 * Running totals for one service, route or table, or for all requests. They go back to the last
 * reset, while `recent` drops old entries.
 */
interface Bucket {
  key: string;
  requests: number;
  responseBytes: number;
  requestBytes: number;
  failedRequests: number;
  totalDurationMs: number;
  largestRequest: EgressMeasurement | null;
}

/**
 * The values may have any type, because `summaryLimit` turns them into usable numbers.
 */
export interface SummaryLimits {
  topLimit?: unknown;
  recentLimit?: unknown;
  largestLimit?: unknown;
}

type Outcome = Pick<EgressMeasurement, 'status' | 'ok' | 'durationMs' | 'responseBytes' | 'error'>;

const DEFAULT_RECENT_LIMIT = 500;
const DEFAULT_TOP_LIMIT = 10;
const DEFAULT_RECENT_SUMMARY_LIMIT = 12;
const MAX_SUMMARY_LIMIT = 50;

/**
 * Counts that are still running. Each one removes itself when it ends.
 */
const pendingCounts = new Set<Promise<void>>();
/**
 * Shared by all wrapped fetches and replaced as a whole on a reset. A count that ends after a
 * reset is recorded in the new meter.
 */
let meter = newMeter();

export const instrumentedFetch = createInstrumentedFetch();

/** Wraps `fetch` and measures it. Requests and responses are passed on unchanged and without delay. */
export function createInstrumentedFetch(fetchImpl: typeof fetch | null = httpFetch): typeof fetch {
  return async (input, init) => {
    // Only an explicit `null` gets here, since `undefined` selects `httpFetch`. The error appears
    // at the first request, not when the wrapper is created.
    if (!fetchImpl) throw codedError('fetch_unavailable');
    const startedAt = Date.now();
    // Described before the call, so that a request that fails has its facts too.
    const facts = describeBackEndRequest(input, init, startedAt);
    let response: Response;
    try {
      response = await fetchImpl(input, init);
    } catch (error) {
      record(facts, {
        status: 0,
        ok: false,
        durationMs: Date.now() - startedAt,
        responseBytes: 0,
        error: messageOf(error),
      });
      throw error;
    }
    const outcome = { status: response.status, ok: response.ok, durationMs: Date.now() - startedAt };
    // Not awaited, so the caller doesn't wait for the count. Both branches record: if a body
    // breaks off, the request keeps its status, for example 200, but gets 0 bytes and the error
    // message.
    const count = countResponse(response).then(
      (responseBytes) => record(facts, { ...outcome, responseBytes, error: '' }),
      (error) => record(facts, { ...outcome, responseBytes: 0, error: messageOf(error) }),
    );
    pendingCounts.add(count);
    void count.then(() => pendingCounts.delete(count));
    return response;
  };
}

/** Resolves when all responses received so far have been counted. */
export async function flushPendingMeasurements(): Promise<void> {
  // A round waits only for the counts present at its start, so requests that arrive meanwhile need
  // another. The loop ends because the handler that deletes a count was attached before the one of
  // `Promise.all` and so runs first.
  while (pendingCounts.size > 0) await Promise.all(pendingCounts);
}

export function resetPostgrestEgressStats() {
  meter = newMeter();
  return getPostgrestEgressSummary();
}

export function getPostgrestEgressSummary({ topLimit, recentLimit, largestLimit }: SummaryLimits = {}) {
  const { all, tables } = meter;
  const top = summaryLimit(topLimit, DEFAULT_TOP_LIMIT);
  // `toSorted` returns a copy. `recent` must stay in the order of recording, because `shift` drops
  // its first entry as the oldest and `recentRequests` takes its last ones as the newest.
  const largestFirst = meter.recent.toSorted((one, other) => other.responseBytes - one.responseBytes);
  return {
    ok: true,
    source: 'local-session',
    generatedAt: new Date().toISOString(),
    startedAt: meter.startedAt,
    retentionLimit: DEFAULT_RECENT_LIMIT,
    totals: {
      requests: all.requests,
      failedRequests: all.failedRequests,
      responseBytes: all.responseBytes,
      requestBytes: all.requestBytes,
      totalBytes: all.responseBytes + all.requestBytes,
      postgrestRequests: tables.requests,
      postgrestResponseBytes: tables.responseBytes,
      postgrestRequestBytes: tables.requestBytes,
      postgrestTotalBytes: tables.responseBytes + tables.requestBytes,
      averageResponseBytes: average(all.responseBytes, all.requests),
      averagePostgrestResponseBytes: average(tables.responseBytes, tables.requests),
      averageDurationMs: average(all.totalDurationMs, all.requests),
    },
    topTables: topBuckets(meter.byTable, top),
    topRoutes: topBuckets(meter.byRoute, top),
    topServices: topBuckets(meter.byService, top),
    largestRecentRequests: largestFirst.slice(0, summaryLimit(largestLimit, DEFAULT_RECENT_SUMMARY_LIMIT)),
    recentRequests: meter.recent.slice(-summaryLimit(recentLimit, DEFAULT_RECENT_SUMMARY_LIMIT)).reverse(),
  };
}

function newMeter() {
  return {
    startedAt: new Date().toISOString(),
    sequence: 0,
    all: newBucket('all'),
    tables: newBucket('postgrest'),
    recent: [] as EgressMeasurement[],
    byService: new Map<string, Bucket>(),
    byRoute: new Map<string, Bucket>(),
    byTable: new Map<string, Bucket>(),
  };
}

function newBucket(key: string): Bucket {
  return {
    key,
    requests: 0,
    responseBytes: 0,
    requestBytes: 0,
    failedRequests: 0,
    totalDurationMs: 0,
    largestRequest: null,
  };
}

/** Reads a copy of the body only if the response has no "Content-Length". */
async function countResponse(response: Response): Promise<number> {
  const stated = contentLengthOf(response.headers);
  if (stated > 0) return stated;
  // This runs before the first `await`, so the body is cloned before the caller receives the
  // response. Once the caller had started to read it, `clone` would throw.
  const { body } = response.clone();
  let bytes = 0;
  // A response without a body, such as a 204, counts as 0 bytes.
  for await (const piece of body ?? []) bytes += piece.byteLength;
  return bytes;
}

/**
 * Adds one request to every bucket it belongs to. A 100-byte response for the table `boards`
 * raises the totals, the `postgrest` totals and its service, route and table by 100 each.
 */
function record(facts: RequestFacts, outcome: Outcome): void {
  meter.sequence += 1;
  const measurement: EgressMeasurement = {
    id: meter.sequence,
    ...facts,
    ...outcome,
    totalBytes: facts.requestBytes + outcome.responseBytes,
    finishedAt: new Date().toISOString(),
  };
  addTo(meter.all, measurement);
  addTo(bucketOf(meter.byService, facts.service), measurement);
  addTo(bucketOf(meter.byRoute, facts.route), measurement);
  // Other services are left out here, or they would be listed as the table `unknown`.
  if (facts.service === 'postgrest') {
    addTo(meter.tables, measurement);
    addTo(bucketOf(meter.byTable, facts.table ?? 'unknown'), measurement);
  }
  meter.recent.push(measurement);
  // One entry is added at a time, so dropping one is enough: after request 501, ids 2 to 501
  // remain.
  if (meter.recent.length > DEFAULT_RECENT_LIMIT) meter.recent.shift();
}

function bucketOf(buckets: Map<string, Bucket>, key: string): Bucket {
  const known = buckets.get(key) ?? newBucket(key);
  buckets.set(key, known);
  return known;
}

function addTo(bucket: Bucket, measurement: EgressMeasurement): void {
  bucket.requests += 1;
  bucket.responseBytes += measurement.responseBytes;
  bucket.requestBytes += measurement.requestBytes;
  bucket.totalDurationMs += measurement.durationMs;
  // Adds at most 1, however many conditions hold. The error is checked as well because a response
  // with `ok` true can still break off while its body is read.
  if (!measurement.ok || measurement.status >= 400 || measurement.error) bucket.failedRequests += 1;
  // With `>=`, even a first response of 0 bytes is kept, and of two equal ones the later wins.
  if (measurement.responseBytes >= (bucket.largestRequest?.responseBytes ?? 0)) bucket.largestRequest = measurement;
}

/**
 * Ranks by response bytes, not by number of requests. The summed duration is taken out and only
 * its average is returned.
 */
function topBuckets(buckets: Map<string, Bucket>, limit: number) {
  return [...buckets.values()]
    .toSorted((one, other) => other.responseBytes - one.responseBytes)
    .slice(0, limit)
    .map(({ totalDurationMs, ...bucket }) => ({
      ...bucket,
      label: bucket.key,
      totalBytes: bucket.responseBytes + bucket.requestBytes,
      averageResponseBytes: average(bucket.responseBytes, bucket.requests),
      averageDurationMs: average(totalDurationMs, bucket.requests),
      largestResponseBytes: bucket.largestRequest?.responseBytes ?? 0,
    }));
}

/**
 * `undefined` becomes NaN, which isn't above 0, so the fallback applies, as it does for 0, 0.5 and
 * negative numbers. 7.9 gives 7 and 200 gives 50. The result is at least 1, which matters because
 * `slice(-0)` would return the whole list.
 */
function summaryLimit(wanted: unknown, fallback: number): number {
  const limit = Math.floor(Number(wanted));
  return limit > 0 ? Math.min(limit, MAX_SUMMARY_LIMIT) : fallback;
}

/**
 * Without the check, an empty meter would report NaN.
 */
function average(total: number, count: number): number {
  return count === 0 ? 0 : Math.round(total / count);
}
