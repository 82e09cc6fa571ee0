/** Trash for boards of accounts and teams. Its rules are in the database procedures. */
import { z } from 'zod';
import { organizationId } from '../../../src/shared/teams/teamValues.ts';
import type { ApiAnswer, Cloud, CloudUser, RouteFamily } from '../../contract.ts';
import { requireBody } from '../refusal.ts';

/**
 * What differs between the two kinds of trash. routesOf builds the same routes from either one.
 */
interface Trash {
  path: string;
  refusal: string;
  boardId: RegExp;
  /** Accepts only undefined for the account's own boards. */
  organizationId: z.ZodType<string | undefined>;
}

/**
 * The pattern is anchored at the start, so teamboard_1 doesn't pass as a personal board although
 * it contains board_1.
 */
const PERSONAL: Trash = {
  path: '/api/personal/boards/trash',
  refusal: 'personal_board_trash_input_invalid',
  boardId: /^board_[A-Za-z0-9_-]{1,194}$/,
  organizationId: z.undefined().optional(),
};
const TEAM: Trash = {
  path: '/api/team/boards/trash',
  refusal: 'team_board_trash_input_invalid',
  boardId: /^teamboard_[A-Za-z0-9_-]{1,140}$/,
  organizationId,
};

const PURGE_INTERVAL_MS = 60 * 60 * 1000;

export const family: RouteFamily = {
  name: 'board trash',
  routes: { ...routesOf(PERSONAL), ...routesOf(TEAM) },
  start(cloud) {
    // A failed purge is logged and not thrown, because nothing awaits it and the rejection would
    // go unhandled. The next run tries again.
    const purge = () =>
      cloud.database
        .sql('select internal.purge_expired_boards()')
        .catch((error) => console.error('[cloud] Expired boards were not purged:', error));
    void purge();
    // Unref keeps the timer from holding the process open when nothing else is left to do.
    const timer = setInterval(purge, PURGE_INTERVAL_MS).unref();
    return () => clearInterval(timer);
  },
};

function routesOf(trash: Trash): RouteFamily['routes'] {
  const boardId = z.string().regex(trash.boardId);
  const version = z.int().min(0);
  const change = z.strictObject({ boardId, expectedLifecycleVersion: version });
  const emptying = z.strictObject({ organizationId: trash.organizationId, items: z.array(change).min(1).max(20) });
  const ask = z.object({ boardId });
  // Unknown query parameters are dropped here, while the strict shapes for bodies refuse unknown
  // fields.
  const list = z.object({ organizationId: trash.organizationId });

  const move = (into: boolean): RouteFamily['routes'][string] => {
    return ({ user, body }, cloud) => {
      const request = requireBody(change, body, trash.refusal);
      return answer(cloud, user, 'internal.set_board_trashed($1, $2, $3)', [
        request.boardId,
        request.expectedLifecycleVersion,
        into,
      ]);
    };
  };

  return {
    [`GET ${trash.path}`]: async ({ user, query }, cloud) => {
      const { organizationId = null } = requireBody(list, Object.fromEntries(query), trash.refusal);
      // The list is wrapped in an object because answer looks for an error key in the receipt.
      return answer(cloud, user, "jsonb_build_object('boards', internal.board_trash($1))", [organizationId]);
    },
    [`GET ${trash.path}/context`]: ({ user, query }, cloud) => {
      const request = requireBody(ask, Object.fromEntries(query), trash.refusal);
      return answer(cloud, user, 'internal.board_lifecycle($1)', [request.boardId]);
    },
    [`POST ${trash.path}`]: move(true),
    [`POST ${trash.path}/restore`]: move(false),
    [`POST ${trash.path}/empty`]: ({ user, body }, cloud) => {
      const { items, organizationId } = requireBody(emptying, body, trash.refusal);
      // Merged into the receipt by the query, so that a team's answer names its organization. For
      // personal boards the empty object adds nothing.
      const named = organizationId ? { organizationId } : {};
      return answer(cloud, user, 'internal.purge_boards($1, $2) || $3', [items, organizationId ?? null, named]);
    },
  };
}

/** Calls the procedure as the user. A refusal is a successful response, because the trash view shows it. */
async function answer(cloud: Cloud, user: CloudUser, call: string, values: unknown[]): Promise<ApiAnswer> {
  // The call becomes part of the SQL text, so it must be a fixed string from this code; anything
  // from a request belongs in values.
  const [row] = await cloud.database.asUser(user.id, ({ sql }) =>
    sql<{ receipt: Record<string, unknown> | null }>(`select ${call} as receipt`, values),
  );
  // No row and a null receipt both count as not found. An error receipt is spread next to success:
  // false, while other receipts stay nested under receipt.
  const receipt = row?.receipt ?? { error: 'board_trash_not_found' };
  return 'error' in receipt ? { body: { success: false, ...receipt } } : { body: { success: true, receipt } };
}
