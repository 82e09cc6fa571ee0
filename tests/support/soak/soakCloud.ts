/** Runs the cloud in a process of its own, which can be killed and restarts at the same address. */
import { setTimeout as wait } from 'node:timers/promises';
import type { CloudControl, Fault } from '../../../cloud/contract.ts';
import { connectCloud } from '../../../cloud/control.ts';
import { ensureLocalCloud } from '../../../cloud/ensureLocalCloud.ts';
import { readAddress } from '../../../cloud/folder.ts';
import { makeTestFolder } from '../../../src/desktop/testFolders.ts';

const RETRY_MS = 200;

export type SoakCloud = Awaited<ReturnType<typeof startSoakCloud>>;

export async function startSoakCloud() {
  const folder = makeTestFolder('tarvexbrd-cloud');
  const env = {
    ...process.env,
    TARVEXBRD_CLOUD_UNUSED_AFTER_MS: '5000',
    TARVEXBRD_WRITE_LEASE_SECONDS: '20',
    TARVEXBRD_AI_JOB_SECONDS: '5',
  };
  const environment = await ensureLocalCloud({ folder, env });
  let struck = 0;

  /** The cloud has a new secret after each start, so every call connects again. */
  async function call<Answer>(use: (cloud: CloudControl) => Promise<Answer>): Promise<Answer> {
    for (;;) {
      try {
        return await use(await connectCloud(folder));
      } catch (error) {
        // These errors mean that the cloud is restarting. All others are real answers.
        if (!(error instanceof TypeError) && String(error) !== 'Error') throw error;
        await wait(RETRY_MS);
      }
    }
  }

  const clearFaults = async () => {
    const count = await call((cloud) => cloud.clearFaults());
    struck += count;
    return count;
  };
  const control: CloudControl = {
    environment,
    requests: (filter) => call((cloud) => cloud.requests(filter)),
    fault: (fault: Fault) => call((cloud) => cloud.fault(fault)),
    clearFaults,
    sql: (text, values) => call((cloud) => cloud.sql(text, values)),
    stop: () => call((cloud) => cloud.stop()),
  };
  return {
    ...control,
    /** The number of requests that a fault has affected, up to the last `clearFaults`. */
    struck: () => struck,
    async kill(): Promise<void> {
      await clearFaults();
      const address = await readAddress(folder);
      if (address) process.kill(address.pid, 'SIGKILL');
    },
  };
}
