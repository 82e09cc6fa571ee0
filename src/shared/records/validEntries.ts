import { z } from 'zod';
import { messageOf } from '../errors/codedError.ts';

/**
 * Reads a list that others can add to. An entry that breaks a rule is left out: otherwise, one person could close the list
 * for everybody. With `needsOne`, a list without any valid entry throws its first error. Use it if the program would lose
 * something after an empty list.
 */
export function validEntries<Entry>(
  list: readonly unknown[],
  read: (entry: unknown) => Entry,
  { needsOne = false } = {},
): Entry[] {
  const errors: unknown[] = [];
  const valid = list.flatMap((entry) => {
    try {
      return [read(entry)];
    } catch (error) {
      errors.push(error);
      return [];
    }
  });
  if (needsOne && errors.length > 0 && valid.length === 0) throw errors[0];
  for (const error of errors) console.warn('[lists] an invalid entry was left out:', messageOf(error));
  return valid;
}

/** The same for a list within a record. */
export function listOfValid<Shape extends z.ZodType>(shape: Shape, longest = Number.MAX_SAFE_INTEGER) {
  return z
    .array(z.unknown())
    .max(longest)
    .transform((list): z.output<Shape>[] => validEntries(list, (entry) => shape.parse(entry)));
}
