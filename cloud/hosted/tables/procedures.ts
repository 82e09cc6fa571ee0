/*
 * Runs a database function for a client and shapes the answer by its declared result. The JSON
 * body is split into named arguments, these choose the matching declaration from the catalog, and
 * `callSql` builds the call for the "from" clause. Functions that return sets of rows go through
 * `readRows`, so filters, order and paging apply to them as to a table. The other results are
 * converted to JSON here.
 */
import { fieldsOfJson } from '../../http/request.ts';
import { type Queries, quote } from '../database/database.ts';
import type { HostedAnswer, HostedRequest } from '../http.ts';
import type { Catalog, Procedure } from './catalog.ts';
import { QueryError } from './errors.ts';
import { Values } from './statement.ts';
import { readPreferences, readRows, rowsAnswer } from './tableQueries.ts';

/** Calls a procedure with named arguments. Returns a plain value, a record or a list, depending on its declaration. */
export async function callProcedure(
  database: Queries,
  name: string,
  request: HostedRequest,
  catalog: Catalog,
): Promise<HostedAnswer> {
  const given = readArguments(request.body);
  const procedure = findProcedure(name, [...given.keys()], catalog);
  const values = new Values();
  // Optional parameters that the client left out are not passed, so Postgres fills in their
  // defaults.
  const passed = procedure.parameters.filter((parameter) => given.has(parameter.name));
  const from = callSql(name, passed, values, given);
  const preferences = readPreferences(request.headers);
  if (procedure.returnsNothing) {
    // The empty select list still runs the function but returns no columns.
    await database.sql(`select from ${from}`, values.list);
    return { status: 204 };
  }
  if (procedure.columns && procedure.returnsSet) {
    const source = { relation: { name, columns: procedure.columns }, alias: 'result' };
    // Don't count the rows, because that would call the procedure a second time.
    const once = { ...preferences, count: false };
    // `from` already contains placeholders such as `$1`, so `readRows` must go on adding to the
    // same `values` for the numbers to fit.
    return readRows(database, { source, from, query: request.query, preferences: once, catalog, values });
  }
  const value = procedure.columns ? 'to_json(result)' : 'to_json(result.value)';
  // A plain result has no column name of its own, so the alias names it `value`. The pattern is
  // anchored to the end, where both forms of `callSql` put the alias.
  const alias = procedure.columns ? from : from.replace(/ as result$/, ' as result(value)');
  const [answer] = await database.sql<{ body: string; rows: number; total: null }>(
    procedure.returnsSet
      ? `select coalesce(json_agg(${value}), '[]')::text as body, count(*)::int as rows, null as total from ${alias}`
      : `select coalesce(${value}::text, 'null') as body from ${alias}`,
    values.list,
  );
  return procedure.returnsSet
    ? rowsAnswer(answer, { preferences, offset: 0 })
    : { status: 200, body: answer?.body ?? 'null' };
}

function readArguments(body: string): Map<string, string> {
  // An empty body counts as a call without arguments.
  const given = fieldsOfJson(body || '{}');
  if (!given) throw new QueryError(400, 'PGRST102', 'Empty or invalid json');
  return given;
}

function findProcedure(name: string, given: string[], catalog: Catalog): Procedure {
  // This tells overloads apart by argument names: with `a` required and `b` optional, {a} and {a,
  // b} match, but {b} and {a, c} do not. The first match wins.
  const found = catalog.procedures.find(
    ({ name: own, parameters }) =>
      own === name &&
      given.every((argument) => parameters.some((parameter) => parameter.name === argument)) &&
      parameters.every((parameter) => parameter.optional || given.includes(parameter.name)),
  );
  if (found) return found;
  const signature = `public.${name}${given.length ? `(${given.join(', ')})` : ''}`;
  throw new QueryError(
    404,
    'PGRST202',
    `Could not find the function ${signature}${given.length ? '' : ' without parameters'} in the schema cache`,
    `Searched for the function public.${name} with these parameters, but no matches were found in the schema cache.`,
  );
}

/**
 * Passes lists and records as parameters of their own, because Postgres would parse a large board several times otherwise. It
 * converts the other arguments to the types of the parameters.
 */
function callSql(name: string, passed: Procedure['parameters'], values: Values, given: Map<string, string>): string {
  const isJson = ({ type }: { type: string }) => type === 'json' || type === 'jsonb';
  const plain = passed.filter((parameter) => !isJson(parameter));
  const handed = passed.map((parameter) => {
    const own = quote(parameter.name);
    if (!isJson(parameter)) return `${own} => given.${own}`;
    const json = given.get(parameter.name) ?? 'null';
    // A JSON null becomes an SQL null here, not the JSON value `null`.
    return `${own} => ${json === 'null' ? 'null' : values.bind(json, parameter.type)}`;
  });
  const call = `${quote(name)}(${handed.join(', ')}) as result`;
  if (!plain.length) return call;
  const fields = plain.map((parameter) => `${JSON.stringify(parameter.name)}:${given.get(parameter.name)}`);
  const typed = plain.map((parameter) => `${quote(parameter.name)} ${parameter.type}`);
  // For `a integer` and `b jsonb` the result is `json_to_record($2::text::json) as given(a
  // integer), lateral f(a => given.a, b => $1::text::jsonb) as result`. `b` is `$1` because the
  // JSON arguments are bound first, and `lateral` lets the call refer to `given`.
  return `json_to_record(${values.bind(`{${fields}}`, 'json')}) as given(${typed}), lateral ${call}`;
}
