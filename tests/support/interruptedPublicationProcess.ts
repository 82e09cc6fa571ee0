/**
 * Publishes a tour, with one interruption at a given step: the process is killed, or the connection fails. Each request
 * (before and after the server receives it) and each change of a file is a step. Prints the answer that the window
 * would get, or "complete" if the publication finished before that step.
 */
import fs from 'node:fs';
import { authSessionProvider } from '../../src/main/supabase/auth/authSessionProvider.ts';
import { createPublishingComputer, type Interruption } from './publishingComputer.ts';
import { connectToCloud } from './signedInAccount.ts';

const { cloud, folder, request, step, effect } = JSON.parse(process.env.TEST_PUBLICATION ?? '') as Interruption;
connectToCloud(cloud, folder);
authSessionProvider.beginSessionIncarnation(JSON.parse(process.env.TEST_SESSION ?? ''));

let stepsLeft = Number.POSITIVE_INFINITY;
function interruptAtStep(): boolean {
  stepsLeft -= 1;
  if (stepsLeft !== 0) return false;
  if (effect === 'kill') process.kill(process.pid, 'SIGKILL');
  return true;
}

const send = globalThis.fetch;
globalThis.fetch = async (...given) => {
  if (interruptAtStep()) throw new TypeError('fetch failed');
  const answer = await send(...given);
  if (!interruptAtStep()) return answer;
  await answer.body?.cancel();
  throw new TypeError('fetch failed');
};
if (effect === 'kill') {
  for (const name of ['link', 'rename', 'rm'] as const) {
    const change = fs.promises[name] as (...given: unknown[]) => Promise<void>;
    Object.assign(fs.promises, {
      [name]: (...given: unknown[]) => {
        interruptAtStep();
        return change(...given);
      },
    });
  }
}

const computer = createPublishingComputer(cloud, folder);
await computer.run(async (tours) => tours.prepareStorage());
stepsLeft = step;
const answer = await computer.ask('vr-builder:publish-v2-start', request);
console.log(JSON.stringify(stepsLeft > 0 ? 'complete' : answer));
process.exit(0);
