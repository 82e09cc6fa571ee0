/*
 * Tests the stored records behind team drafts and uploaded images against real files in a
 * temporary folder that is new for each test. The sweep cases run sweeps at chosen times and check
 * which drafts remain and which boards are asked about. The journal case notes, settles and takes
 * images, then looks at what is left on disk. The tests share the signed-in user and the draft
 * list, which are reset before each test, and a fake discard edits that list.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { DraftStoreAccess } from './accountRecords.ts';
import { createTeamDraftSweep, type StoredDraft } from './imageEditorTeamDraftSweep.ts';
import { createUnattachedJournal } from './imageEditorUnattachedJournal.ts';

const DAY = 24 * 60 * 60 * 1000;
const START = Date.UTC(2030, 0, 1);
const account = { expectedAccountUserId: 'user' };

let folder: string;
let signedIn: string;
let drafts: StoredDraft[];
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-drafts-'));
  signedIn = 'user';
  drafts = [];
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

const queue = createKeyedQueue();
/**
 * The scope is the user ID itself, so changing `signedIn` is enough to make `assertCurrent` reject
 * work that began for the earlier user.
 */
const access: DraftStoreAccess<string> = {
  scopeOf: ({ expectedAccountUserId }) => expectedAccountUserId,
  assertCurrent(scope) {
    if (scope !== signedIn) throw codedError('image_editor_draft_account_changed');
  },
  accountDir: (scope) => path.join(folder, scope),
  serialized: (scope, name, task) => queue.run(`${scope}:${name}`, task),
};

/**
 * A new sweeper is made for every sweep, so nothing kept in an earlier instance can carry over
 * from one day to the next.
 */
const sweeper = () =>
  createTeamDraftSweep({
    ...access,
    list: async () => ({ ok: true, drafts }),
    async discard({ docId }) {
      drafts = drafts.filter((draft) => draft.docId !== docId);
      return { ok: true };
    },
  });
const draftOf = (boardId: string): StoredDraft => ({ docId: `doc-${boardId}`, draftSeq: 3, boardId });

// Gaps of up to seven days between two 'none' answers still count as running. In the third case,
// 'offline' on day 10 leaves eight days between the answers of days 6 and 14, so the draft must
// stay.
it.each<[string, [day: number, answer: string][], boolean]>([
  [
    '30 days running',
    [
      [0, 'none'],
      [6, 'none'],
      [13, 'none'],
      [20, 'none'],
      [27, 'none'],
      [30, 'none'],
    ],
    true,
  ],
  [
    '30 days with a gap of eight',
    [
      [0, 'none'],
      [8, 'none'],
      [15, 'none'],
      [22, 'none'],
      [30, 'none'],
    ],
    false,
  ],
  [
    '30 days with a week without an answer',
    [
      [0, 'none'],
      [6, 'none'],
      [10, 'offline'],
      [14, 'none'],
      [21, 'none'],
      [30, 'none'],
    ],
    false,
  ],
  [
    '10 days since it was last open',
    [
      [0, 'none'],
      [7, 'none'],
      [14, 'none'],
      [20, 'read'],
      [24, 'none'],
      [30, 'none'],
    ],
    false,
  ],
])('deletes the drafts of a board that is inaccessible for %s: %#', async (_case, answers, isRemoved) => {
  // The second board gets no other answer than the first, yet its draft must stay in every case.
  drafts = [draftOf('teamboard_a'), draftOf('board_own')];
  for (const [day, answer] of answers) {
    await sweeper().sweepTeamDrafts(account, { askAccess: async () => answer, now: () => START + day * DAY });
  }
  expect(drafts.map(({ boardId }) => boardId)).toEqual([...(isRemoved ? [] : ['teamboard_a']), 'board_own']);
});

it('checks 20 boards every six hours, starting with those checked longest ago', async () => {
  drafts = Array.from({ length: 25 }, (_, index) => draftOf(`teamboard_${String(index).padStart(2, '0')}`));
  const asked: string[] = [];
  const sweep = (hours: number) =>
    sweeper().sweepTeamDrafts(account, {
      // `push` returns the new length, which is at least 1, so the answer is 'write' for each
      // board.
      askAccess: async (boardId) => asked.push(boardId) && 'write',
      now: () => START + hours * 60 * 60 * 1000,
    });
  expect([await sweep(0), await sweep(5.9)]).toMatchObject([{ swept: true }, { swept: false }]);
  expect(asked).toHaveLength(20);
  await sweep(6);
  // The first sweep took boards 00 to 19. The next one starts with the five that were not checked
  // yet, then returns to 00.
  expect(asked.slice(20, 26)).toEqual([20, 21, 22, 23, 24, '00'].map((name) => `teamboard_${name}`));
});

it('saves nothing if the account changes during a sweep', async () => {
  drafts = [draftOf('teamboard_a')];
  // The account switches while the sweep waits for this answer, so the check has to come after it
  // and before anything is written.
  const askAccess = async () => {
    signedIn = 'other';
    return 'none';
  };
  await expect(sweeper().sweepTeamDrafts(account, { askAccess })).rejects.toThrow('image_editor_draft_account_changed');
  expect(fs.existsSync(path.join(folder, 'user'))).toBe(false);
});

it('remembers uploaded images until their save is complete', async () => {
  const journal = createUnattachedJournal(access);
  const asset = (number: number) => ({ assetId: String(number).padStart(64, '0'), assetObjectId: `object-${number}` });
  const note = (saveId: string, assets: unknown) => journal.noteUnattached({ ...account, saveId, assets });
  // Only the first entry is kept: 'x' is no asset ID, and null is no record.
  await note('first', [asset(1), { assetId: 'x', assetObjectId: 'y' }, null]);
  await note('second', [asset(2)]);
  await note('first', [asset(3)]);
  await journal.settleUnattached({ ...account, saveId: 'second' });
  // A second journal on the same folder reads the entries, as after a restart, so they must come
  // from disk.
  expect(await createUnattachedJournal(access).takeUnattached(account)).toEqual({
    ok: true,
    assets: [asset(1), asset(3)],
  });
  expect(await journal.takeUnattached(account)).toEqual({ ok: true, assets: [] });
  // Taking all entries leaves an empty journal, whose file is removed instead of being written as
  // an empty object.
  expect(fs.readdirSync(path.join(folder, 'user'))).toEqual([]);
  await note(
    'large',
    Array.from({ length: 2_100 }, (_, index) => asset(index)),
  );
  // The journal keeps the last 2,000 of a save, here numbers 100 to 2,099.
  expect((await journal.takeUnattached(account)).assets).toHaveLength(2_000);
  await expect(note('../up', [])).rejects.toThrow('image_editor_draft_save_invalid');
});
