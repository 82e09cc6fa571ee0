/** Plans the steps of the soak run. The same seed gives the same plan. */
import type { Fault } from '../../../cloud/contract.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';

/** What is killed, or in the case of the disk full for a while. */
const VICTIMS = ['program', 'browser', 'cloud', 'disk'] as const;
export type Victim = (typeof VICTIMS)[number];

export interface Step {
  kind: string;
  faults: readonly Fault[];
  accident: { victim: Victim; afterMs: number } | null;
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
const [MOST_FAULTS, MOST_TIMES] = [10, 10];
const ACCIDENT_SHARE = 0.4;
const ACCIDENT_WITHIN_MS = 12_000;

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
  const kind = kinds[Math.floor(random() * kinds.length)] ?? '';
  const faults = Array.from({ length: 1 + Math.floor(random() * MOST_FAULTS) }, () => planFault(random));
  const victim = pickFrom(VICTIMS, random);
  const accident = random() < ACCIDENT_SHARE ? { victim, afterMs: random() * ACCIDENT_WITHIN_MS } : null;
  return { kind, faults, accident };
}

/** Affects the next requests to a random part of the server. */
export function planFault(random: () => number): Fault {
  return {
    path: pickFrom(PATHS, random),
    times: 1 + Math.floor(random() * MOST_TIMES),
    ...pickFrom(EFFECTS, random),
  };
}

/** For example "3 × drop-answer /api/, cloud after 2100 ms". */
export function describeStep({ faults, accident }: Step): string {
  const requests = faults.map(({ times, effect, path }) => `${times} × ${effect} ${path}`);
  return [...requests, ...(accident ? [`${accident.victim} after ${Math.round(accident.afterMs)} ms`] : [])].join(', ');
}
