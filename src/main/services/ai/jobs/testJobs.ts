/** For tests: an account with a jobs table, and a server with prepared answers. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { connect } from '../../../db/localDatabase.ts';
import { createJobLifecycle, type LocalJobRow } from './jobLifecycle.ts';

export const USER = 'user-1';

/**
 * An Error is thrown instead of returned. A function is called at the time of the request, so it
 * can act in the middle of a read.
 */
type Answer = LooseRecord | Error | (() => LooseRecord | Error);

export function createTestJobs() {
  const folder = mkdtempSync(path.join(tmpdir(), 'jobs-'));
  const database = connect(path.join(folder, 'tarvex.db'));
  database.init();
  onTestFinished(async () => {
    await database.save(); // Run the saves that are already scheduled first.
    rmSync(folder, { recursive: true });
  });
  // The session below reads this object on each call, so a test can switch the account by changing
  // its fields.
  const account = { userId: USER as string | null, generation: 1 };
  const events: [channel: string, event: LooseRecord][] = [];
  const answers: Answer[] = [];
  const asked: string[] = [];

  const answer = async (jobId: string) => {
    asked.push(jobId);
    // With the answers A and B, the calls get A, B, B and so on. With none prepared, they get
    // null.
    const next = answers.length > 1 ? answers.shift() : answers[0];
    const given = typeof next === 'function' ? next() : next;
    if (given instanceof Error) throw given;
    return given ?? null;
  };

  return {
    database,
    account,
    events,
    /** Used one after the other; the last answer is repeated. */
    answers,
    asked,
    session: {
      // Returns a copy. If it returned the account itself, a scope captured earlier would change
      // along with it and never become outdated.
      captureAccountScope: () => ({ ...account }),
      // A scope is current only if both fields match, so signing in again as the same user with a
      // new generation makes it outdated.
      isAccountScopeCurrent: (scope: typeof account | null | undefined) =>
        scope?.userId === account.userId && scope?.generation === account.generation,
      getSessionIncarnation: () => 1,
    },
    server: { isConfigured: () => true, getJobStatus: answer, getTeamTextToImageJobStatus: answer },
    lifecycle: createJobLifecycle({
      database: () => database,
      // Stores a copy, so that replacing a field of the event later doesn't change what was
      // recorded.
      tell: (channel, event) => void events.push([channel, { ...event }]),
    }),
    // Returns undefined if there is no such row.
    row: (id: string) => database.query<LocalJobRow>('SELECT * FROM jobs WHERE id = ?', [id])[0],
  };
}
