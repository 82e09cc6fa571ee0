import { parsedJson } from '../../shared/records/looseValues.ts';

/** Small things that this computer remembers for the window: a storage that is full or damaged only forgets them. */
export type Memory = Pick<Storage, 'getItem' | 'setItem'>;

/** Undefined for what was never remembered. */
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
