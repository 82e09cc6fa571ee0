import { afterEach, expect, test, vi } from 'vitest';
import { changeStoredPlanning, normalizeBoardPlanning, type PlanningUpdate } from './boardPlanning.ts';
import { calendarEventForm, calendarEventFromForm, normalizeCalendarEvent } from './calendarEvent.ts';
import { holidayOf, nextWorkingDay } from './holidays.ts';
import { createLink, createLinkCheck, linkRefusal } from './planningLinks.ts';
import { createQuickTask, type PlanningTask, planningTaskForm } from './planningTask.ts';
import {
  addEditedTask,
  addTask,
  delayTarget,
  deleteTask,
  indentTask,
  linkTasks,
  moveTask,
  outdentTask,
  saveTask,
  shiftTaskRow,
  type TaskEdit,
} from './taskEdits.ts';
import { delayOf, nextStart, taskDays } from './taskSchedule.ts';

const zone = process.env.TZ;
afterEach(() => {
  if (zone === undefined) delete process.env.TZ;
  else process.env.TZ = zone;
});

const task = (id: string, start: string, days: number, more: Partial<PlanningTask> = {}): PlanningTask => ({
  ...createQuickTask({ text: id, start: new Date(`${start}T12:00`), days, milestone: more.type === 'milestone' }),
  id,
  ...more,
});
const plan = (tasks: PlanningTask[], links: [string, string][] = []) =>
  normalizeBoardPlanning({ ganttTasks: tasks, ganttLinks: links.map(([from, to]) => createLink(from, to)) });
const formOf = (edited: PlanningTask, predecessors: readonly string[] = []): TaskEdit => {
  const { color, progress, status } = edited;
  return { ...planningTaskForm(edited), color, progress, status, predecessors, earlierPredecessors: predecessors };
};
const spans = ({ ganttTasks }: { ganttTasks: readonly PlanningTask[] }) =>
  Object.fromEntries(ganttTasks.map((one) => [one.id, `${taskDays(one).start} ${taskDays(one).days}`]));

/** The clocks in Los Angeles change on March 8 and November 1, 2026. */
test.each([
  ['Asia/Seoul', -540],
  ['UTC', 0],
  ['America/Los_Angeles', 480],
  ['Pacific/Auckland', -780],
])('keeps all days if planning is created in Seoul and edited in %s', (elsewhere, offset) => {
  for (const day of ['2026-03-07', '2026-03-08', '2026-10-31', '2026-11-01', '2026-12-31']) {
    process.env.TZ = 'Asia/Seoul';
    const made = task('tiling', day, 3);
    const event = normalizeCalendarEvent({ start: day, end: '' });
    process.env.TZ = elsewhere;
    expect(new Date('2026-01-01').getTimezoneOffset()).toBe(offset);
    const form = planningTaskForm(made);
    expect([form.startKey, form.duration]).toEqual([day, 3]);
    const edited = saveTask({ ...formOf(made), text: 'new', progress: 10, status: 'done' }, made);
    const moved = moveTask('tiling', { start: day, days: 4 })(edited(plan([made])));
    const saved = normalizeCalendarEvent({ ...event, ...calendarEventFromForm(calendarEventForm(event)) });
    process.env.TZ = 'Asia/Seoul';
    expect(spans(moved)).toEqual({ tiling: `${day} 4` });
    expect([saved.start, calendarEventForm(saved).endKey]).toEqual([day, day]);
  }
});

test('keeps the predecessors that others have changed while the form of a task was open', () => {
  const tasks = ['demolition', 'wiring', 'walls', 'paint'].map((id) => task(id, '2026-03-02', 1));
  const [, , , paint] = tasks as [PlanningTask, PlanningTask, PlanningTask, PlanningTask];
  // The user removes the wiring. Meanwhile, a colleague has removed the demolition and added the walls.
  const form = { ...formOf(paint, ['demolition', 'wiring']), predecessors: ['demolition'] };
  const saved = saveTask(
    form,
    paint,
  )(
    plan(tasks, [
      ['wiring', 'paint'],
      ['walls', 'paint'],
    ]),
  );
  expect(saved.ganttLinks.map(({ source }) => source)).toEqual(['walls']);
});

test('keeps the type that others have changed while the form of a task was open', () => {
  const opened = task('inspection', '2026-03-02', 1);
  const saved = saveTask({ ...formOf(opened), description: 'at 9' }, opened)(plan([{ ...opened, type: 'milestone' }]));
  expect(saved.ganttTasks).toMatchObject([{ type: 'milestone', description: 'at 9' }]);
});

test('moves successors to working days and adjusts groups to their tasks', () => {
  const tasks = [
    task('site', '2026-03-02', 1),
    task('walls', '2026-03-02', 3, { parent: 'site' }),
    task('floor', '2026-03-05', 2, { parent: 'site' }),
    task('handover', '2026-03-06', 1, { type: 'milestone' }),
  ];
  const before = plan(tasks, [
    ['walls', 'floor'],
    ['site', 'handover'],
  ]);
  // The walls end on Thursday, March 5. The floor moves to Friday, and the handover is on its last day.
  expect(spans(moveTask('walls', { days: 4 })(before))).toEqual({
    site: '2026-03-02 6',
    walls: '2026-03-02 4',
    floor: '2026-03-06 2',
    handover: '2026-03-09 1',
  });
  expect(spans(moveTask('site', { start: '2026-03-09' })(before))).toMatchObject({
    walls: '2026-03-09 3',
    floor: '2026-03-12 2',
    handover: '2026-03-13 1',
  });
  // The floor would start on Saturday, March 14.
  expect(spans(moveTask('site', { start: '2026-03-11' })(before))).toMatchObject({
    site: '2026-03-11 7',
    walls: '2026-03-11 3',
    floor: '2026-03-16 2',
  });
  // Users may place tasks too early.
  const early = moveTask('floor', { start: '2026-03-03' })(before);
  expect(delayOf(early.ganttTasks, 'walls', 'floor')).toBe(2);
});

test.each<[string, Partial<PlanningTask>, [paint: string, handover: string]]>([
  ['brings back the tasks directly behind it', {}, ['2026-03-05', '2026-03-09']],
  ['keeps tasks that have begun', { progress: 10 }, ['2026-03-09', '2026-03-11']],
])('dragging a task away and back %s', (_case, paint, [start, handover]) => {
  const before = plan(
    [task('walls', '2026-03-02', 3), task('paint', '2026-03-05', 2, paint), task('handover', '2026-03-09', 1)],
    [
      // The chain is stored in the opposite order.
      ['paint', 'handover'],
      ['walls', 'paint'],
    ],
  );
  const away = moveTask('walls', { start: '2026-03-06' })(before);
  expect(spans(away)).toMatchObject({ paint: '2026-03-09 2', handover: '2026-03-11 1' });
  const back = moveTask('walls', { start: '2026-03-02' })(away);
  expect(spans(back)).toEqual({ walls: '2026-03-02 3', paint: `${start} 2`, handover: `${handover} 1` });
  const [walls] = away.ganttTasks as [PlanningTask];
  expect(spans(saveTask({ ...formOf(walls), startKey: '2026-03-02' }, walls)(away)), 'in its form').toEqual(
    spans(back),
  );
  const earlier = moveTask('walls', { start: '2026-02-26' })(
    plan([task('walls', '2026-03-02', 3), task('visit', '2026-03-06', 1)], [['walls', 'visit']]),
  );
  expect(spans(earlier), 'appointment').toMatchObject({ visit: '2026-03-06 1' });
});

const frame = task('frame', '2026-03-09', 3, { parent: 'carpentry' });
const handover = task('handover', '2026-03-20', 1, { type: 'milestone' });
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

// The user has placed the doors and the painting too early on purpose.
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
  ['a new dependency', linkTasks('frame', 'handover'), {}],
  ['a removed task', deleteTask('haul'), { demolition: '2026-03-02 3', haul: undefined }],
  ['a task that enters a group', indentTask('paint'), {}],
  ['a task that leaves its group', outdentTask('frame'), { carpentry: '2026-03-10 3' }],
  [
    'a moved group',
    moveTask('carpentry', { start: '2026-03-16' }),
    { carpentry: '2026-03-16 4', frame: '2026-03-16 3', doors: '2026-03-17 3', paint: '2026-03-20 2' },
  ],
  ['a moved row', shiftTaskRow('carpentry', 'up'), {}],
  ['a longer task', moveTask('strip', { days: 7 }), { strip: '2026-03-02 7', demolition: '2026-03-02 7' }],
])('%s moves no other tasks', (_, update, moved) => {
  const before = plan(site, [
    ['demolition', 'carpentry'],
    ['frame', 'doors'],
    ['carpentry', 'paint'],
    ['carpentry', 'handover'],
  ]);
  expect(spans(update(before))).toEqual({ ...spans(before), ...moved });
});

test.each<[string | 0, string]>([
  ['demolition', '2026-03-09'],
  ['haul', '2026-03-09'],
  [0, '2026-03-23'],
  ['deleted', '2026-03-23'],
])('proposes a day for a new task in the group %s', (groupId, day) => {
  expect(nextStart(site, groupId)).toBe(day);
});

test('moves only the chosen task and its successors after the one that it depends on', () => {
  const tasks = [
    task('walls', '2026-03-02', 3),
    task('floor', '2026-03-03', 2),
    task('doors', '2026-03-05', 1),
    task('paint', '2026-03-03', 1),
  ];
  const early = plan(tasks, [
    ['walls', 'floor'],
    ['floor', 'doors'],
    ['walls', 'paint'],
  ]);
  expect(spans(delayTarget(createLink('walls', 'floor'))(early))).toEqual({
    walls: '2026-03-02 3',
    floor: '2026-03-05 2',
    doors: '2026-03-09 1',
    paint: '2026-03-03 1',
  });
});

test('rejects circular dependencies and ignores existing ones', () => {
  const tasks = [
    task('group', '2026-03-02', 1),
    task('a', '2026-03-02', 1, { parent: 'group' }),
    task('b', '2026-03-02', 1),
    task('c', '2026-03-02', 1),
  ];
  const { ganttTasks, ganttLinks } = linkTasks('b', 'c')(linkTasks('a', 'b')(plan(tasks)));
  const refusals = [
    ['a', 'a'],
    ['a', 'b'],
    ['group', 'a'],
    ['c', 'a'],
    ['c', 'group'],
    ['a', 'c'],
  ] as const;
  expect(refusals.map(([from, to]) => linkRefusal(ganttTasks, ganttLinks, from, to))).toEqual([
    'same',
    'exists',
    'related',
    'circle',
    'circle',
    null,
  ]);
  const circle = plan(tasks, [
    ['b', 'c'],
    ['c', 'b'],
  ]);
  expect(spans(moveTask('b', { days: 2 })(circle))).toMatchObject({ b: '2026-03-02 2', c: '2026-03-04 1' });
});

test('removes a dependency when its target becomes a part of the source', () => {
  const tasks = [task('walls', '2026-03-02', 3), task('paint', '2026-03-05', 2), task('floor', '2026-03-02', 1)];
  const [, paint] = tasks as [PlanningTask, PlanningTask, PlanningTask];
  const linked = plan(tasks, [
    ['walls', 'paint'],
    ['paint', 'floor'],
  ]);
  const chosenInForm = saveTask({ ...formOf(paint, ['walls']), parent: 'walls' }, paint);
  for (const moveIntoWalls of [indentTask('paint'), chosenInForm]) {
    const grouped = moveIntoWalls(linked);
    expect(spans(grouped)).toEqual({ walls: '2026-03-05 2', paint: '2026-03-05 2', floor: '2026-03-02 1' });
    expect(grouped.ganttLinks.map(({ id }) => id)).toEqual(['paint>floor']);
  }
  const stored = { ...indentTask('paint')(linked), ganttLinks: linked.ganttLinks };
  expect(spans(moveTask('paint', { days: 1 })(stored))).toMatchObject({ walls: '2026-03-05 1' });
});

test('rejects a dependency on a group whose task waits for the target', () => {
  const tasks = [
    task('kitchen', '2026-03-02', 1),
    task('tiles', '2026-03-02', 1, { parent: 'kitchen' }),
    task('delivery', '2026-03-02', 1),
  ];
  const { ganttTasks, ganttLinks } = plan(tasks, [['delivery', 'tiles']]);
  expect(linkRefusal(ganttTasks, ganttLinks, 'kitchen', 'delivery')).toBe('circle');
});

test('checks the tasks of groups that contain each other', () => {
  // Two people have moved each group into the other one at the same time.
  const { ganttTasks } = plan([
    task('walls', '2026-03-02', 1, { parent: 'floors' }),
    task('floors', '2026-03-02', 1, { parent: 'walls' }),
    task('paint', '2026-03-02', 1, { parent: 'walls' }),
    task('handover', '2026-03-02', 1),
  ]);
  expect(linkRefusal(ganttTasks, [], 'handover', 'paint')).toBeNull();
});

test('reads a long schedule only a few times to find the possible predecessors of a task', () => {
  const readParent = vi.fn(() => 0);
  const tasks = Array.from({ length: 400 }, (_, index) =>
    Object.defineProperty(task(`t${index}`, '2026-03-02', 1), 'parent', { get: readParent }),
  );
  const links = tasks.slice(1).map(({ id }, index) => createLink(`t${index}`, id));
  const refusalOf = createLinkCheck(tasks, links, 't200');
  expect(tasks.filter(({ id }) => refusalOf(id) === null)).toHaveLength(199);
  expect(readParent.mock.calls.length / tasks.length).toBeLessThan(10);
});

test('moves tasks into and out of groups and deletes their dependencies with them', () => {
  const flat = plan([task('a', '2026-03-02', 1), task('b', '2026-03-03', 2), task('c', '2026-03-05', 1)], [['b', 'c']]);
  const grouped = indentTask('b')(flat);
  expect(grouped.ganttTasks.map(({ id, parent }) => `${id}<${parent}`)).toEqual(['a<0', 'b<a', 'c<0']);
  expect(spans(grouped).a).toBe('2026-03-03 2');
  expect(outdentTask('b')(grouped).ganttTasks.map(({ parent }) => parent)).toEqual([0, 0, 0]);
  // The group was moved by a week in the meantime, and its subtask by another day.
  const moved = moveTask('b', { start: '2026-03-11' })(moveTask('a', { start: '2026-03-10' })(grouped));
  for (const [removal, { ganttTasks }] of [
    ['outdent', outdentTask('b')(moved)],
    ['delete', deleteTask('b')(moved)],
  ] as const)
    expect(spans({ ganttTasks: normalizeBoardPlanning({ ganttTasks }).ganttTasks }).a, removal).toBe('2026-03-09 1');
  expect(spans(outdentTask('b')(grouped))).toEqual(spans(flat));
  const left = deleteTask('a')(grouped);
  expect([left.ganttTasks.map(({ id }) => id), left.ganttLinks]).toEqual([['c'], []]);
});

test('links the tasks around a deleted one, so that a delay still moves them', () => {
  const days = ['2026-03-02', '2026-03-03', '2026-03-04', '2026-03-05'];
  const chain = plan(
    ['wood', 'tiles', 'paint', 'lamps'].map((id, index) => task(id, days[index] ?? '', 1)),
    [
      ['wood', 'tiles'],
      ['tiles', 'paint'],
      ['paint', 'lamps'],
    ],
  );
  const left = deleteTask('tiles')(chain);
  expect(left.ganttLinks).toEqual([createLink('paint', 'lamps'), createLink('wood', 'paint')]);
  expect(spans(moveTask('wood', { days: 3 })(left))).toEqual({
    wood: '2026-03-02 3',
    paint: '2026-03-05 1',
    lamps: '2026-03-06 1',
  });
});

test('links the tasks around a deleted group only if a delay moved them through its tasks', () => {
  const tasks = [
    task('wood', '2026-03-02', 1),
    task('kitchen', '2026-03-03', 2),
    task('tiles', '2026-03-03', 1, { parent: 'kitchen' }),
    task('sink', '2026-03-04', 1, { parent: 'kitchen' }),
    task('plants', '2026-03-02', 1, { parent: 'kitchen' }),
    ...['paint', 'lamps', 'garden'].map((id) => task(id, '2026-03-05', 1)),
  ];
  const before = plan(tasks, [
    ['wood', 'tiles'],
    ['tiles', 'sink'],
    ['sink', 'paint'],
    ['kitchen', 'lamps'],
    ['plants', 'garden'],
  ]);
  expect(deleteTask('kitchen')(before).ganttLinks).toEqual([createLink('wood', 'paint'), createLink('wood', 'lamps')]);
});

test('writes only changed records and keeps fields of newer versions', () => {
  const instant = { id: 'old', start: '2026-03-01T15:00:00.000Z', duration: 2, later: { x: 1 } };
  const stored = { ganttTasks: [instant], calendarEvents: [{ id: 'evt_1' }], theme: 'dark' };
  const added = changeStoredPlanning(stored, addTask(task('new', '2026-03-02', 1)));
  expect(added).toMatchObject({
    ...stored,
    ganttTasks: [instant, { id: 'new', start: '2026-03-02', end: '2026-03-03' }],
  });
  const moved = changeStoredPlanning(stored, moveTask('old', { days: 5 }));
  expect(moved.ganttTasks).toMatchObject([{ later: { x: 1 }, duration: 5 }]);
});

test.each([
  ['2026-02-16', 'lunarNewYear'],
  ['2026-03-02', 'substitute'],
  ['2026-05-24', 'buddha'],
  ['2026-05-25', 'substitute'],
  ['2026-07-17', 'constitution'],
  ['2025-07-17', null],
  ['2026-08-17', 'substitute'],
  ['2026-09-25', 'harvest'],
  ['2025-10-08', 'substitute'],
  ['2025-05-06', 'substitute'],
  ['2026-06-08', null],
  ['2027-02-09', 'substitute'],
])('%s is the holiday %s', (day, name) => {
  expect(holidayOf(day)).toBe(name);
});

test('finds the first working day after holidays', () => {
  expect(nextWorkingDay('2025-10-03')).toBe('2025-10-10');
});
