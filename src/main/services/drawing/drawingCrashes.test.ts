import { rmSync } from 'node:fs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type CrashScenario, crashAtSteps, seededRandom } from './testCrashes.ts';
import { crashScenarios, newRoot } from './testDocuments.ts';

/** `node scripts/drawingCrashes.ts` kills at every step, and several times in a row. */
const KILLS = 3;
const SEED = 7;

const rootDir = newRoot();
let scenarios: CrashScenario[];
beforeAll(async () => {
  scenarios = await crashScenarios(rootDir);
});
afterAll(() => rmSync(rootDir, { recursive: true }));

test('a crash at any file step leaves every document as before or after the operation', async () => {
  const random = seededRandom(SEED);
  const chooseSteps = (count: number) => Array.from({ length: KILLS }, () => 1 + Math.floor(random() * count));
  for (const scenario of scenarios) {
    expect(await crashAtSteps(scenario, { random, chooseSteps })).toBeGreaterThan(1);
  }
});
