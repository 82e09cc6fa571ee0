/** What the program holds on its first screen, beside the bare browser with one empty window. */
import { readdirSync, readFileSync } from 'node:fs';
import { startProgram } from '../tests/support/program.ts';
import type { Measured } from './table.ts';

const MEGABYTE = 1024;

export async function measureMemory(): Promise<Measured[]> {
  if (process.platform !== 'linux') return [];
  const program = await startProgram();
  await program.page('main');
  const main = Number(program.process.pid);
  const total = heldByFamily(main);
  const ownOnly = heldBy(main);
  await program.quit();
  return [{ what: 'all processes, main process alone', ours: total, bare: ownOnly, unit: 'MB' }];
}

/** A process with all that it started, in megabytes. */
export function heldByFamily(pid: number): number {
  return familyOf(pid).reduce((sum, id) => sum + heldBy(id), 0);
}

function familyOf(pid: number): number[] {
  const parents = new Map<number, number[]>();
  for (const name of readdirSync('/proc').filter((entry) => /^\d+$/.test(entry))) {
    const parent = Number(/^PPid:\s+(\d+)/m.exec(statusOf(Number(name)))?.[1]);
    parents.set(parent, [...(parents.get(parent) ?? []), Number(name)]);
  }
  const withChildren = (id: number): number[] => [id, ...(parents.get(id) ?? []).flatMap(withChildren)];
  return withChildren(pid);
}

/** Shared pages are counted once, in parts. */
function heldBy(pid: number): number {
  try {
    const text = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8');
    return Number(/^Pss:\s+(\d+)/m.exec(text)?.[1]) / MEGABYTE;
  } catch {
    return 0; // It has ended meanwhile.
  }
}

function statusOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/status`, 'utf8');
  } catch {
    return '';
  }
}
