/*
 * Reads Postgres's own system tables to describe the schema "public" to the rest of the program.
 * The three queries run one after the other, and their result columns are named after the
 * interface fields, so rows become objects without a mapping step. Relations end up in a map for
 * lookup by name, while foreign keys and procedures stay lists because several can match one name.
 */
import type { Queries } from '../database/database.ts';

export interface Relation {
  name: string;
  /** Type names by column name. */
  columns: Record<string, string>;
}

/**
 * The two column lists run in parallel: `columns[i]` in `table` refers to `targetColumns[i]` in
 * `target`.
 */
export interface ForeignKey {
  name: string;
  table: string;
  columns: string[];
  target: string;
  targetColumns: string[];
}

export interface Procedure {
  name: string;
  parameters: { name: string; type: string; optional: boolean }[];
  returnsSet: boolean;
  returnsNothing: boolean;
  /** Null if the procedure returns a plain value instead of rows. */
  columns: Record<string, string> | null;
}

export interface Catalog {
  relations: Map<string, Relation>;
  foreignKeys: ForeignKey[];
  procedures: Procedure[];
}

/**
 * Returns the tables and procedures that clients can use: everything in the schema "public". Postgres checks the access
 * rights.
 */
export async function readCatalog(database: Queries): Promise<Catalog> {
  // Positive attribute numbers leave out system columns. `format_type` gets no modifier, so a
  // `varchar(20)` column is listed as "character varying".
  const relations = await database.sql<Relation>(`
    select c.relname as name, (
      select jsonb_object_agg(a.attname, format_type(a.atttypid, null) order by a.attnum)
      from pg_attribute a where a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped) as columns
    from pg_class c
    where c.relnamespace = 'public'::regnamespace and c.relkind in ('r', 'p', 'v', 'm')`);
  // The ordinality `n` keeps the pairs aligned: a key (a, b) that references (x, y) gives
  // ["a","b"] and ["x","y"].
  const foreignKeys = await database.sql<ForeignKey>(`
    select k.conname as name, source.relname as table, target.relname as target,
      (select jsonb_agg(a.attname order by n) from unnest(k.conkey) with ordinality as u(number, n)
       join pg_attribute a on a.attrelid = k.conrelid and a.attnum = u.number) as columns,
      (select jsonb_agg(a.attname order by n) from unnest(k.confkey) with ordinality as u(number, n)
       join pg_attribute a on a.attrelid = k.confrelid and a.attnum = u.number) as "targetColumns"
    from pg_constraint k
    join pg_class source on source.oid = k.conrelid
    join pg_class target on target.oid = k.confrelid
    where k.contype = 'f' and source.relnamespace = 'public'::regnamespace and target.relnamespace = 'public'::regnamespace`);
  // Postgres allows defaults only on the last input parameters: with 3 parameters and 1 default,
  // `n > 3 - 1` marks just the third as optional. The columns come from output parameters first,
  // then from a composite return type, and are null if there is neither.
  const procedures = await database.sql<Procedure>(`
    select p.proname as name, p.proretset as "returnsSet", p.prorettype = 'void'::regtype as "returnsNothing",
      (select coalesce(jsonb_agg(jsonb_build_object('name', coalesce(p.proargnames[n], ''), 'type', format_type(u.type, null),
         'optional', n > p.pronargs - p.pronargdefaults) order by n), '[]')
       from unnest(p.proargtypes::oid[]) with ordinality as u(type, n)) as parameters,
      coalesce(
        (select jsonb_object_agg(p.proargnames[n], format_type(u.type, null))
         from unnest(p.proallargtypes) with ordinality as u(type, n) where p.proargmodes[n] in ('t', 'o', 'b')),
        (select jsonb_object_agg(a.attname, format_type(a.atttypid, null))
         from pg_type t join pg_attribute a on a.attrelid = t.typrelid and a.attnum > 0 and not a.attisdropped
         where t.oid = p.prorettype and t.typtype = 'c')) as columns
    from pg_proc p
    where p.pronamespace = 'public'::regnamespace and p.prokind = 'f' and p.prorettype <> 'trigger'::regtype`);
  return { relations: new Map(relations.map((relation) => [relation.name, relation])), foreignKeys, procedures };
}
