import { parsedJson } from '../../shared/records/looseValues.ts';

/**
 * Small values that are stored on this computer, such as the last choice in a dialog. A full or damaged storage only
 * loses them.
 */
export type Memory = Pick<Storage, 'getItem' | 'setItem'>;

/** Returns undefined if nothing was stored, or if it cannot be parsed. */
export function recall(key: string, memory: Memory = localStorage): unknown {
  return parsedJson(memory.getItem(key) ?? '');
}

export function remember(key: string, value: unknown, memory: Memory = localStorage): void {
  try {
    memory.setItem(key, JSON.stringify(value));
  } catch (error) {
    console.warn(`[memory] ${key} could not be remembered:`, error);
  }
}
