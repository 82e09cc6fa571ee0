import { memberOf } from '../../../src/shared/records/memberOf.ts';
import { quote } from '../database/database.ts';
import type { Catalog, ForeignKey, Relation } from './catalog.ts';
import { QueryError } from './errors.ts';
import { type ColumnReference, type Condition, type OrderTerm, parseValueList, type SelectItem } from './grammar.ts';

/**
 * Collects the parameters of an SQL statement. To prevent SQL injection, text from clients is only used as a parameter
 * or to look up a known column.
 */
export class Values {
  readonly list: unknown[] = [];

  /** Adds a parameter that Postgres converts to the given type, and returns its placeholder. */
  bind(text: string, type: string): string {
    this.list.push(text);
    return `$${this.list.length}::text::${type}`;
  }
}

/**
 * Regular expressions are missing on purpose: a short one with back references can run for hours, and the embedded database
 * answers nobody else meanwhile.
 */
const OPERATORS: Record<string, string> = {
  eq: '=',
  neq: '<>',
  gt: '>',
  gte: '>=',
  lt: '<',
  lte: '<=',
  like: 'like',
  ilike: 'ilike',
  cs: '@>',
  cd: '<@',
  ov: '&&',
  isdistinct: 'is distinct from',
};
/**
 * A search of the program has at most 100 characters, of which backslashes are doubled. A pattern of thousands of
 * characters would keep the database busy for seconds.
 */
const MAX_PATTERN_LENGTH = 500;
const IS_VALUES = ['null', 'not_null', 'true', 'false', 'unknown'];

/** The table that a part of a query reads from, and its alias. */
export interface Source {
  relation: Relation;
  alias: string;
}

export function typeOfColumn({ relation }: Source, column: string): string {
  const type = Object.hasOwn(relation.columns, column) ? relation.columns[column] : undefined;
  if (!type) throw new QueryError(400, '42703', `column ${relation.name}.${column} does not exist`);
  return type;
}

function referenceSql(source: Source, reference: ColumnReference, values: Values): { sql: string; type: string } {
  const type = typeOfColumn(source, reference.column);
  const column = `${quote(source.alias)}.${quote(reference.column)}`;
  if (!reference.path.length) return { sql: column, type };
  const steps = reference.path.map((key, index) => {
    const arrow = reference.asText && index === reference.path.length - 1 ? '->>' : '->';
    return `${arrow} ${values.bind(key, /^-?\d+$/.test(key) ? 'int' : 'text')}`;
  });
  return { sql: `(${column} ${steps.join(' ')})`, type: reference.asText ? 'text' : 'jsonb' };
}

export function conditionSql(source: Source, condition: Condition, values: Values): string {
  const sql = condition.kind === 'test' ? testSql(source, condition, values) : groupSql(source, condition, values);
  return condition.negated ? `not (${sql})` : sql;
}

function groupSql(source: Source, group: Exclude<Condition, { kind: 'test' }>, values: Values): string {
  const parts = group.conditions.map((condition) => conditionSql(source, condition, values));
  return parts.length ? `(${parts.join(` ${group.kind} `)})` : 'true';
}

function testSql(source: Source, test: Extract<Condition, { kind: 'test' }>, values: Values): string {
  const { sql, type } = referenceSql(source, test.reference, values);
  if (test.operator === 'is') {
    if (!IS_VALUES.includes(test.value)) throw new QueryError(400, 'PGRST100', `unexpected "${test.value}" after "is"`);
    return `${sql} is ${test.value.replace('_', ' ')}`;
  }
  if (test.operator === 'in') {
    const wanted = parseValueList(test.value).map((value) => values.bind(value, type));
    return wanted.length ? `${sql} in (${wanted.join(', ')})` : 'false';
  }
  const operator = memberOf(OPERATORS, test.operator);
  if (!operator) throw new QueryError(400, 'PGRST100', `unknown operator "${test.operator}"`);
  const isPattern = operator.endsWith('like');
  if (isPattern && test.value.length > MAX_PATTERN_LENGTH)
    throw new QueryError(400, 'PGRST100', `A pattern can have up to ${MAX_PATTERN_LENGTH} characters`);
  return `${sql} ${operator} ${values.bind(isPattern ? test.value.replaceAll('*', '%') : test.value, isPattern ? 'text' : type)}`;
}

export function orderSql(source: Source, terms: OrderTerm[], values: Values): string {
  if (!terms.length) return '';
  const parts = terms.map(
    ({ reference, descending, nulls }) =>
      referenceSql(source, reference, values).sql + (descending ? ' desc' : ' asc') + (nulls ? ` nulls ${nulls}` : ''),
  );
  return ` order by ${parts.join(', ')}`;
}

/** Returns the selected columns, and the conditions of embedded resources that are marked "inner". */
export function selectSql(source: Source, items: SelectItem[], catalog: Catalog, values: Values) {
  const columns: string[] = [];
  const demands: string[] = [];
  for (const item of items.length ? items : [{ kind: 'all' } as const]) {
    if (item.kind === 'all') columns.push(`${quote(source.alias)}.*`);
    else if (item.kind === 'column') columns.push(columnSql(source, item, values));
    else {
      const embedded = embedSql(source, item, catalog, values);
      columns.push(`${embedded.value} as ${quote(item.alias ?? item.target)}`);
      if (item.inner) demands.push(embedded.exists);
    }
  }
  return { columns: columns.join(', '), demands };
}

const CAST_TYPES = [
  'text',
  'int',
  'integer',
  'bigint',
  'numeric',
  'float8',
  'boolean',
  'json',
  'jsonb',
  'uuid',
  'date',
  'timestamptz',
];

function columnSql(source: Source, item: Extract<SelectItem, { kind: 'column' }>, values: Values): string {
  if (item.cast && !CAST_TYPES.includes(item.cast))
    throw new QueryError(400, '42704', `type "${item.cast}" does not exist`);
  const name = item.alias ?? item.reference.path.at(-1) ?? item.reference.column;
  return `${referenceSql(source, item.reference, values).sql}${item.cast ? `::${item.cast}` : ''} as ${quote(name)}`;
}

function embedSql(source: Source, item: Extract<SelectItem, { kind: 'embed' }>, catalog: Catalog, values: Values) {
  // Each further level multiplies the rows: a request of 100 characters could keep the database busy for minutes.
  if (item.items.some(({ kind }) => kind === 'embed'))
    throw new QueryError(400, 'PGRST100', 'Embedded resources cannot contain others');
  const { key, target, single } = findRelationship(source.relation.name, item, catalog);
  const inner: Source = { relation: target, alias: `${source.alias}_${target.name}` };
  const [own, theirs] = single ? [key.columns, key.targetColumns] : [key.targetColumns, key.columns];
  const joined = own.map(
    (column, index) => `${quote(inner.alias)}.${quote(theirs[index] ?? '')} = ${quote(source.alias)}.${quote(column)}`,
  );
  const { columns, demands } = selectSql(inner, item.items, catalog, values);
  const from = `from ${quote(target.name)} as ${quote(inner.alias)} where ${[...joined, ...demands].join(' and ')}`;
  const value = single
    ? `(select to_json(embedded) from (select ${columns} ${from}) as embedded)`
    : `(select coalesce(json_agg(embedded), '[]') from (select ${columns} ${from}) as embedded)`;
  return { value, exists: `exists (select 1 ${from})` };
}

/** Finds the foreign key for an embedded resource. Clients name it by the table, the foreign key or its column. */
function findRelationship(table: string, { target, hint }: { target: string; hint: string | null }, catalog: Catalog) {
  const names = (key: ForeignKey, other: string) =>
    hint ? other === target && (key.name === hint || key.columns.includes(hint)) : [other, key.name].includes(target);
  const found = catalog.foreignKeys.flatMap((key) => [
    ...(key.table === table && (names(key, key.target) || (!hint && key.columns[0] === target))
      ? [{ key, name: key.target, single: true }]
      : []),
    ...(key.target === table && names(key, key.table) ? [{ key, name: key.table, single: false }] : []),
  ]);
  const [relationship] = found;
  const relation = relationship && catalog.relations.get(relationship.name);
  if (!relationship || !relation)
    throw new QueryError(
      400,
      'PGRST200',
      `Could not find a relationship between '${table}' and '${target}' in the schema cache`,
    );
  if (found.length > 1)
    throw new QueryError(
      300,
      'PGRST201',
      `Could not embed because more than one relationship was found for '${table}' and '${target}'`,
    );
  return { key: relationship.key, target: relation, single: relationship.single };
}
