import { createHash } from 'node:crypto';

/** Returns the same id for the same name after every start, because boards and results store these ids. */
export function catalogId(name: string): string {
  const hex = createHash('sha256').update(name).digest('hex');
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-8${hex.slice(17, 20)}-${hex.slice(20, 32)}`;
}
