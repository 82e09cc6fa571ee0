/** Plans the steps of the soak run. The same seed gives the same plan. */
import type { Fault } from '../../../cloud/contract.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';

export interface Step {
  kind: string;
  faults: readonly Fault[];
  accident: { victim: 'program' | 'browser' | 'cloud'; afterMs: number } | null;
}

const PATHS = ['/', '/rest/v1/', '/rest/v1/rpc/', '/api/'] as const;
const EFFECTS = [
  { effect: 'drop-answer' },
  { effect: 'drop-answer' },
  { effect: 'drop-answer' },
  { effect: 'refuse' },
  { effect: 'cut' },
  { effect: 'status', status: 503, body: { message: 'unavailable' } },
  { effect: 'delay', ms: 2_000 },
] as const;
const [MOST_FAULTS, MOST_TIMES] = [8, 6];
const ACCIDENT_SHARE = 0.4;
const ACCIDENT_WITHIN_MS = 6_000;

export function planStep({
  seed,
  account,
  number,
  kinds,
}: {
  seed: string;
  account: string;
  number: number;
  kinds: readonly string[];
}): Step {
  const random = seededRandom(`${seed} ${account} ${number}`);
  const upTo = (most: number) => 1 + Math.floor(random() * most);
  const kind = kinds[Math.floor(random() * kinds.length)] ?? '';
  const faults = Array.from({ length: upTo(MOST_FAULTS) }, () => ({
    path: pickFrom(PATHS, random),
    times: upTo(MOST_TIMES),
    ...pickFrom(EFFECTS, random),
  }));
  const victim = pickFrom(['program', 'browser', 'cloud'] as const, random);
  const accident = random() < ACCIDENT_SHARE ? { victim, afterMs: random() * ACCIDENT_WITHIN_MS } : null;
  return { kind, faults, accident };
}
