import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { normalizeBoardPlanning } from './boardPlanning.ts';
import { calendarEventForm, calendarEventFromForm, normalizeCalendarEvent } from './calendarEvent.ts';
import { buildMonthGrid, chartDateRange } from './planningRanges.ts';
import {
  createQuickTask,
  normalizePlanningTask,
  type PlanningTask,
  planningTaskForm,
  storedTaskFromChart,
} from './planningTask.ts';
import { parseHexColor } from './planningValues.ts';
import {
  applyTaskEdit,
  diffTaskLists,
  firstVisibleTaskIds,
  insertPlanningTask,
  mergeEditedTask,
  moveTaskSubtree,
} from './taskTree.ts';

const now = new Date('2026-03-05T01:02:03.004Z');
const later = new Date('2026-04-01T00:00:00.000Z');
const task = (id: string, parent: string | 0 = 0, more: Partial<PlanningTask> = {}) =>
  normalizePlanningTask({ id, parent, start: '2026-03-10T00:00:00.000Z', duration: 2, ...more }, now);
const order = (tasks: readonly PlanningTask[]) => tasks.map(({ id, parent }) => `${id}<${parent}`).join(' ');

/** Task a contains b, and b contains c. Task d is on the same level as a. */
const tree = [task('a'), task('b', 'a'), task('c', 'b'), task('d')];
const planning = normalizeBoardPlanning({ ganttTasks: tree, note: 1 }, now);

test('fills in missing and invalid fields of a task', () => {
  expect(normalizePlanningTask({ id: 5, parent: '0', progress: 140, color: '#AbC', open: null }, now)).toMatchObject({
    id: '5',
    parent: 0,
    progress: 100,
    color: '#aabbcc',
    open: true,
    type: 'task',
    status: 'planned',
    start: now.toISOString(),
    end: '2026-03-06T01:02:03.004Z',
    duration: 1,
  });
  const dates = { start: '2026-03-05T00:00:00Z', end: '2026-03-09T00:00:00Z' };
  expect(normalizePlanningTask(dates, now).duration).toBe(4);
  expect(normalizePlanningTask({ ...dates, end: '2026-03-01', duration: 1e300 }, now).end).toMatch(/^2126-/);
  const quick = createQuickTask({ text: 'Done', start: now, days: 5, milestone: true, trade: 'tiling', now });
  expect(quick).toMatchObject({ type: 'milestone', duration: 1, trade: 'tiling', createdAt: now.toISOString() });
  expect(planningTaskForm({ ...quick, start: '2026-03-05' })).toMatchObject({
    milestone: true,
    startKey: '2026-03-05',
    parent: '0',
  });
});

test.each<[string, PlanningTask, string | 0, string]>([
  ["to the end of its parent's subtree", task('x'), 'a', 'a<0 b<a c<b x<a d<0'],
  ['at the end without a parent', task('x'), 0, 'a<0 b<a c<b d<0 x<0'],
  ['to the top level if it is a milestone', task('x', 0, { type: 'milestone' }), 'a', 'a<0 b<a c<b d<0 x<0'],
])('inserts a new task %s', (_case, added, parent, expected) => {
  const next = insertPlanningTask(added, parent, now)(planning);
  expect(order(next.ganttTasks)).toBe(expected);
  expect(next.note).toBe(1);
});

test.each<[string, string, Partial<PlanningTask>, string | 0, string]>([
  ['out of its parent and directly after it', 'b', {}, 0, 'a<0 b<0 c<b d<0'],
  ['to another parent', 'd', {}, 'b', 'a<0 b<a c<b d<b'],
  ['nowhere if the new parent is below it', 'a', { text: 'new' }, 'c', 'a<0 b<a c<b d<0'],
  ['to the top level as a milestone', 'c', { type: 'milestone' }, 'b', 'a<0 b<a c<0 d<0'],
])('moves an edited task %s', (_case, id, patch, parent, expected) => {
  const next = applyTaskEdit(id, patch, parent, later)(planning);
  expect(order(next.ganttTasks)).toBe(expected);
  expect(next.ganttTasks.find((edited) => edited.id === id)).toMatchObject({
    ...patch,
    updatedAt: later.toISOString(),
  });
});

test('moves a subtree completely or not at all', () => {
  const { tasks, moved } = moveTaskSubtree(tree, 'd', 'b', 'before');
  expect([order(tasks), moved]).toEqual(['a<0 d<0 b<a c<b', true]);
  expect(moveTaskSubtree(tree, 'a', 'c', 'after')).toEqual({ tasks: tree, moved: false });
  expect(moveTaskSubtree(tree, 'x', 'c', 'after').moved).toBe(false);
});

test('an edit changes the schedule only if the user has changed it', () => {
  const stored = task('a', 0, { start: '2026-05-01T00:00:00.000Z' });
  const before = task('a');
  const renamed = mergeEditedTask([stored], { ...before, text: 'new' }, before)[0];
  expect(renamed).toEqual({ ...stored, text: 'new' });
  const longer = mergeEditedTask([stored], { ...before, duration: 9 }, before)[0];
  expect(longer).toMatchObject({ start: before.start, duration: 9 });
  expect(order(mergeEditedTask([stored], task('b')))).toBe('a<0 b<0');
  expect(mergeEditedTask(null, null)).toEqual([]);
});

test('task lists differ by tasks and order, but not by the time of the last change', () => {
  const touched = tree.map((other) => normalizePlanningTask(other, later));
  expect(diffTaskLists(tree, touched)).toBeNull();
  expect(diffTaskLists(tree, tree.toReversed())).not.toBeNull();
  expect(diffTaskLists(tree, tree.slice(1))).not.toBeNull();
});

test('the chart component does not turn a task into a summary', () => {
  const chart = { id: 'a', type: 'summary', start: later, end: undefined, details: 'more', $level: 1 };
  const stored = storedTaskFromChart(chart, task('a', 0, { text: 'kept' }), now);
  expect(stored).toMatchObject({ type: 'task', text: 'kept', start: later.toISOString(), description: 'more' });
  expect(Object.keys(stored)).not.toContain('$level');
  const emptied = storedTaskFromChart({ id: 'a', description: '' }, task('a', 0, { description: 'old' }), now);
  expect(emptied.description).toBe('');
});

test('finds the first visible tasks', () => {
  const closed = [task('a', 0, { type: 'summary', open: false }), task('b', 'a'), task('c', 'gone'), task('d')];
  expect(firstVisibleTaskIds(closed)).toEqual(['c', 'd']);
  expect(firstVisibleTaskIds(tree)).toEqual(['a', 'b']);
  const twice = [task('a', 0, { type: 'summary' }), task('a', 'a', { type: 'summary' })];
  expect(firstVisibleTaskIds(twice)).toEqual([]);
});

test('calculates the visible days', () => {
  expect([buildMonthGrid(2026, 1).length, buildMonthGrid(2025, 2).length]).toEqual([28, 42]);
  const [first] = buildMonthGrid(2025, 2, { today: new Date(2025, 1, 23) });
  expect(first).toEqual({ key: '2025-02-23', day: 23, weekday: 0, inMonth: false, today: true });
  const day = new Date(2026, 2, 10).toISOString();
  expect(chartDateRange([{ start: day, end: day }])).toEqual({
    start: new Date(2026, 2, 3),
    end: new Date(2026, 2, 24),
  });
  const today = new Date(2026, 0, 1);
  expect(chartDateRange([], today)).toEqual({ start: new Date(2025, 11, 25), end: new Date(2026, 1, 14) });
});

test('converts an event to its form and back', () => {
  const whole = normalizeCalendarEvent(
    { id: 'evt_1', title: ' Site visit ', start: '2026-03-03', end: '2026-03-06' },
    now,
  );
  const form = calendarEventForm(whole);
  expect(form).toMatchObject({ startKey: '2026-03-03', endKey: '2026-03-05', startTime: '09:00', endTime: '10:00' });
  expect(calendarEventFromForm(form)).toMatchObject({ title: 'Site visit', start: '2026-03-03', end: '2026-03-06' });
  const timed = { ...form, allDay: false, endKey: '2026-03-01', startTime: '10:00', endTime: '09:00' };
  const event = calendarEventFromForm(timed);
  expect(event).toMatchObject({
    start: new Date(2026, 2, 3, 10).toISOString(),
    end: new Date(2026, 2, 3, 11).toISOString(),
  });
  expect(calendarEventForm(event)).toMatchObject({ startKey: '2026-03-03', startTime: '10:00', endTime: '11:00' });
  expect(normalizeCalendarEvent({ id: 5, title: 12 }, now)).toMatchObject({ id: '5', title: '12' });
  expect(normalizeCalendarEvent({ id: 0, allDay: 0, later: 1 }, now)).toMatchObject({
    id: expect.stringMatching(/^evt_/),
    allDay: true,
    title: 'Untitled',
    end: '',
    later: 1,
  });
});

test('parses colors', () => {
  expect([' #ABC ', 'ABC', '#12', '#010203'].map(parseHexColor)).toEqual([[170, 187, 204], null, null, [1, 2, 3]]);
});

test('normalizing damaged planning twice gives the same result', async () => {
  const value = fc.oneof(
    fc.constantFrom(
      null,
      true,
      0,
      -1,
      1e300,
      '',
      '0',
      '2026-03-05',
      '2026-03-05T10:00+09:00',
      '+275760-09-13',
      '\ud83d',
      '#ABC',
    ),
    fc.double(),
    fc.string({ unit: 'binary' }),
  );
  const keys =
    'id text start end duration progress type parent status trade color createdAt title allDay __proto__'.split(' ');
  const items = fc.array(fc.oneof(value, fc.dictionary(fc.constantFrom(...keys), value)));
  const settles = (plan: unknown) => {
    const first = normalizeBoardPlanning(JSON.parse(JSON.stringify(plan)), now);
    expect(JSON.stringify(normalizeBoardPlanning(JSON.parse(JSON.stringify(first)), later))).toBe(
      JSON.stringify(first),
    );
  };
  await fc.assert(fc.property(fc.record({ ganttTasks: items, calendarEvents: items }), settles), { numRuns: 500 });
});
