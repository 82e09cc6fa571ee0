/** Validates records from other processes and servers. A record is accepted completely or not at all. */
import type { z } from 'zod';

type Refuse = () => Error;

/** Returns the frozen record or throws. Use `z.strictObject` in the schema, so that unknown keys are rejected. */
export function readExact<Schema extends z.ZodType>(schema: Schema, value: unknown, refuse: Refuse): z.output<Schema> {
  const parsed = schema.safeParse(value);
  if (!parsed.success) throw refuse();
  return deepFreeze(parsed.data);
}

/** Validates a server response. It must have the exact structure and contain the requested values. */
export function readReceipt<Schema extends z.ZodType<object>>(
  schema: Schema,
  answer: unknown,
  asked: Partial<z.output<Schema>>,
  refuse: Refuse,
): z.output<Schema> {
  const receipt = readExact(schema, answer, refuse);
  const echoed = Object.entries(asked).every(([key, value]) => (receipt as Record<string, unknown>)[key] === value);
  if (!echoed) throw refuse();
  return receipt;
}

export function deepFreeze<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value;
  for (const inner of Object.values(value)) deepFreeze(inner);
  return Object.freeze(value);
}
