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
// Otherwise, the cloud would go on running after an error in the bench.
process.on('disconnect', () => process.exit());
process.send?.(environment.TARVEXBRD_LOCAL_CLOUD);
