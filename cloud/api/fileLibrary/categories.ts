/** Categories for files and documents. Each belongs to a person or to a team. */
import { z } from 'zod';
import { uuid } from '../../../src/shared/records/shapes.ts';
import type { CloudUser, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { type CategoryPurpose, requireWritable, type Sql } from './files.ts';

/**
 * Never holds both ids. A comparison with null isn't true in SQL, so `OWNED` matches only through
 * the id that is set.
 */
interface Owner {
  userId: string | null;
  organizationId: string | null;
}

const name = z.string().trim().min(1).max(80);
const known = { id: uuid, expectedRevision: z.int() };
const ofBoard = { boardId: z.string().min(1).max(200) };
const ofSpace = { space: z.string().min(1).max(200), purpose: z.enum(['files', 'documents']) };
/**
 * A body names either a board or a space. The strict objects reject one with both, so the handler
 * can tell them apart with `in`.
 */
const change = z.union([
  z.strictObject({ ...ofBoard, id: uuid, action: z.literal('create'), name }),
  z.strictObject({ ...ofBoard, ...known, action: z.literal('rename'), name }),
  z.strictObject({ ...ofBoard, ...known, action: z.literal('remove') }),
  z.strictObject({ ...ofSpace, id: uuid, action: z.literal('create'), name }),
  z.strictObject({ ...ofSpace, ...known, action: z.literal('rename'), name }),
  z.strictObject({ ...ofSpace, ...known, action: z.literal('remove') }),
]);

/**
 * Takes $1 to $3 from `owned`, in that order. Statements that include it must number their own
 * parameters from $4.
 */
const OWNED = 'purpose = $1 and (owner_user_id = $2 or organization_id = $3)';

export const categoryRoutes: RouteFamily['routes'] = {
  async 'POST /api/board-file-library/category'({ user, body }, { database }) {
    const request = requireBody(change, body, 'file_library_request_invalid');
    // Requests for a board carry no purpose and always concern files.
    const purpose: CategoryPurpose = 'purpose' in request ? request.purpose : 'files';
    // Both functions also check the permission, so they must run before anything is read or
    // written for this owner.
    const { userId, organizationId } =
      'space' in request
        ? await ownerOfSpace(database, user, request.space)
        : await ownerOfBoard(database, user, request.boardId);
    const owned = [purpose, userId, organizationId];
    const { id } = request;

    // The category's own id is left out of the search, so changing "Lamps" to "lamps" or repeating
    // a create doesn't collide with itself.
    if (request.action !== 'remove') {
      // Guests can't see all categories of the owner, so the names of the others must not be refused.
      const [taken] =
        'boardId' in request
          ? await database.sql(
              'select from internal.categories_on_board($1, $2) where id <> $3 and lower(name) = lower($4)',
              [request.boardId, user.id, id, request.name],
            )
          : await database.sql(
              `select from api.file_library_categories where ${OWNED} and id <> $4 and lower(name) = lower($5)`,
              [...owned, id, request.name],
            );
      if (taken) throw new Refusal(409, 'file_library_category_exists');
    }
    // A create that conflicts with an existing row leaves that row as it is. The board is stored
    // only if the request came from one.
    if (request.action === 'create') {
      await database.sql(
        `insert into api.file_library_categories (purpose, owner_user_id, organization_id, id, name, board_id)
         values ($1, $2, $3, $4, $5, $6) on conflict do nothing`,
        [...owned, id, request.name, 'boardId' in request ? request.boardId : null],
      );
      return { body: { id, name: request.name, revision: 1 } };
    }
    // A request for a space needs no such check, because `ownerOfSpace` has already limited it to
    // the user's own or a team's categories.
    if ('boardId' in request) await requireChangeable(database, user, request);
    const { expectedRevision } = request;
    // The revision is compared in the same statement that writes. If two renames both expect
    // revision 3, the first sets it to 4 and the second finds no row.
    const [changed] =
      request.action === 'rename'
        ? await database.sql(
            `update api.file_library_categories set name = $6, revision = revision + 1
             where ${OWNED} and id = $4 and revision = $5 returning id, name, revision`,
            [...owned, id, expectedRevision, request.name],
          )
        : await database.sql(
            `delete from api.file_library_categories where ${OWNED} and id = $4 and revision = $5 returning id, name, revision`,
            [...owned, id, expectedRevision],
          );
    // An outdated revision, a deleted category and one of another owner all end here.
    if (!changed) throw new Refusal(409, 'file_library_category_changed');
    return { body: changed };
  },
};

/** Guests of a project must not change the categories of the owner's other projects. */
async function requireChangeable({ sql }: Sql, user: CloudUser, { boardId, id }: { boardId: string; id: string }) {
  const [category] = await sql<{ may_change: boolean }>(
    'select may_change from internal.categories_on_board($1, $2) where id = $3',
    [boardId, user.id, id],
  );
  // A category that the user can't see on this board gets the same answer as one that is gone.
  // Only a visible one leads to the 403 below.
  if (!category) throw new Refusal(409, 'file_library_category_changed');
  if (!category.may_change) throw new Refusal(403, 'file_library_write_denied');
}

async function ownerOfSpace({ sql }: Sql, user: CloudUser, space: string): Promise<Owner> {
  // Any other value is taken as the id of an organization, and the user must be a member of it.
  if (space === 'personal') return { userId: user.id, organizationId: null };
  const [member] = await sql('select from public.organization_members where organization_id = $1 and user_id = $2', [
    space,
    user.id,
  ]);
  if (!member) throw new Refusal(403, 'file_library_write_denied');
  return { userId: null, organizationId: space };
}

async function ownerOfBoard(database: Sql, user: CloudUser, boardId: string): Promise<Owner> {
  // Comes first, so that a user without access is refused before the owner is looked up.
  await requireWritable(database, user, boardId);
  // The organization is looked up only for boards without a user, which keeps the two ids
  // exclusive.
  const [owner] = await database.sql<Owner>(
    `select user_id as "userId", case when user_id is null then internal.owning_organization(id) end as "organizationId"
     from public.boards where id = $1`,
    [boardId],
  );
  if (!owner) throw new Refusal(404, 'file_library_board_not_found');
  return owner;
}
