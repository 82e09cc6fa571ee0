/** Fills every table with rows of one owner: one set for a personal board, one for a team board. */
import type { CloudControl } from '../contract.ts';
import { type SampleOwner, SECRET, textOf, uuidOf } from './values.ts';

interface Column {
  table: string;
  name: string;
  type: string;
  required: boolean;
  /** The check constraints on the column, as SQL text. */
  checks: string;
}

interface Person {
  id: string;
  email: string;
}

/** Values for columns whose name says too little, or that decide who may see the row. */
type Exceptions = Readonly<Record<string, unknown>>;

/** All data was shared with `removed`, who has since lost access. */
const exceptionsFor = (removed: Person, team: boolean): Exceptions => ({
  sharing_mode: 'shared',
  references_synced_revision: null,
  // With an earlier date, the cloud would delete the owner's account during the test.
  'api.account_deletions.requested_at': '2100-01-01',
  'api.vr_sources.project_id': 'vr_project_private',
  ...(team ? { 'boards.user_id': null, 'pages.user_id': null } : { 'projects_v2.org_id': null }),
  'board_memberships.member_user_id': removed.id,
  'board_memberships.status': 'revoked',
  'project_memberships.member_user_id': removed.id,
  'project_memberships.status': 'revoked',
  invitee_user_id: removed.id,
  'board_invites.status': 'accepted',
  'project_invites.status': 'accepted',
  'organization_invites.email': removed.email,
  'organization_invites.status': 'accepted',
  'board_external_invites.email': removed.email,
  'board_external_invites.status': 'accepted',
  'organization_owner_transfers.target_user_id': removed.id,
});

export async function fillTables({ sql }: Pick<CloudControl, 'sql'>, owner: Person, removed: Person): Promise<void> {
  const columns = await sql<Column>(`
    select a.attrelid::regclass::text as table, a.attname as name, format_type(a.atttypid, null) as type,
      a.attnotnull as required, coalesce((
        select string_agg(pg_get_constraintdef(c.oid), ' ') from pg_constraint c
        where c.conrelid = a.attrelid and c.contype = 'c' and a.attnum = any (c.conkey)), '') as checks
    from pg_attribute a join pg_class t on t.oid = a.attrelid
    where t.relnamespace in ('public'::regnamespace, 'api'::regnamespace) and t.relkind = 'r'
      and a.attnum > 0 and not a.attisdropped and a.attgenerated = '' and a.attidentity = ''
    order by 1, a.attnum`);
  for (const { statement } of await sql<{ statement: string }>(`
    select format(case when conrelid = 0 then 'alter domain %s' else 'alter table %s' end || ' drop constraint %I',
      case when conrelid = 0 then contypid::regtype::text else conrelid::regclass::text end, conname) as statement
    from pg_constraint where contype = 'c' and connamespace in ('public'::regnamespace, 'api'::regnamespace)`))
    await sql(statement);
  // Turns off foreign keys and triggers, so that the order of the tables doesn't matter.
  await sql("set session_replication_role = 'replica'");
  for (const team of [false, true]) {
    const subjects = { person: owner.id, email: owner.email, team };
    const exceptions = exceptionsFor(removed, team);
    for (const [table, own] of Map.groupBy(columns, (column) => column.table)) {
      const row = Object.fromEntries(own.map((column) => [column.name, ownersValue(column, subjects, exceptions)]));
      const names = own.map(({ name }) => `"${name}"`).join(', ');
      await sql(
        `insert into ${table} (${names}) select ${names} from json_populate_record(null::${table}, $1) on conflict do nothing`,
        [row],
      );
    }
  }
  await sql("set session_replication_role = 'origin'");
}

function ownersValue(
  { table, name, type, required, checks }: Column,
  owner: SampleOwner,
  exceptions: Exceptions,
): unknown {
  const exception = [`${table}.${name}`, name].find((key) => key in exceptions);
  if (exception) return exceptions[exception];
  const subject = name === 'id' ? `${singular(table)}_id` : name;
  if (type === 'uuid') return uuidOf(subject, owner);
  if (type.startsWith('timestamp')) return /expires|until/.test(name) ? '2100-01-01' : required ? 'now' : null;
  if (type === 'boolean') return false;
  if (/int|numeric|double/.test(type)) return 1;
  if (type.endsWith('[]')) return name.includes('asset') ? [textOf('asset_id', owner)] : [];
  if (type.startsWith('json')) return checks.includes('array') ? [{ text: SECRET }] : { text: SECRET };
  if (type === 'bytea') return '\\x00';
  const choices = /= ANY \(ARRAY\[([^\]]*)\]|= '([^']*)'::text\)/.exec(checks);
  const choice = choices?.[2] ?? /'([^']*)'/.exec(choices?.[1] ?? '')?.[1];
  return choice ?? textOf(subject, owner) ?? SECRET;
}

/**
 * Returns the table name in the singular: "api.slide_draft" for "api.slide_drafts", "board_canvas" for
 * "board_canvases".
 */
function singular(table: string): string {
  return table
    .replace(/_v\d+$/, '')
    .replace(/ies$/, 'y')
    .replace(/(?<=as)es$|s$/, '');
}
