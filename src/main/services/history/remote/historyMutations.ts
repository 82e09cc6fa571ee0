/**
 * The three server routes that write the history. Each changes the entries and their asset references in one
 * transaction. The server recognizes a repeated request.
 */
import { z } from 'zod';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { wholeNumber } from '../../../../shared/records/shapes.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { type RequestJson, requestJson } from '../../ai/server/paidAiServerClient.ts';

export const HISTORY_INSERT_ROUTE = '/api/history/mutations/insert';
export const HISTORY_UPDATE_ROUTE = '/api/history/mutations/update';
export const HISTORY_DELETE_ROUTE = '/api/history/mutations/delete';

/** The form of ids that this program creates. Ids from the server have no hyphens. */
export const DESKTOP_HISTORY_ID_PATTERN = /^hist_[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
export const SERVER_HISTORY_ID_PATTERN = /^hist_[0-9a-f]{32}$/;
export const MOST_IDS_PER_DELETION = 200;
const MOST_REFERENCES = 200;

export interface HistoryMutationReference {
  assetId: string;
  refType: string;
  refId: string;
  nodeId: string | null;
}

export interface HistoryMutationOutcome {
  /** True if the server had already applied the same change. */
  replayed: boolean;
  changes: number;
  referenceChanges: number;
  historyIds: readonly string[];
}

type Operation = 'insert' | 'update' | 'delete';

const ROUTES: Record<Operation, string> = {
  insert: HISTORY_INSERT_ROUTE,
  update: HISTORY_UPDATE_ROUTE,
  delete: HISTORY_DELETE_ROUTE,
};

/** With these codes, nothing was sent. */
const UNSENT = [
  'fetch_unavailable',
  'missing_auth_account_scope',
  'not_authenticated',
  'paid_ai_server_not_configured',
];

const desktopId = z.string().regex(DESKTOP_HISTORY_ID_PATTERN);
const anyId = z.union([desktopId, z.string().regex(SERVER_HISTORY_ID_PATTERN)]);
const references = z.array(z.unknown()).max(MOST_REFERENCES);
const columns = z.record(z.string(), z.unknown());
const insertion = z.object({ history: z.looseObject({ id: desktopId }), references });
const update = z.object({
  historyId: anyId,
  updates: columns.refine((changes) => Object.keys(changes).length > 0),
  references: references.nullable(),
});
const ids = <Id extends z.ZodType>(id: Id) => z.array(id).min(1).max(MOST_IDS_PER_DELETION);
const deletion = z.union([
  z.object({ historyIds: ids(anyId), purge: z.literal(false) }),
  z.object({ historyIds: ids(desktopId), purge: z.literal(true) }),
]);

export type HistoryMutations = ReturnType<typeof createHistoryMutationServerClient>;

export function createHistoryMutationServerClient(send: RequestJson = requestJson) {
  async function mutate(
    operation: Operation,
    body: object,
    named: readonly string[],
    expectedAccountScope: AccountScope,
  ): Promise<HistoryMutationOutcome> {
    let answer: unknown;
    try {
      answer = await send(ROUTES[operation], { method: 'POST', body, expectedAccountScope });
    } catch (cause) {
      throw isDefinitive(cause) ? cause : uncertain(operation, cause);
    }
    const outcome = z.strictObject({
      success: z.literal(true),
      operation: z.literal(operation),
      replayed: z.boolean(),
      changes: wholeNumber(),
      referenceChanges: wholeNumber(),
      historyIds: z.array(anyId.refine((id) => named.includes(id))),
    });
    return readExact(outcome, answer, () => uncertain(operation));
  }

  return Object.freeze({
    insert: (
      body: { history: Record<string, unknown>; references: HistoryMutationReference[] },
      scope: AccountScope,
    ) => {
      const { history } = checked(insertion, body);
      return mutate('insert', body, [history.id], scope);
    },
    /** `references` lists all assets of the entry after the update. Null means that they have not changed. */
    update: (
      body: { historyId: string; updates: Record<string, unknown>; references: HistoryMutationReference[] | null },
      scope: AccountScope,
    ) => {
      checked(update, body);
      return mutate('update', body, [body.historyId], scope);
    },
    /** Only entries with an id of this program can be purged; others are hidden. */
    deleteHistory: (body: { historyIds: string[]; purge: boolean }, scope: AccountScope) => {
      checked(deletion, body);
      return mutate('delete', body, body.historyIds, scope);
    },
  });
}

function checked<Schema extends z.ZodType>(schema: Schema, body: object): z.output<Schema> {
  const parsed = schema.safeParse(body);
  if (!parsed.success) throw codedError('history_mutation_client_input_invalid');
  return parsed.data;
}

/** Returns whether the change was certainly not applied: nothing was sent, or the server refused it. */
function isDefinitive(error: unknown): boolean {
  const code = codeOf(error);
  const status = Number((error as { status?: unknown } | null)?.status);
  return (code !== null && UNSENT.includes(code)) || (status >= 400 && status < 500 && code !== 'auth_account_changed');
}

/** The server may have applied the change. A retry must send exactly the same request. */
function uncertain(recoveryOperation: Operation, cause?: unknown) {
  return codedError('history_mutation_response_uncertain', {
    cause,
    mutationUncertain: true,
    recoveryOperation,
    retryWithSameMutation: true,
  });
}
