/*
 * Checks leased writes against a server that fails at random and a client that is killed in the
 * middle of its work. Each run starts `testLeaseWriter.ts` as a separate process on the same user
 * data folder, so a later run finds the journal that a killed one left. The server notes in
 * `stored` what it really carried out, and the test compares this with the outcomes that the runs
 * printed. Finally the faults are switched off, and one more run must clear the journal and
 * release every lease.
 */
import { spawn } from 'node:child_process';
import fs from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createAccountWriteLeaseRecoveryJournal } from './accountWriteLeaseRecoveryJournal.ts';
import { createTestLeaseServer, type TestAnswer } from './testLeaseServer.ts';

const USER = '11111111-1111-4111-8111-111111111111';
/**
 * Fixes the sequence of random numbers, but not which request draws which number, because requests
 * arrive in varying order.
 */
const SEED = 20_260_111;
const WRITES = 300;
const KILLS = 3;
const CLIENT_TIMEOUT_MS = 1_500;
const LEASE_LIFETIME_MS = 7_500;

const userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'lease-faults-'));
const leases = createTestLeaseServer({ lifetimeMs: LEASE_LIFETIME_MS });
/** The writes that the server has carried out. */
const stored = new Set<number>();
const random = seededRandom(SEED);
let isFaulty = true;

/** Ways in which the server or the connection can fail. All other requests are answered normally. */
type Fault =
  'cut off' | 'answer lost' | 'no answer' | 'error page' | 'nonsense' | 'twice' | 'slow' | 'late' | 'refused';
/**
 * The shares add up to 0.28, so about 72 of 100 requests are answered normally.
 */
const SHARES: Record<Fault, number> = {
  'cut off': 0.03,
  'answer lost': 0.03,
  'no answer': 0.01,
  'error page': 0.03,
  nonsense: 0.03,
  twice: 0.05,
  slow: 0.05,
  late: 0.02,
  refused: 0.03,
};

/**
 * The order of the steps defines the faults. "cut off" and "refused" return before `act`, so
 * nothing has happened on the server. All later faults strike after the work is done, when the
 * client cannot know it.
 */
const server = createServer(async (request, response) => {
  let text = '';
  for await (const chunk of request) text += chunk;
  const body = JSON.parse(text);
  const fault = isFaulty ? pickFault(random()) : null;
  if (fault === 'cut off') return void response.destroy();
  if (fault === 'refused') return send(response, { status: 423, body: { error: 'board_locked' } });

  const act = () => leases.answer(request.url ?? '', body) ?? store(body);
  // Simulates a request that is delivered twice. The client sees only the second answer, which
  // must be as good as the first.
  if (fault === 'twice') act();
  const answer = act();
  // The connection stays open, so the client waits until its own timeout.
  if (fault === 'no answer') return;
  if (fault === 'answer lost') return void response.destroy();
  if (fault === 'error page') return void response.writeHead(502).end('<html>');
  // 500 ms is within the client's timeout of 1,500 ms, while the 2,250 ms of "late" exceed it.
  if (fault === 'slow') await wait(CLIENT_TIMEOUT_MS / 3);
  if (fault === 'late') await wait(CLIENT_TIMEOUT_MS * 1.5);
  send(response, fault === 'nonsense' ? { status: 200, body: ['?'] } : answer);
});

// Port 0 lets the system choose a free port, which `runProgram` reads from `server.address()`.
beforeAll(() => new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening)));
afterAll(() => {
  // Requests without an answer still hold connections open, and `close` alone would not end them.
  server.closeAllConnections();
  server.close();
  fs.rmSync(userDataDir, { recursive: true });
});

/** Stores each write once; a repeated write is only answered. */
function store({ id, releaseCapability }: { id: number; releaseCapability: string }): TestAnswer {
  // The lease is checked only for a new write. A repeat of a stored write succeeds even after its
  // lease has expired.
  if (!stored.has(id) && !leases.isLive(releaseCapability)) {
    return { status: 409, body: { error: 'account_write_lease_expired' } };
  }
  stored.add(id);
  return { status: 200, body: { success: true, id } };
}

function send(response: ServerResponse, { status, body }: TestAnswer): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}

/** Returns the lines that the run printed until it ended or was killed. */
async function runProgram(first: number, count: number, killAfter = Infinity): Promise<string[]> {
  const program = spawn(
    process.execPath,
    [path.join(import.meta.dirname, 'testLeaseWriter.ts'), USER, userDataDir, String(first), String(count)],
    {
      stdio: ['ignore', 'pipe', 'inherit'],
      env: {
        ...process.env,
        UV_THREADPOOL_SIZE: '16',
        PROJECT_WRITE_LEASE_ENABLED: '1',
        PAID_AI_SERVER_BASE_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
        PAID_AI_SERVER_REQUEST_TIMEOUT_MS: String(CLIENT_TIMEOUT_MS),
      },
    },
  );
  const lines: string[] = [];
  // Ends when the program's output closes, be it by a normal exit or by the kill. Lines that were
  // already in the pipe are still read, so there can be more than `killAfter`.
  for await (const line of createInterface(program.stdout)) {
    lines.push(line);
    if (lines.length === killAfter) program.kill('SIGKILL');
  }
  return lines;
}

it('keeps every write that was reported as done, and otherwise only writes with an uncertain result', async () => {
  const outcomes = new Map<number, string>();
  const reported = (outcome: string) => [...outcomes].filter(([, known]) => known === outcome).map(([id]) => id);
  const run = async (count: number, killAfter?: number) => {
    // Continues after the highest id so far, so no id is used twice: 0 for the first run, and 58
    // if the last id was 57.
    const lines = await runProgram(Math.max(-1, ...outcomes.keys()) + 1, count, killAfter);
    for (const [outcome = '', id] of lines.map((line) => line.split(' '))) {
      // A later line replaces an earlier one, so "started" remains only for writes that were
      // killed before their result.
      if (outcome !== 'recovered') outcomes.set(Number(id), outcome);
    }
  };
  // Kills after at most 200 lines; a random number of 0.4 gives 80. A full run would print 601
  // lines, two for each write and one for the recovery.
  for (let kill = 0; kill < KILLS; kill += 1) await run(WRITES, Math.ceil(random() * (WRITES / KILLS) * 2));
  // While a lease is uncertain, all writes are refused at once. A busy computer refuses more of them, so continue until
  // enough writes have succeeded.
  while ((outcomes.size < WRITES || reported('done').length <= 100) && outcomes.size < WRITES * 5) await run(100);

  expect(outcomes.size).toBeGreaterThanOrEqual(300);
  expect(reported('done').filter((id) => !stored.has(id))).toEqual([]);
  // A refused write may be repeated by the caller, so finding it stored would mean a duplicate.
  expect(reported('refused').filter((id) => stored.has(id))).toEqual([]);
  // Check that both kinds of uncertainty occurred: lost answers, and runs that were killed.
  expect(reported('done').length).toBeGreaterThan(100);
  expect(reported('unknown').length).toBeGreaterThan(3);
  expect(reported('started').length).toBeGreaterThan(0);

  isFaulty = false;
  // By now every lease handed out has reached its expiry time.
  await wait(LEASE_LIFETIME_MS);
  // A run without writes prints just the recovery line, and no record may be left pending.
  expect(await runProgram(0, 0)).toEqual([expect.stringContaining('"pending":0')]);
  expect(await createAccountWriteLeaseRecoveryJournal({ userDataDir }).list(USER)).toEqual([]);
  expect(leases.leases.filter(({ releasedAs }) => !releasedAs)).toEqual([]);
}, 600_000);

/**
 * Subtracts the shares in turn until the rest is negative. 0.05 leaves 0.02 after "cut off" and
 * -0.01 after "answer lost", so the latter is chosen; 0.5 stays positive and gives null.
 */
function pickFault(dice: number): Fault | null {
  let left = dice;
  for (const [fault, share] of Object.entries(SHARES) as [Fault, number][]) {
    left -= share;
    if (left < 0) return fault;
  }
  return null;
}

function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    // `Math.imul` keeps the product to 32 bits and `>>> 0` makes the sum unsigned, so the result
    // is at least 0 and below 1.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}
