/** Reads how much memory processes use on Linux. */
import { readdirSync, readFileSync } from 'node:fs';

const MEGABYTE = 1024;

/**
 * Returns the memory of a process and all its child processes, in megabytes. Other programs don't influence it, although
 * they may use the same files: a file that several processes of the tree have mapped counts once.
 */
export function memoryOfProcessTree(pid: number): number {
  let own = 0;
  const files = new Map<string, number>();
  for (const id of processTree(pid)) {
    const summary = readProcessFile(id, 'smaps_rollup');
    own += numberAfter('Pss_Anon', summary) + numberAfter('Pss_Shmem', summary);
    // A mapping starts with a line such as "7f20a000-7f21b000 r-xp 00001000 08:01 1234 /usr/lib/libc.so".
    for (const mapping of readProcessFile(id, 'smaps').split(/^(?=[\da-f]+-[\da-f]+ )/m)) {
      const [, place] = /^\S+ (\S+ \S+ \S+ [1-9]\d* .*)/.exec(mapping) ?? [];
      if (!place || place.includes('/dev/shm') || place.includes('(deleted)')) continue;
      const mapped = numberAfter('Rss', mapping) - numberAfter('Anonymous', mapping);
      files.set(place, Math.max(files.get(place) ?? 0, mapped));
    }
  }
  return [...files.values()].reduce((sum, size) => sum + size, own) / MEGABYTE;
}

function processTree(pid: number): number[] {
  const parents = new Map<number, number[]>();
  for (const name of readdirSync('/proc').filter((entry) => /^\d+$/.test(entry))) {
    const parent = numberAfter('PPid', readProcessFile(Number(name), 'status'));
    parents.set(parent, [...(parents.get(parent) ?? []), Number(name)]);
  }
  const withChildren = (id: number): number[] => [id, ...(parents.get(id) ?? []).flatMap(withChildren)];
  return withChildren(pid);
}

function numberAfter(label: string, text: string): number {
  return Number(new RegExp(`^${label}:\\s+(\\d+)`, 'm').exec(text)?.[1] ?? 0);
}

/** Returns an empty text for a process that has exited in the meantime. */
function readProcessFile(pid: number, name: string): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'utf8');
  } catch {
    return '';
  }
}
