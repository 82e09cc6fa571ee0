/**
 * Reads a record by an id or name that somebody else may have chosen. Otherwise, "constructor" would be found in every
 * record.
 */
export function memberOf<Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined {
  return Object.hasOwn(record, key) ? record[key] : undefined;
}
