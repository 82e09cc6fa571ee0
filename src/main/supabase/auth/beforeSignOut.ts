/**
 * Sends the last edits of open documents to the server before the user signs out or quits. They are already saved on this
 * computer, but colleagues would not get them until the same user signs in here again.
 */
import { withDeadline } from '../../../shared/async/deadline.ts';

/** A slow server delays the sign-out only briefly. */
const LIMIT_MS = 3_000;

const tasks = new Set<() => Promise<unknown>>();

/** The task returns false if the server still lacks edits. */
export function runBeforeSignOut(task: () => Promise<unknown>): void {
  tasks.add(task);
}

/** Returns false if edits stay only on this computer. Never throws. */
export async function finishBeforeSignOut(limitMs = LIMIT_MS): Promise<boolean> {
  const finish = () => Promise.all([...tasks].map((task) => Promise.try(task).catch(() => false)));
  const outcomes = await withDeadline(finish, { ms: limitMs, code: 'sign_out_edits_pending' }).catch(() => [false]);
  return !outcomes.includes(false);
}
