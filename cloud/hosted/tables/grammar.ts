/*
 * Parses the text of query parameters into trees of selected items, conditions and order terms,
 * without looking at tables or building SQL. The exported parsers share one `Reader`, which
 * consumes its text from the front, so the order of the reads is the grammar. After the last read,
 * they check that nothing is left over and otherwise throw a parse error with status 400. Column
 * names and operators are taken as written here, and `statement.ts` checks them against the
 * catalog and its operator list.
 */
import { createParseError } from './errors.ts';

/** A column, or a path inside its JSON value. */
export interface ColumnReference {
  column: string;
  path: string[];
  /** True if the path ends with "->>", which returns text instead of JSON. */
  asText: boolean;
}

export type SelectItem =
  | { kind: 'all' }
  | { kind: 'column'; reference: ColumnReference; alias: string | null; cast: string | null }
  | { kind: 'embed'; target: string; hint: string | null; inner: boolean; alias: string | null; items: SelectItem[] };

export type Condition =
  | { kind: 'test'; reference: ColumnReference; negated: boolean; operator: string; value: string }
  | { kind: 'and' | 'or'; negated: boolean; conditions: Condition[] };

export interface OrderTerm {
  reference: ColumnReference;
  descending: boolean;
  nulls: 'first' | 'last' | null;
}

/**
 * The unquoted form grows until a delimiter or "->" follows. So "data->a" yields "data", while
 * "first-name" is read whole because its hyphen has no ">" after it.
 */
const NAME = /^(?:"((?:[^"\\]|\\.)*)"|([^\s"(),:.!]+?))(?=$|[(),:.!]|->)/;

/** Parses text from left to right. */
class Reader {
  /**
   * The text that is still unread. A successful read cuts its part off the front, and a failed one
   * leaves the text as it was.
   */
  private rest: string;
  private readonly what: string;

  constructor(text: string, what: string) {
    this.rest = text;
    this.what = what;
  }

  get done() {
    return this.rest === '';
  }

  take(token: string): boolean {
    if (!this.rest.startsWith(token)) return false;
    this.rest = this.rest.slice(token.length);
    return true;
  }

  expect(token: string): void {
    if (!this.take(token)) throw createParseError(this.what);
  }

  /**
   * Patterns must start with "^", because the length of the match is cut from the front wherever
   * the match was found.
   */
  match(pattern: RegExp): RegExpExecArray | null {
    const found = pattern.exec(this.rest);
    if (found) this.rest = this.rest.slice(found[0].length);
    return found;
  }

  name(): string {
    const found = this.match(NAME);
    if (!found) throw createParseError(this.what);
    return found[1]?.replace(/\\(.)/g, '$1') ?? found[2] ?? '';
  }

  reference(): ColumnReference {
    const column = this.name();
    const path: string[] = [];
    let asText = false;
    while (!asText && this.rest.startsWith('->')) {
      // "->>" has to be tried first, since "->" is its prefix. The second `take` consumes a plain
      // "->" and leaves `asText` false. For "data->a->>b" the path becomes ["a","b"] with `asText`
      // true, which ends the loop.
      asText = this.take('->>') || !this.take('->');
      path.push(this.name());
    }
    return { column, path, asText };
  }

  /** Reads list items until the end or the closing bracket. */
  list<Item>(read: () => Item): Item[] {
    const items: Item[] = [];
    if (this.done || this.rest.startsWith(')')) return items;
    // A comma demands another item, so "a," calls `read` once more on the empty rest, and `name`
    // then throws.
    do items.push(read());
    while (this.take(','));
    return items;
  }
}

export function parseSelect(text: string): SelectItem[] {
  const reader = new Reader(text, 'select parameter');
  const items = reader.list(() => readSelectItem(reader));
  if (!reader.done) throw createParseError('select parameter');
  return items;
}

function readSelectItem(reader: Reader): SelectItem {
  if (reader.take('*')) return { kind: 'all' };
  // The lookahead `(?!:)` keeps the cast in "age::text" from being read as an alias "age".
  const alias =
    reader
      .match(/^(?:"[^"]*"|[^\s"(),:.!>]+):(?!:)/)?.[0]
      .slice(0, -1)
      .replaceAll('"', '') ?? null;
  const reference = reader.reference();
  const hints: string[] = [];
  // Hints may come in any order. "author:users!inner(name)" gives alias "author", target "users",
  // `inner` true and no hint.
  while (reader.take('!')) hints.push(reader.name());
  if (!reader.take('(')) return { kind: 'column', reference, alias, cast: reader.take('::') ? reader.name() : null };
  const items = reader.list(() => readSelectItem(reader));
  reader.expect(')');
  // "left" is accepted but changes nothing, because an embed without "inner" already keeps rows
  // that have no match.
  const hint = hints.find((name) => name !== 'inner' && name !== 'left') ?? null;
  return { kind: 'embed', target: reference.column, hint, inner: hints.includes('inner'), alias, items };
}

/** Parses a query parameter: "age" and "not.gt.18", or "or" and "(age.gt.18,name.is.null)". */
export function parseFilter(name: string, text: string): Condition {
  const group = /^(not\.)?(and|or)$/.exec(name);
  if (group) {
    const reader = new Reader(text, 'logic tree');
    const condition = readGroup(reader, group[2] as 'and' | 'or', Boolean(group[1]));
    if (!reader.done) throw createParseError('logic tree');
    return condition;
  }
  const reader = new Reader(name, 'filter');
  const reference = reader.reference();
  // Everything after the operator is the value, including dots and line breaks. "not.gt.18" splits
  // into negated, "gt" and "18".
  const found = /^(not\.)?([a-z]+)\.(.*)$/s.exec(text);
  if (!reader.done || !found) throw createParseError('filter');
  return { kind: 'test', reference, negated: Boolean(found[1]), operator: found[2] ?? '', value: found[3] ?? '' };
}

function readGroup(reader: Reader, kind: 'and' | 'or', negated: boolean): Condition {
  reader.expect('(');
  const conditions = reader.list(() => readCondition(reader));
  reader.expect(')');
  return { kind, negated, conditions };
}

function readCondition(reader: Reader): Condition {
  // The lookahead leaves the bracket for `readGroup`, and it keeps a column such as "order" from
  // being taken for the group "or".
  const group = reader.match(/^(not\.)?(and|or)(?=\()/);
  if (group) return readGroup(reader, group[2] as 'and' | 'or', Boolean(group[1]));
  const reference = reader.reference();
  const test = reader.match(/^\.(not\.)?([a-z]+)\./);
  if (!test) throw createParseError('logic tree');
  // A value ends at a comma or bracket, unless it is quoted or a list.
  const value = reader.match(
    /^(?:"(?:[^"\\]|\\.)*"|\((?:"(?:[^"\\]|\\.)*"|[^")])*\)|\{(?:"(?:[^"\\]|\\.)*"|[^"}])*\}|[^,()]*)/,
  );
  // Only a quoted value loses its delimiters. "(1,2)" keeps its brackets because `parseValueList`
  // expects them later, and "{a,b}" keeps its braces as a Postgres array literal.
  return {
    kind: 'test',
    reference,
    negated: Boolean(test[1]),
    operator: test[2] ?? '',
    value: unquote(value?.[0] ?? ''),
  };
}

function unquote(value: string): string {
  return value.startsWith('"') ? value.slice(1, -1).replace(/\\(.)/g, '$1') : value;
}

/** Returns the values of a list such as `(a,b,"c,d")`. */
export function parseValueList(text: string): string[] {
  const reader = new Reader(text, 'filter');
  reader.expect('(');
  // The pattern also matches empty text, so "(a,)" gives ["a", ""], whereas "()" gives no values
  // at all.
  const values = reader.list(() => unquote(reader.match(/^(?:"(?:[^"\\]|\\.)*"|[^,)]*)/)?.[0] ?? ''));
  reader.expect(')');
  if (!reader.done) throw createParseError('filter');
  return values;
}

export function parseOrder(text: string): OrderTerm[] {
  const reader = new Reader(text, 'order');
  // Direction and null placement are both optional but must come in this order.
  // "age.desc.nullslast,name" gives age descending with nulls last, then name ascending with the
  // default placement. Any other suffix stays unread and fails the check below.
  const terms = reader.list(() => {
    const reference = reader.reference();
    const descending = reader.match(/^\.(asc|desc)/)?.[1] === 'desc';
    const nulls = (reader.match(/^\.nulls(first|last)/)?.[1] ?? null) as OrderTerm['nulls'];
    return { reference, descending, nulls };
  });
  if (!reader.done) throw createParseError('order');
  return terms;
}
