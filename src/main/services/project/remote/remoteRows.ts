/** Reads of the back end's tables. Rows count as absent only when the server says so itself. */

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

/** For `select`: an empty answer is believed only with its count. */
export const COUNTED = Object.freeze({ count: 'exact' } as const);

/** Most ids that one request names; more would make its address too long. */
export const IDS_PER_QUERY = 200;

/**
 * The client turns the empty page of a proxy into "no rows, no error". Taken for an answer, it would empty the account's
 * lists, so "none" needs the count 0 that only the server's tables send.
 */
export async function rowsOf(query: PromiseLike<TableAnswer>): Promise<LooseRecord[]> {
  return (await countedRowsOf(query)).rows;
}

/** At most one row is asked for. */
export async function rowOf(query: PromiseLike<TableAnswer>): Promise<LooseRecord | null> {
  return (await rowsOf(query))[0] ?? null;
}

/** Servers cap an answer. The pages follow the ids, which nobody's writes move. */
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

/** The value of an "in" filter. Ids come from pages, so none may end its own quotes. */
export function listFilter(ids: readonly string[]): string {
  return `(${ids.map((id) => `"${id.replace(/["\\]/g, '\\$&')}"`).join(',')})`;
}

/** What a page sends as a list of ids: each text once, in its order. */
export function distinctTexts(values: unknown): string[] {
  const texts = Array.isArray(values) ? values.filter((value) => typeof value === 'string' && value !== '') : [];
  return [...new Set<string>(texts)];
}

/** Refusals come as plain records; thrown to a page, they would lose their words. */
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
