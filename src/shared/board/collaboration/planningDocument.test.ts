/** Two people edit the same schedule while one of them is offline. `TEST_SEEDS=1000` tries more edits. */
import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { pickFrom, seededRandom } from '../../../../tests/support/seededRandom.ts';
import {
  changeStoredPlanning,
  normalizeBoardPlanning,
  type PlanningUpdate,
} from '../../pages/planning/boardPlanning.ts';
import { createLink } from '../../pages/planning/planningLinks.ts';
import { createQuickTask, type PlanningTask } from '../../pages/planning/planningTask.ts';
import { addTask, linkTasks, moveTask } from '../../pages/planning/taskEdits.ts';
import { taskDays } from '../../pages/planning/taskSchedule.ts';
import type { PlainRecord } from '../model.ts';
import { readPlanningLists, writePlanningEdit, writePlanningLists } from './planningDocument.ts';
import { joinPlanningLists, type VersionedList } from './planningVersions.ts';

const SEEDS = Number(process.env.TEST_SEEDS ?? 40);
const IDS = ['demolition', 'carpentry', 'furniture'] as const;
const KEYS = ['ganttTasks', 'ganttLinks'];

const task = (id: string, start: string, days: number): PlanningTask => ({
  ...createQuickTask({ text: id, start: new Date(`${start}T12:00`), days }),
  id,
});
const chain = {
  ganttTasks: [
    task('demolition', '2027-01-04', 5),
    task('carpentry', '2027-01-11', 3),
    task('furniture', '2027-01-14', 2),
  ],
  ganttLinks: [createLink('demolition', 'carpentry'), createLink('carpentry', 'furniture')],
};

function openPlanning(planning: object = chain) {
  const map = new Y.Doc().getMap('planning');
  const edit = (update: PlanningUpdate) => {
    const stored = Object.fromEntries(readPlanningLists(map).map(([key, { entries }]) => [key, entries]));
    writePlanningEdit(map, KEYS, changeStoredPlanning(stored as PlainRecord, update));
  };
  edit(() => normalizeBoardPlanning(planning));
  return { map, edit };
}

function copyOf({ map }: ReturnType<typeof openPlanning>) {
  const copy = openPlanning({});
  writePlanningLists(copy.map, readPlanningLists(map));
  return copy;
}

const tasksOf = (map: Y.Map<unknown>) => new Map(readPlanningLists(map)).get('ganttTasks');

/** Returns the tasks after both have received the edits of the other. */
function joinedTasks(own: ReturnType<typeof openPlanning>, other: ReturnType<typeof openPlanning>) {
  const [mine, theirs] = [own, other].map(({ map }) => tasksOf(map)) as [VersionedList, VersionedList];
  const joined = joinPlanningLists(mine, theirs);
  expect(joinPlanningLists(theirs, mine)).toEqual(joined);
  expect(joinPlanningLists(joined, mine), 'an older copy').toEqual(joined);
  return normalizeBoardPlanning({ ganttTasks: joined.entries }).ganttTasks;
}

const startsOf = (tasks: readonly PlanningTask[]) => Object.fromEntries(tasks.map(({ id, start }) => [id, start]));

test.each<[string, PlanningUpdate, PlanningUpdate, Record<string, string>]>([
  [
    'a longer task before it',
    moveTask('carpentry', { start: '2027-02-22' }),
    moveTask('demolition', { days: 9 }),
    { carpentry: '2027-02-22', furniture: '2027-02-25' },
  ],
  [
    'a shorter task before it',
    moveTask('carpentry', { start: '2027-02-22' }),
    moveTask('demolition', { days: 3 }),
    { carpentry: '2027-02-22' },
  ],
  [
    'a new dependency',
    moveTask('furniture', { start: '2027-02-22' }),
    (planning) => linkTasks('demolition', 'furniture')(moveTask('demolition', { days: 14 })(planning)),
    { furniture: '2027-02-22' },
  ],
])('keeps the start that a colleague has chosen in spite of %s', (_case, online, offline, expected) => {
  const jun = openPlanning();
  const sora = copyOf(jun);
  jun.edit(online);
  sora.edit(offline);
  expect(startsOf(joinedTasks(jun, sora))).toMatchObject(expected);
});

test('moves a whole phase with a task in it that a colleague has moved before', () => {
  const addPhase = addTask(task('phase', '2027-01-04', 1));
  const addTasks = [task('tiles', '2027-01-04', 5), task('paint', '2027-01-11', 3)].map((one) => addTask(one, 'phase'));
  const jun = openPlanning({});
  for (const update of [addPhase, ...addTasks, linkTasks('tiles', 'paint')]) jun.edit(update);
  const sora = copyOf(jun);
  jun.edit(moveTask('paint', { start: '2027-01-12' }));
  const mina = copyOf(sora);
  // The second edit is newer than that of Jun, even in the same millisecond.
  for (const start of ['2027-02-15', '2027-02-22']) sora.edit(moveTask('phase', { start }));
  expect(startsOf(joinedTasks(jun, sora))).toMatchObject({ tiles: '2027-02-22', paint: '2027-03-02' });
  // Only the first task moves, and the other one follows it.
  mina.edit(moveTask('tiles', { start: '2027-02-22' }));
  expect(startsOf(joinedTasks(jun, mina))).toMatchObject({ tiles: '2027-02-22', paint: '2027-01-12' });
});

test('lets a task follow its predecessor away from a start that somebody chose earlier', () => {
  const jun = openPlanning();
  jun.edit(moveTask('carpentry', { start: '2027-01-12' }));
  const sora = copyOf(jun);
  for (const days of [9, 12, 10]) sora.edit(moveTask('demolition', { days }));
  expect(startsOf(joinedTasks(jun, sora))).toMatchObject({ carpentry: '2027-01-14' });
});

test('keeps the start of one person and the duration of another', () => {
  for (let seed = 1; seed <= SEEDS; seed += 1) {
    const random = seededRandom(`planning ${seed}`);
    const jun = openPlanning();
    const sora = copyOf(jun);
    const id = pickFrom(IDS, random);
    const start = `2027-0${1 + Math.floor(random() * 9)}-15`;
    const days = 1 + Math.floor(random() * 30);
    const edits = [() => jun.edit(moveTask(id, { start })), () => sora.edit(moveTask(id, { days }))];
    for (const edit of random() < 0.5 ? edits : edits.toReversed()) edit();
    const tasks = joinedTasks(jun, sora);
    expect(taskDays(tasks.find((one) => one.id === id) as PlanningTask), `seed ${seed}`).toMatchObject({ start, days });
    for (const one of tasks) expect(one.end, `seed ${seed}`).toBe(taskDays(one).end);
  }
});
