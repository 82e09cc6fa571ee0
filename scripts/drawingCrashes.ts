/**
 * Interrupts every operation on drawing documents at each of its file steps, by errors and by kills, and checks that
 * the documents still open. `npx node scripts/drawingCrashes.ts [seed] [name of one operation]`; it takes a few
 * minutes.
 */
import { rmSync } from 'node:fs';
import { interruptAtSteps, seededRandom } from '../src/main/services/drawing/testCrashes.ts';
import { crashScenarios, newRoot } from '../src/main/services/drawing/testDocuments.ts';

const CRASHES_IN_A_ROW = 3;

const [seed = '1', wanted] = process.argv.slice(2);
const random = seededRandom(Number(seed));
const rootDir = newRoot();
try {
  for (const scenario of await crashScenarios(rootDir)) {
    if (wanted && scenario.name !== wanted) continue;
    const chooseSteps = (count: number) => Array.from({ length: count }, (_, step) => step + 1);
    await interruptAtSteps(scenario, { random, chooseSteps, interruption: 'failure' });
    const rounds = CRASHES_IN_A_ROW;
    const count = await interruptAtSteps(scenario, { random, chooseSteps, interruption: 'kill', rounds });
    console.log(`${scenario.name}: ${count} steps`);
  }
} finally {
  rmSync(rootDir, { recursive: true });
}
