/*
 * Interrupts document operations at randomly chosen file steps, once as a kill and once as a
 * failure. The scenarios are built once, before both runs, and share one root folder that is
 * deleted at the end. The fixed seed makes both runs draw from the same random sequence.
 */
import { rmSync } from 'node:fs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type CrashScenario, interruptAtSteps, seededRandom } from './testCrashes.ts';
import { crashScenarios, newRoot } from './testDocuments.ts';

/**
 * Keep this low for the test run. `node scripts/drawingCrashes.ts` interrupts every step, and several times in a row.
 */
const INTERRUPTIONS = 2;
const SEED = 7;

const rootDir = newRoot();
let scenarios: CrashScenario[];
beforeAll(async () => {
  scenarios = await crashScenarios(rootDir);
});
afterAll(() => rmSync(rootDir, { recursive: true }));

test.each(['kill', 'failure'] as const)('a %s at any file step leaves every document whole', async (interruption) => {
  const random = seededRandom(SEED);
  // Steps count from 1: with a count of 10, a random value of 0.35 gives step 4.
  const chooseSteps = (count: number) => Array.from({ length: INTERRUPTIONS }, () => 1 + Math.floor(random() * count));
  for (const scenario of scenarios) {
    expect(await interruptAtSteps(scenario, { random, chooseSteps, interruption })).toBeGreaterThan(1);
  }
});
