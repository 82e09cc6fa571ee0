/**
 * Sends requests to the layer store on the server, always for the signed-in account. Windows can only state which
 * account they expect.
 */
import type { LayerStackOperation } from '../../../shared/channels/layerStack.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord } from '../../../shared/records/looseValues.ts';
import { teamBoardId as teamBoardIdShape } from '../../../shared/teams/teamValues.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { requestJson } from '../ai/server/paidAiServerClient.ts';

/**
 * All operations use this path. The server tells them apart by the operation in the body.
 */
const LAYER_STACK_PATH = '/api/layers/stacks';
const LAYER_STACK_TIMEOUT_MS = 20_000;

type Operation = LayerStackOperation['operation'];

/** The fields of each operation, in this order. Requests with other fields are refused. */
const FIELDS: Readonly<Record<Operation, { required: readonly string[]; optional: readonly string[] }>> = {
  open: { required: ['sourceAssetId'], optional: ['versionLayerId'] },
  get: { required: ['stackId'], optional: ['versionLayerId'] },
  create: { required: ['stackId', 'sourceAssetId', 'base', 'frame'], optional: [] },
  addLayer: { required: ['stackId', 'layer'], optional: ['frame'] },
  editLayers: { required: ['stackId', 'edits'], optional: [] },
  addVersion: {
    required: ['stackId', 'versionLayerId', 'visibleLayerIds', 'viewAssetId'],
    optional: ['historyId', 'boardId', 'nodeId'],
  },
  updateVersion: { required: ['stackId', 'versionLayerId', 'visibleLayerIds', 'viewAssetId'], optional: [] },
  newStack: { required: ['stackId', 'sourceAssetId', 'base', 'frame'], optional: [] },
  listBySources: { required: ['sourceAssetIds'], optional: [] },
};

/** Contains only codes and details, never texts from the server. */
export class LayerStackRequestError extends Error {
  override name = 'LayerStackRequestError';
  readonly code: string;
  /**
   * Null if the failure came without an integer status, for example when the request was refused
   * before it was sent.
   */
  readonly status: number | null;

  constructor(code: string, status: number | null) {
    super(code);
    this.code = code;
    this.status = status;
  }
}

/**
 * Accepts unknown values because they can come from any caught error. A code that is empty or not
 * a string becomes layer_stack_unavailable.
 */
export function layerStackError(code: unknown, { status }: { status?: unknown } = {}): LayerStackRequestError {
  const isCode = typeof code === 'string' && code !== '';
  return new LayerStackRequestError(
    isCode ? code : 'layer_stack_unavailable',
    Number.isInteger(status) ? (status as number) : null,
  );
}

/**
 * These functions are called as members of another object, so they must not rely on "this" being
 * the session provider.
 */
const PARTS = {
  requestJson,
  captureAccountScope: authSessionProvider.captureAccountScope,
  isAccountScopeCurrent: authSessionProvider.isAccountScopeCurrent,
};

export type LayerStackServerClient = ReturnType<typeof createLayerStackServerClient>;

/**
 * Each override replaces one part, and the others keep their defaults.
 */
export function createLayerStackServerClient(overrides: Partial<typeof PARTS> = {}) {
  const parts = { ...PARTS, ...overrides };

  return Object.freeze({
    async request(payload: unknown): Promise<unknown> {
      // The payload is checked before the session is read, so a malformed request gets the same
      // error whether or not somebody is signed in.
      const { expectedUserId, body } = readPayload(payload);
      // Captured once. The same scope goes with the request and is compared again after the
      // answer, which ties both to one account.
      const scope = parts.captureAccountScope();
      if (!scope.userId || !parts.isAccountScopeCurrent(scope)) throw layerStackError('not_authenticated');
      // Null means that the window named no account. The expected account is only compared here
      // and is not part of the body.
      if (expectedUserId !== null && expectedUserId !== scope.userId) throw layerStackError('auth_account_changed');
      let answer: unknown;
      try {
        answer = await parts.requestJson(LAYER_STACK_PATH, {
          method: 'POST',
          body,
          expectedAccountScope: scope,
          timeoutMs: LAYER_STACK_TIMEOUT_MS,
        });
      } catch (error) {
        // Only the code and the status are taken over. The message of the caught error is dropped.
        throw layerStackError(codeOf(error), { status: (error as { status?: unknown }).status });
      }
      // The account can change during the wait. The answer then belongs to the previous account
      // and must not reach the window. A change may already have been stored on the server in that
      // case.
      if (!parts.isAccountScopeCurrent(scope)) throw layerStackError('auth_account_changed');
      return resultOf(answer, body.operation);
    },
  });
}

function readPayload(payload: unknown): { expectedUserId: string | null; body: LooseRecord } {
  if (!isRecord(payload)) throw invalid();
  const { expectedUserId, ...rest } = payload;
  // A missing key and an undefined value differ: without the key no account is expected, but a key
  // with the value undefined is refused by the next check.
  if (!('expectedUserId' in payload)) return { expectedUserId: null, body: bodyOf(rest) };
  if (typeof expectedUserId !== 'string' || expectedUserId === '') throw invalid();
  return { expectedUserId, body: bodyOf(rest) };
}

/**
 * Builds the body from the listed fields. For example, operation get with stackId s1 and
 * versionLayerId null becomes a body with only the operation and the stackId.
 */
function bodyOf(payload: LooseRecord): LooseRecord {
  const { operation, teamBoardId = null } = payload;
  if (!isOperation(operation)) throw invalid();
  const { required, optional } = FIELDS[operation];
  const known = ['operation', 'teamBoardId', ...required, ...optional];
  // Only undefined counts as missing, so a required field may be null here.
  const isComplete = required.every((name) => payload[name] !== undefined);
  if (!isComplete || Object.keys(payload).some((name) => !known.includes(name))) throw invalid();
  if (teamBoardId !== null && !teamBoardIdShape.safeParse(teamBoardId).success) throw invalid();
  // Optional fields that are null are left out of the body instead of being sent as null.
  const given = optional.filter((name) => payload[name] !== undefined && payload[name] !== null);
  return {
    operation,
    ...Object.fromEntries([...required, ...given].map((name) => [name, payload[name]])),
    ...(teamBoardId !== null && { teamBoardId }),
  };
}

function isOperation(value: unknown): value is Operation {
  // Looks at own keys only. Otherwise an inherited name such as toString would pass as an
  // operation.
  return typeof value === 'string' && Object.hasOwn(FIELDS, value);
}

function invalid(): LayerStackRequestError {
  return layerStackError('layer_stack_request_invalid');
}

/**
 * An answer that isn't a record is read as empty and fails at the success check. The answer must
 * also name the operation that was sent.
 */
function resultOf(answer: unknown, operation: unknown): unknown {
  const { success, operation: answered, result } = isRecord(answer) ? answer : {};
  // Null is a valid result, but a missing one is not.
  const isReadable = result === null || isRecord(result) || Array.isArray(result);
  if (success !== true || answered !== operation || !isReadable) throw layerStackError('layer_stack_response_invalid');
  return result;
}
