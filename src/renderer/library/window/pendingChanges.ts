import { sendToMain } from '../../bridge/index.ts';

let pending = 0;

/**
 * Keeps the window from closing before a change is saved: until the returned function is called, the user can only hide
 * it, and the program asks before it quits.
 */
export function deferClose(): () => void {
  const report = (change: number) => {
    pending += change;
    sendToMain('library:pending-changes', { isPending: pending > 0 });
  };
  report(1);
  return () => report(-1);
}
