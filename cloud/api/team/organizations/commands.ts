/** Shared code for all team commands: checks the account's role, and recognizes repeated commands. */
import type { TeamRefusalCode, TeamRole } from '../../../../src/shared/channels/teamOrganization.ts';
import type { Cloud, Database } from '../../../contract.ts';
import { Refusal } from '../../refusal.ts';

export type Queries = Pick<Database, 'sql'>;

/** Copying team boards uses the same error codes as copying personal boards. */
type CopyRefusalCode = 'board_not_found' | 'board_canvas_not_found' | 'board_canvas_id_taken' | 'board_canvas_limit';

/**
 * Creates a refusal with status 200, because programs show these errors to the user instead of treating them as failed
 * requests.
 */
export function refusal(code: TeamRefusalCode | CopyRefusalCode, details: Record<string, unknown> = {}): Refusal {
  return new Refusal(200, code, { success: false, ...details });
}

const RANKS = { editor: 0, admin: 1, owner: 2 } as const satisfies Record<TeamRole, number>;

/**
 * Prevents conflicts between simultaneous commands, such as removing a member and making them the owner. Read what the
 * command depends on afterwards.
 */
export async function lockTeam({ sql }: Queries, organizationId: string): Promise<void> {
  await sql('select from organizations where id = $1 for update', [organizationId]);
}

/** Returns the account's role. Throws a refusal if it is lower than `lowest`. */
export async function requireRole(
  { sql }: Queries,
  { organizationId, userId, lowest }: { organizationId: string; userId: string; lowest: TeamRole },
): Promise<TeamRole> {
  await lockTeam({ sql }, organizationId);
  const [member] = await sql<{ role: TeamRole }>(
    'select role from organization_members where organization_id = $1 and user_id = $2',
    [organizationId, userId],
  );
  if (!member) throw refusal('team_not_found');
  if (RANKS[member.role] < RANKS[lowest]) throw refusal('team_permission_denied');
  return member.role;
}

interface Command {
  requestId: string;
}

/**
 * Runs a command once. A program that lost the response sends the command again and gets the first response. `allow`
 * runs every time, so that an account without access can't read old responses.
 */
export function runOnce<Receipt extends object>(
  { database }: Cloud,
  {
    userId,
    action,
    command,
    allow,
    run,
  }: {
    userId: string;
    action: string;
    command: Command;
    allow?: (database: Queries) => Promise<unknown>;
    run: (database: Queries) => Promise<Receipt>;
  },
): Promise<Receipt & { replay: boolean }> {
  const { requestId, ...fields } = command;
  const fullCommand = { action, ...fields };
  return database.transaction(async (open) => {
    await allow?.(open);
    const isNew = await open.sql(
      `insert into api.team_requests (user_id, request_id, command, answer) values ($1, $2, $3, '{}')
       on conflict do nothing returning 1`,
      [userId, requestId, fullCommand],
    );
    if (isNew.length) {
      const receipt = await run(open);
      await open.sql('update api.team_requests set answer = $3 where user_id = $1 and request_id = $2', [
        userId,
        requestId,
        receipt,
      ]);
      return { ...receipt, replay: false };
    }
    const [earlier] = await open.sql<{ answer: Receipt; is_same: boolean }>(
      'select answer, command = $3::jsonb as is_same from api.team_requests where user_id = $1 and request_id = $2',
      [userId, requestId, fullCommand],
    );
    if (!earlier?.is_same) throw refusal('team_request_reused');
    return { ...earlier.answer, replay: true };
  });
}
