/**
 * Stores the layers of pictures on boards. Stacks of an account are private; those of a team board are open to
 * everybody on the board. All operations use one route.
 */
import { z } from 'zod';
import {
  layerAdjust,
  layerFrame,
  layerRecord,
  layerStoreId,
  MAX_LAYER_NAME_LENGTH,
  MAX_LAYERS,
} from '../../../src/shared/layers/layerStack.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import { sha256Hex } from '../../../src/shared/records/shapes.ts';
import { teamBoardId } from '../../../src/shared/teams/teamValues.ts';
import type { Cloud, CloudUser, Database, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { addLayer, editLayers, type StackContent, saveVersion } from './stackChanges.ts';

const team = { teamBoardId: teamBoardId.optional() };
const newStack = { stackId: layerStoreId, sourceAssetId: sha256Hex, base: layerFrame, frame: layerFrame, ...team };
const version = {
  stackId: layerStoreId,
  versionLayerId: layerStoreId,
  visibleLayerIds: z.array(layerStoreId).max(MAX_LAYERS),
  viewAssetId: sha256Hex,
  ...team,
};
const text = z.string().min(1).max(256);
/**
 * A name can be null or absent, and `editLayers` receives these as different values. Opacity
 * ranges from 0 to 1, both included.
 */
const edits = z.strictObject({
  layers: z
    .array(
      z.strictObject({
        layerId: layerStoreId,
        name: z.string().max(MAX_LAYER_NAME_LENGTH).nullable().optional(),
        opacity: z.number().min(0).max(1).optional(),
        adjust: layerAdjust.optional(),
        isRemoved: z.boolean().optional(),
      }),
    )
    .max(2 * MAX_LAYERS)
    .optional(),
  order: z
    .array(layerStoreId)
    .max(2 * MAX_LAYERS)
    .optional(),
});
const versionLayerId = layerStoreId.optional();

const operation = z.discriminatedUnion('operation', [
  z.strictObject({ operation: z.literal('open'), sourceAssetId: sha256Hex, versionLayerId, ...team }),
  z.strictObject({ operation: z.literal('get'), stackId: layerStoreId, versionLayerId, ...team }),
  z.strictObject({ operation: z.literal('create'), ...newStack }),
  z.strictObject({ operation: z.literal('newStack'), ...newStack }),
  z.strictObject({
    operation: z.literal('addLayer'),
    stackId: layerStoreId,
    layer: layerRecord,
    frame: layerFrame.optional(),
    ...team,
  }),
  z.strictObject({ operation: z.literal('editLayers'), stackId: layerStoreId, edits, ...team }),
  z.strictObject({
    operation: z.literal('addVersion'),
    ...version,
    historyId: text.optional(),
    boardId: text.optional(),
    nodeId: text.optional(),
  }),
  z.strictObject({ operation: z.literal('updateVersion'), ...version }),
  z.strictObject({ operation: z.literal('listBySources'), sourceAssetIds: z.array(sha256Hex).max(500), ...team }),
]);
type Operation = z.infer<typeof operation>;

/**
 * A row of the table. The frame, layers and versions, which the rules in stackChanges.ts work on,
 * come from `StackContent`; the fields here are those that `change` keeps, except for the
 * revision.
 */
interface StackRow extends StackContent {
  id: string;
  user_id: string | null;
  source_asset_id: string;
  is_default: boolean;
  revision: number;
  base: { width: number; height: number };
}

/**
 * Operations open to members of a team board who may not edit it. A new operation that is missing
 * here requires the right to edit.
 */
const READS: readonly Operation['operation'][] = ['open', 'get', 'listBySources'];

export const family: RouteFamily = {
  name: 'layer stacks',
  routes: {
    async 'POST /api/layers/stacks'({ user, body }, cloud) {
      const request = requireBody(operation, body, 'layer_stack_request_invalid');
      // Must come before the transaction, because `runOperation` checks no rights and only filters
      // by owner.
      await requireAccess(cloud, user, request);
      // The id of the board or of the account. Each query on existing stacks compares it with the
      // owner column, so the id of somebody else's stack finds nothing.
      const owner = request.teamBoardId ?? user.id;
      const result = await cloud.database.transaction((database) => runOperation(database, owner, request));
      return { body: { success: true, operation: request.operation, result } };
    },
  },
};

async function requireAccess(cloud: Cloud, user: CloudUser, request: Operation): Promise<void> {
  // Without a board, the owner is the user's own account, which needs no further rights.
  if (!request.teamBoardId) return;
  const [rights] = await cloud.database.sql<{ may_edit: boolean }>(
    'select may_edit from internal.team_rights($1, $2)',
    [request.teamBoardId, user.id],
  );
  if (!rights) throw new Refusal(404, 'layer_stack_board_not_found');
  if (!rights.may_edit && !READS.includes(request.operation)) throw new Refusal(403, 'layer_stack_edit_forbidden');
}

async function runOperation(database: Pick<Database, 'sql'>, owner: string, request: Operation): Promise<unknown> {
  switch (request.operation) {
    case 'open': {
      // A picture can have several stacks, but only the default one is opened by picture; others
      // need `get` with their id. A stack that doesn't exist gives null here, while changes to it
      // are refused with 404.
      const [stack] = await read(database, owner, 'is_default and source_asset_id = $2', request.sourceAssetId);
      return stack ? answerOf(stack, request.versionLayerId) : null;
    }
    case 'get': {
      const [stack] = await read(database, owner, 'id = $2', request.stackId);
      return stack ? answerOf(stack, request.versionLayerId) : null;
    }
    case 'listBySources': {
      // Pictures without a default stack are left out, and the order is not that of the request.
      // Callers must match the answers by `sourceAssetId`.
      const stacks = await read(database, owner, 'is_default and source_asset_id = any($2)', request.sourceAssetIds);
      return stacks.map((stack) => answerOf(stack));
    }
    case 'create':
    case 'newStack':
      return create(database, owner, request);
    case 'addLayer':
      return change(database, owner, request.stackId, (stack) => addLayer(stack, request.layer, request.frame ?? null));
    case 'editLayers':
      return change(database, owner, request.stackId, (stack) => editLayers(stack, request.edits));
    case 'addVersion':
    case 'updateVersion': {
      // Takes out what `saveVersion` doesn't need. The operation is among it, so adding and
      // updating a version follow the same path. The id of the version is passed on so that the
      // answer contains the saved version.
      const { operation: _, stackId, teamBoardId: __, ...saved } = request;
      return change(database, owner, stackId, (stack) => saveVersion(stack, saved), saved.versionLayerId);
    }
  }
}

/**
 * `which` becomes part of the SQL text, so it must be a constant of this module and never input.
 * Input belongs in `value`, which the condition refers to as $2, since $1 is the owner.
 */
function read({ sql }: Pick<Database, 'sql'>, owner: string, which: string, value: unknown): Promise<StackRow[]> {
  return sql<StackRow>(`select * from api.layer_stacks where owner = $1 and ${which}`, [owner, value]);
}

/**
 * Creates a stack. If two computers create the default stack of a picture at the same time, the second gets the stack
 * of the first.
 */
async function create(
  database: Pick<Database, 'sql'>,
  owner: string,
  request: Extract<Operation, { operation: 'create' | 'newStack' }>,
) {
  const { stackId, sourceAssetId, base, frame, teamBoardId = null } = request;
  const isDefault = request.operation === 'create';
  await database.sql(
    `insert into api.layer_stacks (id, user_id, board_id, source_asset_id, is_default, base, frame)
     values ($1, $2, $3, $4, $5, $6, $7) on conflict do nothing`,
    [stackId, teamBoardId ? null : owner, teamBoardId, sourceAssetId, isDefault, base, frame],
  );
  // Reads the row back because the insert may have done nothing. A repeated request finds the
  // stack that it created before and gets it as the answer.
  const [stack] = await read(database, owner, 'id = $2', stackId);
  // The insert ran into a row that this owner and id don't match, so there is no stack to answer
  // with.
  if (!stack) throw new Refusal(409, 'layer_stack_default_conflict');
  if (stack.source_asset_id !== sourceAssetId) throw new Refusal(409, 'layer_stack_already_exists');
  return answerOf(stack);
}

/**
 * Applies a rule to a stack and stores the result. The row stays locked until the transaction
 * ends, so simultaneous changes run one after the other: with revision 4, the first stores 5, and
 * the second starts from that content and stores 6.
 */
async function change(
  database: Pick<Database, 'sql'>,
  owner: string,
  stackId: string,
  rule: (stack: StackContent) => StackContent,
  versionLayerId?: string,
) {
  const [stack] = await read(database, owner, 'id = $2 for update', stackId);
  if (!stack) throw new Refusal(404, 'layer_stack_not_found');
  const changed = rule(stack);
  // Compares identity, not content. A rule must return the object that it received to report that
  // nothing changed; an equal copy would be written and raise the revision.
  if (changed === stack) return answerOf(stack, versionLayerId);
  const revision = stack.revision + 1;
  await database.sql(
    `update api.layer_stacks set frame = $3, layers = $4, versions = $5, revision = $6, updated_at = clock_timestamp()
     where owner = $1 and id = $2`,
    [owner, stackId, changed.frame, JSON.stringify(changed.layers), changed.versions, revision],
  );
  // The order matters: the changed content replaces the old, and the new revision comes last so
  // that no older number overrides it.
  return answerOf({ ...stack, ...changed, revision }, versionLayerId);
}

function answerOf(stack: StackRow, versionLayerId?: string) {
  const { id: stackId, source_asset_id: sourceAssetId, is_default: isDefault, base, frame, revision } = stack;
  // Without an id, the answer has no `version` key at all. With an id that the stack has no
  // version for, `version` is null, so callers can tell "not asked" from "not found". Removed
  // layers stay in the row and are only left out of the answer.
  const version = versionLayerId === undefined ? undefined : (memberOf(stack.versions, versionLayerId) ?? null);
  return {
    stackId,
    sourceAssetId,
    isDefault,
    base,
    frame,
    revision,
    // Stacks of a team have no owner.
    ownerUserId: stack.user_id ?? '',
    layers: stack.layers
      .filter(({ isRemoved }) => !isRemoved)
      .map(({ layer, kind, revision }) => ({ layer, kind, revision })),
    ...(version !== undefined && { version }),
  };
}
