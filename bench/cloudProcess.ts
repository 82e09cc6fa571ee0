/**
 * Runs a cloud in a process of its own, so that its work can be measured separately. Sends its folder, and replies to each
 * message with the processor time so far, in milliseconds.
 */
import { startLocalCloud } from '../tests/support/program.ts';

const { environment } = await startLocalCloud();
process.on('message', () => {
  const { user, system } = process.cpuUsage();
  process.send?.((user + system) / 1_000);
});
process.send?.(environment.TARVEXBRD_LOCAL_CLOUD);
