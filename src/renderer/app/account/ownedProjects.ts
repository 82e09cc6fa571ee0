import type { OwnedProject } from './SharedProjectRow.tsx';

let reader: () => Promise<OwnedProject[]> = async () => [];

/** The projects that would go with the account. Their own area says how they are read. */
export const readOwnedProjects = (): Promise<OwnedProject[]> => reader();

export function bindOwnedProjects(read: typeof reader): void {
  reader = read;
}
