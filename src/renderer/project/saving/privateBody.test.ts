import * as fc from 'fast-check';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { BOARD_ID } from '../../../shared/board/testBoards.ts';
import type { LocalBodies } from './localBodies.ts';
import { createTestLocalBodies, createTestRow, type Line, labelsOf, openTestBody, textBoard } from './testRow.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const soon = () => vi.advanceTimersByTimeAsync(60_000);

/** Returns the function that makes room again. */
function fillUp(localBodies: LocalBodies): () => void {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const save = vi.spyOn(localBodies, 'save').mockRejectedValue(new DOMException('full', 'QuotaExceededError'));
  return () => save.mockRestore();
}

describe('saving', () => {
  it('combines edits into one save and resolves all their receipts', async () => {
    const row = createTestRow();
    const { body } = await openTestBody(row, createTestLocalBodies());
    const first = body.change(textBoard('a'));
    const second = body.change(textBoard('a', 'b'));
    expect(body.state.getState()).toEqual({ status: 'saving' });
    await soon();
    await Promise.all([first.savedLocally, second.savedLocally]);
    expect(await first.savedRemotely).toEqual({ revision: 2, acceptedSequence: null });
    expect(row.saves).toBe(1);
    expect(labelsOf(row.held.content)).toEqual(['a', 'b']);
    expect(body.state.getState()).toEqual({ status: 'saved' });
  });

  it('does not report an edit as saved if it was made during a save', async () => {
    const row = createTestRow();
    const answer = Promise.withResolvers<void>();
    const { body } = await openTestBody(row, createTestLocalBodies(), {
      save: async (sent) => {
        const outcome = await row.save(sent);
        await answer.promise;
        return outcome;
      },
    });
    body.change(textBoard('old'));
    await soon();
    let isSaved = false;
    body.change(textBoard('new')).savedRemotely.then(() => {
      isSaved = true;
    });
    answer.resolve();
    await vi.advanceTimersByTimeAsync(100);
    expect([isSaved, labelsOf(row.held.content)]).toEqual([false, ['old']]);
    await soon();
    expect([isSaved, labelsOf(row.held.content)]).toEqual([true, ['new']]);
  });

  it('saves a local copy of a board that was only viewed, for offline work', async () => {
    const localBodies = createTestLocalBodies();
    await openTestBody(createTestRow(textBoard('seen')), localBodies);
    await soon();
    expect([...localBodies.held.values()].map(({ copy, content }) => [copy.unsaved, labelsOf(content)])).toEqual([
      [false, ['seen']],
    ]);
  });

  it('retries until the server can be reached again', async () => {
    const row = createTestRow();
    row.line = 'down';
    const { body } = await openTestBody(row, createTestLocalBodies());
    body.change(textBoard('a'));
    await vi.advanceTimersByTimeAsync(5_000);
    expect(body.state.getState()).toEqual({ status: 'waiting', reason: 'offline' });
    expect(body.isSavedLocally()).toBe(true);
    row.line = 'up';
    await soon();
    expect(labelsOf(row.held.content)).toEqual(['a']);
  });

  it('does not request the project list without end while it is unknown whether the board is shared', async () => {
    const row = createTestRow();
    let [requests, isKnown] = [0, false];
    const { body } = await openTestBody(row, createTestLocalBodies(), {
      mayWrite: () => isKnown,
      onSharingUnknown() {
        requests += 1;
        // Every new list triggers another attempt.
        setTimeout(() => void body.save(), 100);
      },
    });
    body.change(textBoard('a'));
    await soon();
    expect(requests).toBeGreaterThan(1);
    expect(requests).toBeLessThan(10);
    isKnown = true;
    await soon();
    expect(labelsOf(row.held.content)).toEqual(['a']);
  });

  it('warns while an edit is saved neither locally nor on the server', async () => {
    const row = createTestRow();
    const localBodies = createTestLocalBodies();
    const makeRoom = fillUp(localBodies);
    const { body } = await openTestBody(row, localBodies);
    row.line = 'down';
    body.change(textBoard('a'));
    await soon();
    expect([body.state.getState(), body.isSavedLocally()]).toEqual([{ status: 'waiting', reason: 'no-room' }, false]);
    makeRoom();
    await soon();
    expect([body.state.getState(), body.isSavedLocally()]).toEqual([{ status: 'waiting', reason: 'offline' }, true]);
  });

  it('does not warn about storage while an edit is being saved locally', async () => {
    const answer = Promise.withResolvers<{ kind: 'unreachable' }>();
    const { body } = await openTestBody(createTestRow(), createTestLocalBodies(), { save: () => answer.promise });
    body.change(textBoard('a'));
    await soon();
    body.change(textBoard('a', 'b'));
    answer.resolve({ kind: 'unreachable' });
    await vi.advanceTimersByTimeAsync(0);
    expect(body.state.getState()).toEqual({ status: 'waiting', reason: 'offline' });
  });

  it('deletes the outdated local copy if only the server could save the newest content', async () => {
    const row = createTestRow();
    const localBodies = createTestLocalBodies();
    const { body } = await openTestBody(row, localBodies);
    row.line = 'down';
    body.change(textBoard('older'));
    await soon();
    fillUp(localBodies);
    body.change(textBoard('newest'));
    row.line = 'up';
    await soon();
    body.close();
    expect(labelsOf((await openTestBody(row, localBodies)).body.content)).toEqual(['newest']);
  });

  it('saves again after its row was restored from the trash', async () => {
    const row = createTestRow();
    let isGone = true;
    const { body, rows } = await openTestBody(row, createTestLocalBodies(), {
      save: async (sent) => (isGone ? { kind: 'gone', code: 'board_tombstoned' } : row.save(sent)),
      read: async () => (isGone ? { kind: 'gone' } : row.read()),
    });
    body.change(textBoard('a'));
    await soon();
    await body.followRow();
    expect(body.state.getState().status).toBe('deleted-elsewhere');
    isGone = false;
    await body.followRow();
    await soon();
    expect([body.state.getState().status, rows.latchOf(BOARD_ID)]).toEqual(['saved', null]);
    expect(labelsOf(row.held.content)).toEqual(['a']);
  });

  it('does not conflict with a rename in the same window', async () => {
    const row = createTestRow();
    const { body, rows } = await openTestBody(row, createTestLocalBodies());
    body.change(textBoard('a'));
    await rows.enqueue(BOARD_ID, async () => {
      await vi.advanceTimersByTimeAsync(3_000);
      row.writeElsewhere();
      rows.advanceRevision(BOARD_ID, 1, 2);
    });
    await soon();
    expect([row.saves, body.state.getState().status]).toEqual([1, 'saved']);
  });

  it('keeps the schedule that an unsynced board of the same project has just saved', async () => {
    const row = createTestRow();
    const { body, rows } = await openTestBody(row, createTestLocalBodies());
    const unsynced = await openTestBody(row, createTestLocalBodies(), { rows });
    const planning = { ganttTasks: [{ id: 'painting' }] };
    unsynced.body.change({ ...textBoard('start'), planning });
    await soon();
    body.change(textBoard('start', 'a'));
    await soon();
    expect([labelsOf(row.held.content), row.held.content.planning]).toEqual([['start', 'a'], planning]);
  });

  it('detects a deleted row, also if it is no longer in the list', async () => {
    const row = createTestRow();
    const localBodies = createTestLocalBodies();
    const { body } = await openTestBody(row, localBodies, {
      mayWrite: () => false,
      isListed: () => false,
      read: async () => ({ kind: 'gone' }),
    });
    body.change(textBoard('a'));
    await soon();
    expect([body.state.getState().status, [...localBodies.held.values()].map(({ copy }) => copy.unsaved)]).toEqual([
      'deleted-elsewhere',
      [true],
    ]);
  });

  it('stops retrying at once if the responses of the server contradict each other', async () => {
    const row = createTestRow();
    const { body } = await openTestBody(row, createTestLocalBodies(), {
      save: async () => {
        row.saves += 1;
        return { kind: 'stale', serverRevision: 1 };
      },
    });
    body.change(textBoard('a'));
    await vi.advanceTimersByTimeAsync(1_600);
    expect(row.saves).toBeLessThan(10);
    expect(body.state.getState()).toEqual({ status: 'waiting', reason: 'offline' });
  });
});

describe('a conflict', () => {
  /** The text "start" was changed, and others were added. */
  const relabeled = (label: string, ...added: string[]) => {
    const [start, ...others] = textBoard('start', ...added).nodes;
    return { ...textBoard(), nodes: [{ ...start, data: { label } } as BoardNode, ...others] };
  };

  async function conflict(...addedElsewhere: string[]) {
    const row = createTestRow();
    const localBodies = createTestLocalBodies();
    const opened = await openTestBody(row, localBodies);
    row.writeElsewhere(relabeled('theirs', ...addedElsewhere));
    opened.body.change(relabeled('mine'));
    await soon();
    return { row, localBodies, ...opened };
  }

  it('keeps the local version until the user has chosen', async () => {
    const { row, localBodies, body, rows } = await conflict();
    expect(body.state.getState()).toEqual({ status: 'newer-elsewhere' });
    expect(rows.latchOf(BOARD_ID)).toEqual({ code: 'board_save_stale', serverRevision: 2 });
    body.change(relabeled('mine', 'too'));
    await soon();
    expect(labelsOf(row.held.content)).toEqual(['theirs']);
    expect([...localBodies.held.values()].map(({ copy, content }) => [copy.unsaved, labelsOf(content)])).toEqual([
      [true, ['mine', 'too']],
    ]);
    const again = await openTestBody(row, localBodies);
    await again.body.save();
    expect(again.body.state.getState()).toEqual({ status: 'newer-elsewhere' });
  });

  it.each([
    ['mine', ['mine'], 0],
    ['theirs', ['theirs'], 1],
  ] as const)('ends when the user chooses "%s"', async (choice, held, shownTimes) => {
    const { row, body, shown, rows } = await conflict();
    await body.resolveConflict(choice);
    expect(labelsOf(row.held.content)).toEqual(held);
    expect(labelsOf(body.content)).toEqual(held);
    expect([shown.length, body.state.getState().status, rows.latchOf(BOARD_ID)]).toEqual([shownTimes, 'saved', null]);
  });

  it('keeps what others have added if the user prefers the local version', async () => {
    const { row, body } = await conflict('there');
    body.change(relabeled('mine', 'here'));
    row.writeElsewhere(relabeled('theirs', 'there', 'later'));
    await body.resolveConflict('mine');
    await soon();
    for (const content of [row.held.content, body.content]) {
      expect(labelsOf(content).toSorted()).toEqual(['here', 'later', 'mine', 'there']);
    }
    expect(body.state.getState().status).toBe('saved');
  });

  it('also keeps it if others have deleted an edited item', async () => {
    const row = createTestRow();
    const { body } = await openTestBody(row, createTestLocalBodies());
    row.writeElsewhere(textBoard('there'));
    body.change(relabeled('mine'));
    await soon();
    expect(body.state.getState().status).toBe('newer-elsewhere');
    await body.resolveConflict('mine');
    expect(labelsOf(row.held.content).toSorted()).toEqual(['mine', 'there']);
  });

  it('does not report the local version as safe if it could not be saved', async () => {
    const { localBodies, body } = await conflict();
    const makeRoom = fillUp(localBodies);
    body.change(relabeled('mine', 'too'));
    await soon();
    expect(body.state.getState()).toEqual({ status: 'newer-elsewhere', hasNoRoom: true });
    makeRoom();
    await body.saveLocally();
    expect(body.state.getState()).toEqual({ status: 'newer-elsewhere', hasNoRoom: false });
  });

  it.each([
    ['found before an edit', true],
    ['found by a save', false],
  ])('does not overwrite a board of a newer release: %s', async (_, isHeardOf) => {
    const row = createTestRow();
    const onNewerFormat = vi.fn();
    const { body, rows } = await openTestBody(row, createTestLocalBodies(), { onNewerFormat });
    // The parts that this release can read are unchanged.
    row.writeElsewhere();
    row.held.isNewerFormat = true;
    if (isHeardOf) rows.noteRevision(BOARD_ID, 2);
    await body.followRow();
    expect(onNewerFormat).toHaveBeenCalledTimes(Number(isHeardOf));
    body.change(textBoard('mine'));
    await soon();
    await body.resolveConflict('mine');
    expect(body.state.getState()).toEqual({ status: 'newer-elsewhere', isNewerFormat: true });
    await body.resolveConflict('theirs');
    await soon();
    expect([row.held.revision, onNewerFormat.mock.calls.length]).toEqual([2, Number(isHeardOf) + 1]);
  });

  it('loads the server version if the user chooses it', async () => {
    const { row, body } = await conflict();
    row.writeElsewhere(relabeled('theirs', 'later'));
    await body.resolveConflict('theirs');
    await soon();
    expect([labelsOf(body.content), body.state.getState().status]).toEqual([['theirs', 'later'], 'saved']);
  });

  it('does not occur without local edits', async () => {
    const row = createTestRow();
    const { body, rows, shown } = await openTestBody(row, createTestLocalBodies());
    row.writeElsewhere(textBoard('theirs'));
    rows.noteRevision(BOARD_ID, 2);
    await body.followRow();
    expect(shown.map(labelsOf)).toEqual([['theirs']]);
    body.change(textBoard('theirs', 'mine'));
    await soon();
    expect(labelsOf(row.held.content)).toEqual(['theirs', 'mine']);
  });

  it('is merged if each side changed a different part', async () => {
    const row = createTestRow();
    const { body } = await openTestBody(row, createTestLocalBodies());
    row.writeElsewhere({ ...row.held.content, planning: { tasks: ['theirs'] } });
    body.change(textBoard('mine'));
    await soon();
    expect([labelsOf(row.held.content), row.held.content.planning]).toEqual([['mine'], { tasks: ['theirs'] }]);
  });

  it('is merged if each side changed other items, several times and after a restart', async () => {
    const row = createTestRow(textBoard('sofa', 'lamp'));
    const localBodies = createTestLocalBodies();
    const { body } = await openTestBody(row, localBodies);
    row.writeElsewhere(textBoard('sofa', 'rug'));
    body.change(textBoard('sofa', 'lamp', 'oak'));
    await soon();
    row.writeElsewhere(textBoard('rug', 'oak'));
    body.change(textBoard('sofa', 'rug', 'oak', 'ash'));
    await body.saveLocally();
    body.close();
    const again = await openTestBody(row, localBodies);
    await again.body.save();
    expect([labelsOf(row.held.content), labelsOf(again.body.content)]).toEqual(Array(2).fill(['rug', 'oak', 'ash']));
  });

  it('does not bring back an item that was deleted after a save without a response', async () => {
    const row = createTestRow(textBoard('sofa'));
    const { body } = await openTestBody(row, createTestLocalBodies());
    row.line = 'lost';
    body.change(textBoard('sofa', 'oak'));
    await soon();
    row.line = 'up';
    await soon();
    row.writeElsewhere(textBoard('sofa', 'oak', 'rug'));
    body.change(textBoard('sofa'));
    await soon();
    expect(labelsOf(row.held.content)).toEqual(['sofa', 'rug']);
  });
});

/** No step may lose the newest edit, or mistake this window's own content for somebody else's. */
it('never loses the newest edit', async () => {
  type Event = Line | 'edit' | 'undo' | 'rename' | 'crash' | 'wait';
  const events = fc.array(
    fc.constantFrom<Event>('up', 'down', 'lost', 'late', 'edit', 'edit', 'undo', 'rename', 'crash', 'wait'),
    { maxLength: 24 },
  );
  await fc.assert(
    fc.asyncProperty(events, async (story) => {
      const row = createTestRow();
      const localBodies = createTestLocalBodies();
      let { body } = await openTestBody(row, localBodies);
      const past = [body.content];
      for (const [step, event] of story.entries()) {
        if (event === 'edit') past.push(textBoard(`edit ${step}`));
        if (event === 'undo' && past.length > 1) past.pop();
        if (event === 'edit' || event === 'undo')
          body.change(textBoard(...(labelsOf(past.at(-1) as never) as string[])));
        else if (event === 'rename') row.writeElsewhere();
        else if (event === 'wait') await vi.advanceTimersByTimeAsync(1_700);
        else if (event === 'crash') {
          await body.saveLocally();
          body.close();
          if (row.line !== 'up') row.line = 'up';
          ({ body } = await openTestBody(row, localBodies));
          void body.save();
        } else row.line = event;
      }
      row.line = 'up';
      await body.save();
      await vi.advanceTimersByTimeAsync(200_000);
      expect(body.state.getState()).toEqual({ status: 'saved' });
      expect(labelsOf(row.held.content)).toEqual(labelsOf(past.at(-1) as never));
    }),
    { numRuns: 300 },
  );
});

it('does not restore an undone edit when an earlier save arrives late', async () => {
  const row = createTestRow();
  const { body } = await openTestBody(row, createTestLocalBodies());
  row.line = 'late';
  body.change(textBoard('edit'));
  await vi.advanceTimersByTimeAsync(1_600);
  row.line = 'up';
  body.change(textBoard('start'));
  await soon();
  expect([body.state.getState(), labelsOf(row.held.content)]).toEqual([{ status: 'saved' }, ['start']]);
});

it('recognizes its own content after a lost response and a long offline session', async () => {
  const row = createTestRow();
  const { body } = await openTestBody(row, createTestLocalBodies());
  row.line = 'lost';
  body.change(textBoard('sent'));
  await vi.advanceTimersByTimeAsync(1_600);
  row.line = 'down';
  for (let edit = 0; edit < 60; edit += 1) {
    body.change(textBoard(`edit ${edit}`));
    await vi.advanceTimersByTimeAsync(5_000);
  }
  row.line = 'up';
  await vi.advanceTimersByTimeAsync(100_000);
  expect([body.state.getState(), labelsOf(row.held.content)]).toEqual([{ status: 'saved' }, ['edit 59']]);
});
