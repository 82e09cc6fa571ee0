import { cleanFileName, truncateToBytes } from '../../../shared/files/fileNames.ts';

/** Libraries accept 240 bytes. */
const MAX_NAME_BYTES = 240;
const SEPARATOR = /[\\/]/;

/**
 * Returns new names for files that would look identical in the list, because it doesn't show folders: "Kitchen/Plan.dwg"
 * is named "Kitchen - Plan.dwg" if there is another "Plan.dwg". The other files keep their names.
 */
export function distinctNames(paths: readonly string[]): Record<string, string> {
  const files = paths.map((path) => ({ path, parts: path.normalize('NFC').split(SEPARATOR) }));
  const names: Record<string, string> = {};
  for (const [, same] of Map.groupBy(files, ({ parts }) => parts.at(-1)?.toLowerCase())) {
    const [first] = same;
    const from = first?.parts.findIndex((part, index) => same.some(({ parts }) => parts[index] !== part)) ?? -1;
    if (from === -1) continue;
    for (const { path, parts } of same) {
      const end = ` - ${parts.at(-1)}`;
      const room = Math.max(0, MAX_NAME_BYTES - new TextEncoder().encode(end).length);
      const folders = truncateToBytes(cleanFileName(parts.slice(from, -1).join(' - ')), room).trim();
      if (folders) names[path] = folders + end;
    }
  }
  return names;
}
