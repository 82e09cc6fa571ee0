/** Measures the program's memory on the first screen: all processes, compared with the main process alone. */
import { readdirSync, readFileSync } from 'node:fs';
import { startProgram } from '../tests/support/program.ts';
import type { Measured } from './table.ts';

const MEGABYTE = 1024;

export async function measureMemory(): Promise<Measured[]> {
  if (process.platform !== 'linux') return [];
  const program = await startProgram();
  await program.page('main');
  const main = Number(program.process.pid);
  const total = memoryOfProcessTree(main);
  const ownOnly = memoryOf(main);
  await program.quit();
  return [{ what: 'all processes, main process alone', ours: total, bare: ownOnly, unit: 'MB' }];
}

/** Returns the memory of a process and all its child processes, in megabytes. */
export function memoryOfProcessTree(pid: number): number {
  return processTree(pid).reduce((sum, id) => sum + memoryOf(id), 0);
}

function processTree(pid: number): number[] {
  const parents = new Map<number, number[]>();
  for (const name of readdirSync('/proc').filter((entry) => /^\d+$/.test(entry))) {
    const parent = Number(/^PPid:\s+(\d+)/m.exec(statusOf(Number(name)))?.[1]);
    parents.set(parent, [...(parents.get(parent) ?? []), Number(name)]);
  }
  const withChildren = (id: number): number[] => [id, ...(parents.get(id) ?? []).flatMap(withChildren)];
  return withChildren(pid);
}

/** Returns the memory of one process. Memory that processes share is divided among them. */
function memoryOf(pid: number): number {
  try {
    const text = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8');
    return Number(/^Pss:\s+(\d+)/m.exec(text)?.[1]) / MEGABYTE;
  } catch {
    return 0; // The process has exited in the meantime.
  }
}

function statusOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/status`, 'utf8');
  } catch {
    return '';
  }
}
