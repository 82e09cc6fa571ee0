/** Reads tables of the back end. An empty result is accepted only if the server has confirmed it with a count. */

import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';

interface TableAnswer {
  data: unknown;
  error: unknown;
  count: number | null;
}

interface ListQuery extends PromiseLike<TableAnswer> {
  order(column: string): ListQuery;
  gt(column: string, value: string): ListQuery;
}

/** Pass this to `select`, because an empty answer is accepted only with its count. */
export const COUNTED = Object.freeze({ count: 'exact' } as const);

/** The maximum number of ids in one request. With more, its URL would be too long. */
export const IDS_PER_QUERY = 200;

/**
 * Returns the rows, and throws if an empty answer has no count. The client converts the empty page of a proxy to "no
 * rows, no error", which would delete all local lists. Only the real server sends the count 0.
 */
export async function rowsOf(query: PromiseLike<TableAnswer>): Promise<LooseRecord[]> {
  return (await countedRowsOf(query)).rows;
}

/** For queries that return at most one row. */
export async function rowOf(query: PromiseLike<TableAnswer>): Promise<LooseRecord | null> {
  return (await rowsOf(query))[0] ?? null;
}

/**
 * Reads all pages, because servers limit the size of an answer. The pages are ordered by id, so that writes by others
 * don't shift them.
 */
export async function allRowsOf(select: () => ListQuery): Promise<LooseRecord[]> {
  const rows: LooseRecord[] = [];
  for (;;) {
    const last = rows.at(-1);
    const query = select().order('id');
    const page = await countedRowsOf(last ? query.gt('id', String(last.id)) : query);
    rows.push(...page.rows);
    if (page.rows.length === 0 || page.rows.length >= page.count) return rows;
  }
}

export async function settled(change: PromiseLike<{ error: unknown }>): Promise<void> {
  const { error } = await change;
  if (error) throw remoteFailure(error);
}

/** Returns the value of an "in" filter. Ids come from pages, so quotes in them are escaped. */
export function listFilter(ids: readonly string[]): string {
  return `(${ids.map((id) => `"${id.replace(/["\\]/g, '\\$&')}"`).join(',')})`;
}

/** Converts a list of ids from a page: every text once, in the original order. */
export function distinctTexts(values: unknown): string[] {
  const texts = Array.isArray(values) ? values.filter((value) => typeof value === 'string' && value !== '') : [];
  return [...new Set<string>(texts)];
}

/** Converts an error object of the client to an `Error`, because a page would otherwise not receive its message. */
export function remoteFailure(refusal: unknown): Error {
  if (refusal instanceof Error) return refusal;
  const { message, ...fields } = isRecord(refusal) ? refusal : {};
  return Object.assign(new Error(messageOf(refusal)), fields);
}

async function countedRowsOf(query: PromiseLike<TableAnswer>): Promise<{ rows: LooseRecord[]; count: number }> {
  const { data, error, count } = await query;
  if (error) throw remoteFailure(error);
  if (!Array.isArray(data) || (data.length === 0 && count !== 0)) {
    throw codedError('project_remote_answer_invalid');
  }
  return { rows: data.filter(isRecord), count: count ?? data.length };
}
