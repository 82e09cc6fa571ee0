/*
 * Checks edits to tasks, which are functions from one planning to the next. Most results are read
 * back through `spans`, which normalizes the list again, so a group shows the days of its tasks.
 * One table switches the time zone of the process between creating and editing, and the hook after
 * each test restores it. The other tests cover proposed days, nesting and what remains of stored
 * records.
 */
import { afterEach, expect, test } from 'vitest';
import { changeStoredPlanning, normalizeBoardPlanning, type PlanningUpdate } from './boardPlanning.ts';
import { calendarEventForm, calendarEventFromForm, normalizeCalendarEvent } from './calendarEvent.ts';
import { createQuickTask, type PlanningTask, planningTaskForm } from './planningTask.ts';
import {
  addEditedTask,
  deleteTask,
  indentTask,
  moveTask,
  outdentTask,
  saveTask,
  shiftTaskRow,
  type TaskEdit,
} from './taskEdits.ts';
import { nextStart, taskDays } from './taskSchedule.ts';
import { insertPlanningTask } from './taskTree.ts';

const zone = process.env.TZ;
afterEach(() => {
  // Assigning undefined would store the text "undefined", so a zone that wasn't set has to be
  // deleted.
  if (zone === undefined) delete process.env.TZ;
  else process.env.TZ = zone;
});

/**
 * Noon without an offset is local time, so the task gets the same day in whichever zone is set.
 */
const task = (id: string, start: string, days: number, more: Partial<PlanningTask> = {}): PlanningTask => ({
  ...createQuickTask({ text: id, start: new Date(`${start}T12:00`), days, milestone: more.type === 'milestone' }),
  id,
  ...more,
});
const plan = (tasks: PlanningTask[]) => normalizeBoardPlanning({ ganttTasks: tasks });
const formOf = (edited: PlanningTask): TaskEdit => {
  const { color, progress, status } = edited;
  return { ...planningTaskForm(edited), color, progress, status };
};
/** The days that the stored tasks are shown with. */
const spans = (stored: { ganttTasks: readonly PlanningTask[] }) =>
  Object.fromEntries(
    normalizeBoardPlanning(stored).ganttTasks.map((one) => [one.id, `${taskDays(one).start} ${taskDays(one).days}`]),
  );

/** The clocks in Los Angeles change on March 8 and November 1, 2026. */
test.each([
  ['Asia/Seoul', -540],
  ['UTC', 0],
  ['America/Los_Angeles', 480],
  ['Pacific/Auckland', -780],
])('keeps all days if planning is created in Seoul and edited in %s', (elsewhere, offset) => {
  // Three days from March 7 or October 31 cross a clock change in Los Angeles, where one day has
  // 23 or 25 hours.
  for (const day of ['2026-03-07', '2026-03-08', '2026-10-31', '2026-11-01', '2026-12-31']) {
    process.env.TZ = 'Asia/Seoul';
    const made = task('tiling', day, 3);
    const event = normalizeCalendarEvent({ start: day, end: '' });
    process.env.TZ = elsewhere;
    // Proves that the switch took effect. Otherwise all rows could pass without leaving Seoul.
    expect(new Date('2026-01-01').getTimezoneOffset()).toBe(offset);
    const form = planningTaskForm(made);
    expect([form.startKey, form.duration]).toEqual([day, 3]);
    // The form still has the task's own start and duration, so `saveTask` leaves the days alone.
    // `moveTask` then shifts by 0 days and only stretches 3 days to 4.
    const edited = saveTask({ ...formOf(made), text: 'new', progress: 10, status: 'done' }, made);
    const moved = moveTask('tiling', { start: day, days: 4 })(edited(plan([made])));
    const saved = normalizeCalendarEvent({ ...event, ...calendarEventFromForm(calendarEventForm(event)) });
    process.env.TZ = 'Asia/Seoul';
    expect(spans(moved)).toEqual({ tiling: `${day} 4` });
    expect([saved.start, calendarEventForm(saved).endKey]).toEqual([day, day]);
  }
});

test('keeps the type that others have changed while the form of a task was open', () => {
  const opened = task('inspection', '2026-03-02', 1);
  // Neither the form nor `opened` is a milestone, so `saveTask` sees no change of type and keeps
  // the stored one.
  const saved = saveTask({ ...formOf(opened), description: 'at 9' }, opened)(plan([{ ...opened, type: 'milestone' }]));
  expect(saved.ganttTasks).toMatchObject([{ type: 'milestone', description: 'at 9' }]);
});

const frame = task('frame', '2026-03-09', 3, { parent: 'carpentry' });
const handover = task('handover', '2026-03-20', 1, { type: 'milestone' });
/**
 * The groups' own days already match their tasks: `carpentry` lasts from March 9 until `doors`
 * ends on March 12, which is 4 days.
 */
const site = [
  task('demolition', '2026-03-02', 5),
  task('strip', '2026-03-02', 3, { parent: 'demolition' }),
  task('haul', '2026-03-05', 2, { parent: 'demolition' }),
  task('carpentry', '2026-03-09', 4),
  frame,
  task('doors', '2026-03-10', 3, { parent: 'carpentry' }),
  task('paint', '2026-03-11', 2),
  handover,
];
const added = task('added', '2026-03-23', 3);
const inDemolition = { ...formOf(added), parent: 'demolition' };

// The last column lists only the days that change. Moving `frame` to March 6 stretches `carpentry`
// to 7 days, because `doors` still ends on March 12. `paint` fits into the days of `carpentry`, so
// entering that group changes nothing.
test.each<[string, PlanningUpdate, Record<string, string | undefined>]>([
  [
    'a new task in a group',
    addEditedTask({ ...inDemolition, startKey: '2026-03-03' }, added),
    { added: '2026-03-03 3' },
  ],
  ['a note and the progress', saveTask({ ...formOf(frame), progress: 80, description: 'oak' }, frame), {}],
  [
    'a milestone that becomes a task',
    saveTask({ ...formOf(handover), milestone: false, duration: 5 }, handover),
    { handover: '2026-03-20 5' },
  ],
  [
    'an earlier start',
    moveTask('frame', { start: '2026-03-06' }),
    { frame: '2026-03-06 3', carpentry: '2026-03-06 7' },
  ],
  ['a removed task', deleteTask('haul'), { demolition: '2026-03-02 3', haul: undefined }],
  ['a task that enters a group', indentTask('paint'), {}],
  ['a task that leaves its group', outdentTask('frame'), { carpentry: '2026-03-10 3' }],
  [
    'a moved group',
    moveTask('carpentry', { start: '2026-03-16' }),
    { carpentry: '2026-03-16 4', frame: '2026-03-16 3', doors: '2026-03-17 3' },
  ],
  ['a moved row', shiftTaskRow('carpentry', 'up'), {}],
  ['a longer task', moveTask('strip', { days: 7 }), { strip: '2026-03-02 7', demolition: '2026-03-02 7' }],
])('%s moves no other tasks, and groups contain their tasks', (_, update, moved) => {
  const before = plan(site);
  // `toEqual` treats an undefined property as missing, so `haul: undefined` means that the task is
  // gone.
  expect(spans(update(before))).toEqual({ ...spans(before), ...moved });
});

// The proposed day is the one after the last end: `haul` lasts until March 6, which gives March 7.
// 0 and an unknown id match no task, so the whole project counts, up to `handover` on March 20.
test.each<[string | 0, string]>([
  ['demolition', '2026-03-07'],
  [0, '2026-03-21'],
  ['deleted', '2026-03-21'],
])('proposes a day for a new task in the group %s', (groupId, day) => {
  expect(nextStart(site, groupId)).toBe(day);
});

test('writes only changed records and keeps fields of newer versions', () => {
  const instant = { id: 'old', start: '2026-03-01T15:00:00.000Z', duration: 2, later: { x: 1 } };
  const stored = { ganttTasks: [instant], calendarEvents: [{ id: 'evt_1' }], ganttLinks: [{ source: 'old' }] };
  const added = changeStoredPlanning(stored, insertPlanningTask(task('new', '2026-03-02', 1), 0));
  // The old record must keep its time and its unknown field, although the new one is stored with
  // date keys.
  expect(added).toMatchObject({
    ...stored,
    ganttTasks: [instant, { id: 'new', start: '2026-03-02', end: '2026-03-03' }],
  });
  const moved = changeStoredPlanning(stored, moveTask('old', { days: 5 }));
  expect(moved.ganttTasks).toMatchObject([{ later: { x: 1 }, duration: 5 }]);
});

test('moves tasks into and out of groups, and deletes a group with its tasks', () => {
  const flat = plan([task('a', '2026-03-02', 1), task('b', '2026-03-03', 2), task('c', '2026-03-05', 1)]);
  const grouped = indentTask('b')(flat);
  expect(grouped.ganttTasks.map(({ id, parent }) => `${id}<${parent}`)).toEqual(['a<0', 'b<a', 'c<0']);
  // `a` had one day on March 2. As a group it takes over the days of `b`.
  expect(spans(grouped).a).toBe('2026-03-03 2');
  expect(outdentTask('b')(grouped).ganttTasks.map(({ parent }) => parent)).toEqual([0, 0, 0]);
  expect(deleteTask('a')(grouped).ganttTasks.map(({ id }) => id)).toEqual(['c']);
});
