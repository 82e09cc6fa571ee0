// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import { createTourSession } from './tourSession.ts';

// The fake clock also drives `Date.now`, which `edit` uses to group steps, so no time passes
// between two edits unless a test advances it.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Returns a new object for each edit. The session detects unsaved edits by comparing references
 * with `saved`, so changing the project in place would go unnoticed.
 */
const titled = (title: string) => (project: VrProject) => ({ ...project, title });

/**
 * Queue answers in the order of the calls that will take them, whatever their channel. Once the
 * queue is empty, calls succeed without any data, which is enough for a save but not for a load.
 */
function start() {
  const saved: (string | undefined)[] = [];
  const answers: object[] = [];
  const invoke = (async (_channel: string, { project }: { project?: VrProject }) => {
    // The answer is taken when the call starts, not when it ends 100 ms later, so it must be
    // queued before the call.
    const answer = answers.shift() ?? { success: true };
    await new Promise((resolve) => setTimeout(resolve, 100));
    // Successful calls of other channels are recorded too, as `undefined` if they carry no
    // project.
    if ('success' in answer && answer.success) saved.push(project?.title);
    return answer;
  }) as unknown as InvokeMain;
  const session = createTourSession({ invoke });
  session.open({ project: createEmptyVrProject('Loft') });
  return { session, saved, answers };
}

it('a flush also saves edits that were made while it was running', async () => {
  const { session, saved } = start();
  session.edit(titled('one'));
  const flushed = session.flush();
  // Halfway through the first save, which ends at 100 ms. The loop in `saveUntilDone` then finds a
  // project other than the saved one and sends it until 200 ms. The test stops at 250 ms, before
  // the delayed save of the second edit is due at 450 ms, so the flush itself must have saved it.
  await vi.advanceTimersByTimeAsync(50);
  session.edit(titled('two'));
  await vi.advanceTimersByTimeAsync(200);
  expect([await flushed, saved]).toEqual([true, ['one', 'two']]);
});

it('keeps edits that could not be saved, reports the error, and retries', async () => {
  const { session, saved, answers } = start();
  answers.push({ success: false, error: 'vr_team_source_lease_lost' });
  session.edit(titled('one'));
  const flushed = session.flush();
  await vi.advanceTimersByTimeAsync(100);
  expect(await flushed).toBe(false);
  expect(session.store.getState()).toMatchObject({ saveError: 'vr_team_source_lease_lost', hasUnsaved: true });
  // The retry starts 5,000 ms after the failure and takes 100 ms. This tour has no cloud copy, so
  // `refreshSource` returns after the failure without calling the main process and takes no answer
  // from the queue.
  await vi.advanceTimersByTimeAsync(6_000);
  expect(saved).toEqual(['one']);
  expect(session.store.getState()).toMatchObject({ saveError: null, hasUnsaved: false });
});

it('loads the version of another computer if there are no edits here, and otherwise lets the user choose', async () => {
  const { session, answers } = start();
  // An empty object is enough for `hasCloudCopy`, which checks only whether a source is there.
  // Without it, `refreshSource` would return at once.
  const tour = { ...createEmptyVrProject('Loft'), personalSource: {} as never };
  const conflict = { readOnly: true, error: 'vr_personal_source_local_conflict' };
  session.open({ project: tour });
  // `dirty: true` means that there are edits here which the cloud lacks, so `isOutdated` is false
  // and no load follows.
  answers.push({ success: true, status: { ...conflict, dirty: true } });
  void session.refreshSource();
  await vi.advanceTimersByTimeAsync(500);
  expect(session.store.getState()).toMatchObject({ project: { title: 'Loft' }, source: conflict });
  const newer = { success: true, project: { ...tour, title: 'Attic' }, readOnly: false };
  // Two answers, because the status call is followed by a load: the first arrives after 100 ms,
  // the second after 200 ms.
  answers.push({ success: true, status: { ...conflict, dirty: false } }, newer);
  void session.refreshSource();
  await vi.advanceTimersByTimeAsync(500);
  expect(session.store.getState()).toMatchObject({ project: { title: 'Attic' }, source: { readOnly: false } });
});

it.each([
  ['keeps the undo history if the same version is opened again', 7, {}, 'Loft'],
  ['clears the undo history if another computer has changed the tour', 8, {}, 'Attic'],
  ['clears the undo history of discarded edits', 7, { discardLocalChanges: true }, 'Attic'],
])('%s', async (_, revision, options, expected) => {
  const { session, answers } = start();
  const tour = { ...createEmptyVrProject('Loft'), personalSource: {} as never };
  session.open({ project: tour, revision: 7 });
  session.edit(titled('Attic'));
  void session.flush();
  await vi.advanceTimersByTimeAsync(200);
  // Queued after the save has finished, since the save would otherwise take this answer. The tour
  // was opened with revision 7: the same number keeps the step back to "Loft", while 8 or
  // `discardLocalChanges` empties the history, and undo then leaves "Attic".
  answers.push({ success: true, project: { ...tour, title: 'Attic' }, revision });
  void session.load({ projectId: tour.id, ...options });
  await vi.advanceTimersByTimeAsync(200);
  session.undo();
  expect(session.store.getState().project?.title).toBe(expected);
});

it('keeps the window read-only while a newer version is being loaded', async () => {
  const { session, answers } = start();
  const tour = { ...createEmptyVrProject('Loft'), personalSource: {} as never };
  session.open({ project: tour, readOnly: true });
  const outdated = { readOnly: true, dirty: false, error: 'vr_personal_source_local_conflict' };
  answers.push({ success: true, status: outdated }, { success: true, project: { ...tour, title: 'Attic' } });
  void session.refreshSource();
  // The status arrives at 100 ms and starts the load, which runs until 200 ms. At 120 ms the load
  // is therefore under way.
  await vi.advanceTimersByTimeAsync(120);
  // The main process has the newer version before this window shows it, so it reports the tour as editable.
  answers.push({ success: true, status: { readOnly: false, dirty: false } });
  // Returns without a call because `isLoading` is set, so the answer queued above stays unused.
  void session.refreshSource();
  await vi.advanceTimersByTimeAsync(60);
  // At 180 ms the load is still running. An edit accepted now would be replaced when the newer
  // version opens.
  session.edit(titled('lost'));
  expect(session.store.getState()).toMatchObject({ isLoading: true, hasUnsaved: false });
  await vi.advanceTimersByTimeAsync(100);
  session.edit(titled('kept'));
  expect(session.store.getState()).toMatchObject({ isLoading: false, project: { title: 'kept' } });
});

it('ignores a version that arrives after the user has opened the tour again', async () => {
  const { session, answers } = start();
  const tour = createEmptyVrProject('Loft');
  answers.push({ success: true, project: tour });
  const loading = session.load({ projectId: tour.id });
  // Closing and opening both change `opening`, so the answer of the load no longer matches. The
  // same tour is open again, so it is not released either.
  session.close();
  session.open({ project: tour });
  session.edit(titled('kept'));
  await vi.advanceTimersByTimeAsync(300);
  await loading;
  expect(session.store.getState().project?.title).toBe('kept');
});

it('lets the window close after the user has discarded edits that cannot be saved', async () => {
  const { session, answers } = start();
  answers.push({ success: false, error: 'vr_team_source_lease_lost' });
  session.edit(titled('one'));
  // The delayed save starts at 400 ms and fails at 500 ms, which leaves an error and a pending
  // retry.
  await vi.advanceTimersByTimeAsync(600);
  session.edit(titled('two'));
  session.discard();
  session.undo();
  // The clock stands still here, so this await can finish only if the flush calls nothing. That
  // holds because `discard` made the shown project the saved one again and emptied the history for
  // undo.
  expect([await session.flush(), session.store.getState().project?.title]).toEqual([true, 'Loft']);
});

it('includes edits in a copy that are made while it is saved', async () => {
  const { session, answers, saved } = start();
  answers.push({ success: true, project: createEmptyVrProject('Copy') });
  const copying = session.saveAsCopy('Copy');
  // The tour is created until 100 ms and the copy is saved until 200 ms, so the edit falls into
  // that save. The loop sees a different project afterwards and saves once more until 300 ms.
  await vi.advanceTimersByTimeAsync(150);
  session.edit((project) => ({ ...project, sceneOrder: ['late'] }));
  await vi.advanceTimersByTimeAsync(200);
  await copying;
  // Without the edit, the copy would be saved only once.
  expect(saved.filter((title) => title === 'Copy')).toHaveLength(2);
});

it('undoes typing in one field as one step', () => {
  const { session } = start();
  // The three edits share a name and a time, so only the first adds a step, which holds "Loft".
  // The next edit has no name and therefore gets a step of its own, holding "abc".
  for (const title of ['a', 'ab', 'abc']) session.edit(titled(title), 'title');
  session.edit(titled('x'));
  // Accepting the same name again is no step.
  session.edit(titled('x'));
  session.undo();
  expect(session.store.getState().project?.title).toBe('abc');
  session.undo();
  expect(session.store.getState().project?.title).toBe('Loft');
  session.redo();
  expect(session.store.getState().project?.title).toBe('abc');
});

it('keeps panoramas that arrive while the user edits and undoes', () => {
  const { session } = start();
  const receive = (id: string) =>
    session.extendStep('import', (project) => ({ ...project, sceneOrder: [...(project.sceneOrder ?? []), id] }));
  const shown = () => {
    const { project } = session.store.getState();
    return [project?.title, ...(project?.sceneOrder ?? [])];
  };
  session.edit(titled('x'));
  session.undo();
  // No step is called "import" yet, so one is added that holds "Loft" without scenes. The undone
  // "x" also receives the panorama and stays redoable.
  receive('hall');
  session.redo();
  expect(shown()).toEqual(['x', 'hall']);
  session.undo();
  session.edit(titled('x'));
  // The import step is in the past now. Versions after it and the shown project get the panorama,
  // but the version it holds stays as it was before the import.
  receive('kitchen');
  session.undo();
  expect(shown()).toEqual(['Loft', 'hall', 'kitchen']);
  receive('bath');
  session.redo();
  expect(shown()).toEqual(['x', 'hall', 'kitchen', 'bath']);
  session.undo();
  session.undo();
  // The import itself is undone, so the panorama goes into the versions waiting for redo and the
  // shown tour stays unchanged.
  receive('attic');
  expect(shown()).toEqual(['Loft']);
  session.redo();
  expect(shown()).toEqual(['Loft', 'hall', 'kitchen', 'bath', 'attic']);
  session.redo();
  expect(shown()).toEqual(['x', 'hall', 'kitchen', 'bath', 'attic']);
});

it('does not show a panorama if the user has undone its import before it arrived', () => {
  const { session } = start();
  const scenes = () => session.store.getState().project?.sceneOrder ?? [];
  session.edit(titled('x'));
  // Puts a step on the stack before any file arrives. Without it, the following undo would revert
  // the title to "Loft".
  session.startStep('import');
  session.undo();
  session.extendStep('import', (project) => ({ ...project, sceneOrder: ['hall'] }));
  expect([session.store.getState().project?.title, ...scenes()]).toEqual(['x']);
  session.redo();
  expect(scenes()).toEqual(['hall']);
  session.startStep('failed import');
  // The step holds the very project that is shown, so it is removed. If it stayed, the next undo
  // would change nothing visible and "hall" would remain.
  session.endStep('failed import');
  session.undo();
  expect(scenes()).toEqual([]);
});

it('does not show the rest of an undone import after another edit', () => {
  const { session } = start();
  const receive = (id: string) =>
    session.extendStep('import', (project) => ({ ...project, sceneOrder: [...(project.sceneOrder ?? []), id] }));
  session.startStep('import');
  receive('hall');
  session.undo();
  // A new edit clears the redo steps and puts their names into `discarded`, which makes
  // `extendStep` ignore later files of this import.
  session.edit(titled('x'));
  receive('kitchen');
  expect(session.store.getState().project).toMatchObject({ title: 'x', sceneOrder: [] });
});

it('can redo an edit after another type was shown', () => {
  const { session } = start();
  session.edit(titled('x'));
  session.undo();
  // Changes the project without clearing the redo steps, as `edit` would do.
  session.rememberType('vr_type_2');
  session.redo();
  expect(session.store.getState().project?.title).toBe('x');
});

it('keeps the cloud copy of a published tour when earlier edits are undone', () => {
  const { session } = start();
  session.edit(titled('x'));
  const projectId = session.store.getState().project?.id ?? '';
  const status = { projectId, revision: 1, readOnly: false, dirty: false, saving: false, error: null };
  // Adds the source to the steps of the history as well as to the shown project. The id must match
  // the open tour, or the call does nothing.
  session.attachSource({ projectId, source: { userId: 'ann', revision: 1, assetIds: {}, assetHashes: {} }, status });
  session.undo();
  expect(session.store.getState().project).toMatchObject({ title: 'Loft', personalSource: { userId: 'ann' } });
});

it('ignores edits of a read-only tour', () => {
  const { session } = start();
  session.open({ project: createEmptyVrProject('Loft'), readOnly: true });
  session.edit(titled('x'));
  expect(session.store.getState()).toMatchObject({ hasUnsaved: false, project: { title: 'Loft' } });
});

it('keeps the tour open that the user has chosen while another one was being created', () => {
  const { session } = start();
  session.close();
  // Remembers the current value of `opening`. Opening "Chosen" changes it, so the returned
  // function refuses to open the created tour.
  const openCreated = session.openWhenCreated();
  session.open({ project: createEmptyVrProject('Chosen') });
  expect(openCreated({ project: createEmptyVrProject('Created') })).toBe(false);
  expect(session.store.getState().project?.title).toBe('Chosen');
  session.close();
  expect(session.openWhenCreated()({ project: createEmptyVrProject('Created') })).toBe(true);
  expect(session.store.getState().project?.title).toBe('Created');
});
