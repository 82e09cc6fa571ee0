/** Request ids and other metadata of a provider call, as they are stored with its result. */
import { firstPresent, isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';

interface HeaderLookup {
  get(name: string): unknown;
}

/**
 * Looks for the id in the response body before the headers, and in the body's top level before its
 * nested `data`. A non-string id is turned into text. The result is null if nothing truthy was
 * found, so callers need one check.
 */
export function pickProviderRequestId(value: unknown, { headers }: { headers?: HeaderLookup | object | null } = {}) {
  const { requestId, request_id, data } = Object(value) as LooseRecord;
  const inner = recordOf(data);
  const found = firstPresent(
    requestId,
    request_id,
    inner.requestId,
    inner.request_id,
    headerOf(headers, 'x-fal-request-id'),
    headerOf(headers, 'x-request-id'),
  );
  return found ? String(found) : null;
}

/**
 * Accepts both a Headers-like object with a `get` method and a plain object. On a plain object the
 * name is matched exactly, so its keys must be lower case like the names passed in above.
 */
function headerOf(headers: HeaderLookup | object | null | undefined, name: string): unknown {
  if (!headers) return null;
  return 'get' in headers && typeof headers.get === 'function' ? headers.get(name) : (headers as LooseRecord)[name];
}

/**
 * Fills gaps among the three ids from one another. With just `falRequestId: 'a'`, all three become
 * 'a'. An empty string counts as missing.
 */
export function normalizeProviderRequestIds(ids: {
  requestId?: string | null;
  providerRequestId?: string | null;
  falRequestId?: string | null;
}) {
  const { requestId, providerRequestId, falRequestId } = ids;
  return {
    requestId: requestId || providerRequestId || falRequestId || null,
    providerRequestId: providerRequestId || requestId || falRequestId || null,
    falRequestId: falRequestId || requestId || providerRequestId || null,
  };
}

export function mergeProviderOutputMetadata(
  providerOutputMetadata: unknown,
  aspectRoutingMetadata?: unknown,
  extra?: unknown,
): LooseRecord | null {
  // Later spreads win, so `extra` can replace `aspectRouting` as well as the provider's own
  // fields.
  const merged = {
    ...recordOf(providerOutputMetadata),
    ...(isRecord(aspectRoutingMetadata) && { aspectRouting: aspectRoutingMetadata }),
    ...recordOf(extra),
  };
  // No metadata is expressed as null instead of an empty object.
  return Object.keys(merged).length > 0 ? merged : null;
}

/** Metadata of a 3D model that was converted to another format. */
export function buildTripoConvertMetadata(facts: {
  taskId: string;
  convertTaskId?: string | null;
  format?: string | null;
  localPath?: string | null;
  createTaskEndpoint?: string;
  getTaskEndpoint?: string;
  hasDownloadUrl?: boolean;
  hasFinalPath?: boolean;
}) {
  const { taskId, convertTaskId, format, localPath, createTaskEndpoint, getTaskEndpoint } = facts;
  // An empty id becomes null here, while `convertTaskId` itself is passed on as given.
  const providerTaskId = convertTaskId || null;
  return {
    taskId,
    sourceTaskId: taskId,
    originalTaskId: taskId,
    convertTaskId,
    providerTaskId,
    format,
    localPath,
    actualProvider: 'tripo',
    actualModel: 'tripo-v3.1',
    actualEndpoint: createTaskEndpoint,
    endpoint: createTaskEndpoint,
    requestId: providerTaskId,
    providerRequestId: providerTaskId,
    falRequestId: providerTaskId,
    providerOutput: {
      type: 'convert_model',
      format: (format ?? '').toUpperCase(),
      sourceTaskId: taskId,
      convertTaskId,
      providerTaskId,
      getTaskEndpoint,
      downloadUrl: facts.hasDownloadUrl === true,
      finalPath: facts.hasFinalPath === true,
    },
  };
}
