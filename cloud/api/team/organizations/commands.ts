/** What every command of a team goes through: the rights of the account, and the memory of commands that were sent before. */
import type { TeamRefusalCode, TeamRole } from '../../../../src/shared/channels/teamOrganization.ts';
import type { Cloud, Database } from '../../../contract.ts';
import { Refusal } from '../../refusal.ts';

export type Queries = Pick<Database, 'sql'>;

/** Copies are refused with the codes that copies of personal boards have. */
type CopyRefusalCode = 'board_not_found' | 'board_canvas_not_found' | 'board_canvas_id_taken' | 'board_canvas_limit';

/** Programs show refusals of a team, so they are answers with a code and no failed requests. */
export function refusal(code: TeamRefusalCode | CopyRefusalCode, details: Record<string, unknown> = {}): Refusal {
  return new Refusal(200, code, { success: false, ...details });
}

const RANKS = { editor: 0, admin: 1, owner: 2 } as const satisfies Record<TeamRole, number>;

/** Returns the account's role, which is `lowest` or higher. */
export async function requireRole(
  { sql }: Queries,
  { organizationId, userId, lowest }: { organizationId: string; userId: string; lowest: TeamRole },
): Promise<TeamRole> {
  // The lock keeps two commands of one moment apart, for example a removal and a transfer of the ownership.
  await sql('select from organizations where id = $1 for update', [organizationId]);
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
 * Carries out a command once. A program that never got the answer sends the command again and gets the first answer.
 * `allow` runs every time: an account that has lost its access learns nothing from old answers.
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
  const asked = { action, ...fields };
  return database.transaction(async (open) => {
    await allow?.(open);
    const isNew = await open.sql(
      `insert into api.team_requests (user_id, request_id, command, answer) values ($1, $2, $3, '{}')
       on conflict do nothing returning 1`,
      [userId, requestId, asked],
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
      [userId, requestId, asked],
    );
    if (!earlier?.is_same) throw refusal('team_request_reused');
    return { ...earlier.answer, replay: true };
  });
}
