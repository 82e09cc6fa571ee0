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
  // These belong either to an account or to a team's board.
  [`api.image_documents.${team ? 'user_id' : 'board_id'}`]: null,
  [`api.layer_stacks.${team ? 'user_id' : 'board_id'}`]: null,
  // The routes must be able to read them.
  'api.image_documents.doc': { layers: [], foreground: SECRET },
  'api.layer_stacks.layers': [],
  'api.layer_stacks.frame': { text: SECRET },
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

/** Part of the ids of boards that `createTraps` creates. */
export const TRAP = 'board_trap';

/**
 * Creates boards of a former member on which the owner works or has worked, with nodes for everything of the owner whose
 * id the member knows. Returns the ids of the boards.
 */
export async function createTraps({ sql }: Pick<CloudControl, 'sql'>, owner: Person, member: Person) {
  const known = { person: owner.id, email: owner.email, team: false };
  const idOf = (name: string) => textOf(name, known);
  const documents = { pageId: idOf('pageId'), sheetId: idOf('sheetId'), documentId: idOf('documentId') };
  const imageDocRef = { docId: idOf('docId'), saveId: 'visitor' };
  const files = { assetId: idOf('assetId'), officeFileId: idOf('fileId'), libraryItemId: uuidOf('fileId', known) };
  const nodes = [{ id: 'trap', type: 'imageDocNode', data: { ...documents, ...files, imageDocRef } }];
  const workspace = `personal_${member.id}`;
  await sql(
    `insert into projects_v2 (id, user_id, scope_type, name) values ($1, $2, 'personal', 'Mine') on conflict do nothing`,
    [workspace, member.id],
  );
  await sql(`insert into board_folders (id, project_id, name) values ('proj_trap', $1, 'Mine')`, [workspace]);
  await sql(`insert into projects (id, user_id, name) values ('proj_trap', $1, 'Mine') on conflict do nothing`, [
    member.id,
  ]);
  const traps = ['active', 'revoked'].map((status) => {
    const board = `${TRAP}_${status}`;
    return { status, board, canvas: `cv1_${board}` };
  });
  for (const { status, board, canvas } of traps) {
    await sql(
      `insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name) values ($1, $2, 'proj_trap', 'proj_trap', $3, 'Trap')`,
      [board, member.id, workspace],
    );
    await sql(`insert into board_canvases (id, board_id, name, position, nodes_json) values ($1, $2, 'Trap', 0, $3)`, [
      ...[canvas, board],
      JSON.stringify(nodes),
    ]);
    await sql(`select internal.put_own_pictures_on_board($1), internal.write_sharing_mode($1, 'shared')`, [board]);
    await sql(
      `insert into board_memberships (board_id, member_user_id, source_invite_id, status) values ($1, $2, gen_random_uuid(), $3)`,
      [...[board, owner.id, status]],
    );
  }
  return traps.map(({ board, canvas }) => ({ board, canvas }));
}

/**
 * Creates a personal and a team board of the owner, on which the colleague works. Returns their ids. The colleague must
 * not get anything of the owner's other boards through them.
 */
export async function createSharedBoards({ sql }: Pick<CloudControl, 'sql'>, owner: Person, colleague: Person) {
  const boards = [false, true].map((team) => {
    const board = team ? `team${TRAP}_together` : `${TRAP}_together`;
    return { team, board, canvas: `cv1_${board}` };
  });
  for (const { team, board, canvas } of boards) {
    const [folder, project] = team ? ['teamfolder_private', 'teamproj_private'] : ['proj_private', 'proj_private'];
    await sql(
      `insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name) values ($1, $2, $3, $3, $4, 'Shared')`,
      [board, team ? null : owner.id, folder, project],
    );
    await sql(`insert into board_canvases (id, board_id, name, position) values ($1, $2, 'Shared', 0)`, [
      canvas,
      board,
    ]);
  }
  const [own, ofTeam] = boards.map(({ board }) => board);
  await sql(`select internal.write_sharing_mode($1, 'shared')`, [own]);
  await sql(`select internal.join_board($1, $2, 'reviewer', gen_random_uuid())`, [own, colleague.id]);
  await sql('insert into board_external_editors (board_id, user_id, read_only) values ($1, $2, false)', [
    ...[ofTeam, colleague.id],
  ]);
  return boards;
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
 * Returns the table name in the singular, without the schema: "slide_draft" for "api.slide_drafts", "board_canvas" for
 * "board_canvases".
 */
function singular(table: string): string {
  return table
    .replace(/^.*\./, '')
    .replace(/_v\d+$/, '')
    .replace(/ies$/, 'y')
    .replace(/(?<=as)es$|s$/, '');
}
