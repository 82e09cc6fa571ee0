import { z } from 'zod';
import { ACCOUNT_SELF_DELETE_CONFIRMATION } from '../../../src/shared/constants/accountSelfDelete.ts';
import type { Cloud, Database, RouteFamily } from '../../contract.ts';
import { sessionOf } from '../../http/request.ts';
import { Refusal, requireBody } from '../refusal.ts';

const shape = z.strictObject({
  confirmation: z.literal(ACCOUNT_SELF_DELETE_CONFIRMATION),
  appleRevocation: z
    .strictObject({ token: z.string().min(8).max(4096), tokenTypeHint: z.enum(['refresh_token', 'access_token']) })
    .optional(),
});

/** The program may have to repeat the request if the response got lost, and only an existing user can do that. */
const GRACE_MS = 60_000;
const ROUND_MS = 15_000;
/** An unattended computer that is still signed in must not be enough to delete the account. */
const MAX_SIGN_IN_AGE_MS = 300_000;

export const family: RouteFamily = {
  name: 'account deletion',
  routes: {
    async 'POST /api/account/self-delete'({ user, headers, body }, cloud) {
      requireBody(shape, body, 'account_self_delete_request_invalid');
      const key = z.uuid().safeParse(headers['idempotency-key']);
      if (!key.success) throw new Refusal(400, 'account_self_delete_idempotency_key_invalid');
      const requestId = key.data;
      const now = new Date(cloud.now());
      const accepted = await cloud.database.transaction(async (database) => {
        const taken = await database.sql(
          `insert into api.account_deletions (request_key, user_id, requested_at, status)
             select $1, $2, $3, case when exists (
               select from api.write_leases where user_id = $2 and released_reason is null and expires_at > $3
             ) then 'reconcile_required' else 'accepted' end
             on conflict do nothing returning 1`,
          [requestId, user.id, now],
        );
        // Answer repeated requests regardless of the sign-in's age: the user can't sign in again anymore.
        if (taken.length > 0) {
          if (now.getTime() - (user.signedInAt ?? 0) > MAX_SIGN_IN_AGE_MS) {
            throw new Refusal(403, 'account_self_delete_sign_in_too_old');
          }
          await requireNoTeamWithMembers(database, user.id);
          await removeSignInMethods(database, user.id, sessionOf(headers));
        }
        return taken;
      });
      const [deletion] = await cloud.database.sql<{ status: string }>(
        'select status from api.account_deletions where request_key = $1 and user_id = $2',
        [requestId, user.id],
      );
      if (!deletion) throw new Refusal(409, 'account_self_delete_idempotency_key_reused');
      return { body: { success: true, requestId, status: deletion.status, replayed: accepted.length === 0 } };
    },
  },

  start(cloud) {
    const rounds = setInterval(() => {
      deleteAccounts(cloud).catch((error) => console.error('[cloud] Accounts could not be deleted:', error));
    }, ROUND_MS);
    return () => clearInterval(rounds);
  },
};

/** Owners must transfer their team first. Otherwise its members would lose their work or have nobody to manage them. */
async function requireNoTeamWithMembers({ sql }: Pick<Database, 'sql'>, userId: string): Promise<void> {
  const [team] = await sql<{ name: string }>(
    `select o.name from organization_members own join organizations o on o.id = own.organization_id
     where own.user_id = $1 and own.role = 'owner'
       and exists (select from organization_members other where other.organization_id = o.id and other.user_id <> $1)
     order by o.created_at limit 1`,
    [userId],
  );
  if (team) throw new Refusal(409, 'account_self_delete_team_owner', { teamName: team.name });
}

/**
 * Prevents any further sign-in to the account, and frees its email address for a new one. Other computers are signed out
 * at once: their edits would be lost, and could delay the deletion.
 */
async function removeSignInMethods(
  database: Pick<Database, 'sql'>,
  userId: string,
  ownSession: string | null,
): Promise<void> {
  await database.sql(
    `with identities as (delete from auth.identities where user_id = $1),
       links as (delete from auth.one_time_tokens where user_id = $1),
       sessions as (delete from auth.sessions where user_id = $1 and id is distinct from $2)
     update auth.users set email = null, encrypted_password = null where id = $1`,
    [userId, ownSession],
  );
}

/** Deletes the accounts whose grace period is over. Accounts with an open write wait until its lease has ended. */
export async function deleteAccounts(cloud: Cloud): Promise<void> {
  const now = cloud.now();
  await cloud.database.transaction(async (database) => {
    const due = await database.sql<{ user_id: string }>(
      `select distinct user_id from api.account_deletions as deletion where requested_at <= $1 and not exists (
         select from api.write_leases as lease
           where lease.user_id = deletion.user_id and released_reason is null and expires_at > $2
       )`,
      [new Date(now - GRACE_MS), new Date(now)],
    );
    for (const { user_id: userId } of due) {
      await database.sql('select internal.release_owned_teams($1)', [userId]);
      await database.sql('select internal.leave_work_on_projects($1)', [userId]);
      await database.sql(`delete from api.objects where starts_with(key, 'users/' || $1 || '/')`, [userId]);
      // Pictures in the gallery are copies outside of the account's folder.
      await database.sql(
        `delete from api.objects using api.gallery_submissions as submission
           where submission.user_id = $1 and starts_with(key, 'gallery/' || submission.id::text || '/')`,
        [userId],
      );
      await database.sql('delete from auth.users where id = $1', [userId]);
    }
  });
}
