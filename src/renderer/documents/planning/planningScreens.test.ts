import { expect, test, vi } from 'vitest';
import { normalizeBoardPlanning } from '../../../shared/pages/planning/boardPlanning.ts';
import { calendarEventForm, normalizeCalendarEvent } from '../../../shared/pages/planning/calendarEvent.ts';
import { createQuickTask, type PlanningTask } from '../../../shared/pages/planning/planningTask.ts';
import { saveEvent } from './calendar/eventEdits.ts';
import { eventDays, eventsOnDay, milestoneCalendarEntries, weekSegments } from './calendar/monthEntries.ts';
import { chartRange, chartRows, chartScale } from './chart/chartLayout.ts';
import { buildGanttPdfSheet, formatGanttPeriod, renderGanttGrid } from './chart/ganttPdfExport.ts';
import { formatDayRange } from './dayLabels.ts';

const day = (key: string) => new Date(`${key}T00:00`);
const task = (id: string, more: Partial<PlanningTask> = {}): PlanningTask => ({
  ...createQuickTask({ text: id, start: day('2026-03-02'), days: 2 }),
  id,
  ...more,
});

test.each([
  ['2026-01-05', '2026-02-04', '1월 5일 ~ 2월 3일', 'Jan 5 – Feb 3'],
  ['2026-01-05', '2026-01-05', '1월 5일 ~ 1월 5일', 'Jan 5 – Jan 5'],
  ['2025-12-30', '2026-01-01', '12월 30일 ~ 12월 31일', 'Dec 30 – Dec 31'],
  ['2025-12-29', '2026-01-05', '2025년 12월 29일 ~ 2026년 1월 4일', 'Dec 29, 2025 – Jan 4, 2026'],
])('the period from %s until before %s', (start, end, korean, english) => {
  expect(formatGanttPeriod(day(start), day(end))).toBe(korean);
  expect(formatGanttPeriod(day(start), day(end), { language: 'en' })).toBe(english);
});

test('the grid has a strong line at the start of each month, but none at the left edge', () => {
  const cells = (...places: number[]) => places.map((x) => ({ x, width: 10, label: '' }));
  const grid = renderGanttGrid({ top: cells(0, 20.001), bottom: cells(0, 10, 20), shading: [{ x: 5, width: 5 }] });
  expect(grid.match(/class="[^"]+"/g)).toEqual([
    'class="gp-grid"',
    'class="gp-shade"',
    'class="gp-line"',
    'class="gp-line gp-line-strong"',
  ]);
});

test('rejects charts without tasks and charts with too many', async () => {
  const t = () => '';
  expect(await buildGanttPdfSheet({ tasks: [], t })).toMatchObject({ ok: false, error: 'gantt_empty' });
  const tasks = Array.from({ length: 1_001 }, (_, index) => task(`t${index}`));
  expect(await buildGanttPdfSheet({ tasks, t })).toEqual({ ok: false, error: 'gantt_too_many_rows', max: 1_000 });
});

test.each([
  [60, [60]],
  [61, [31, 30]],
  [150, [50, 50, 50]],
])('prints a chart with %i tasks on pages with %o tasks', async (count, expected) => {
  const tasks = Array.from({ length: count }, (_, index) => task(`t${index}`, { text: `Task ${index}` }));
  vi.stubGlobal('document', { styleSheets: [] });
  const sheet = await buildGanttPdfSheet({ tasks, t: () => '' });
  vi.unstubAllGlobals();
  const pages = sheet.ok ? sheet.html.split('<header').slice(1) : [];
  expect(pages.map((page) => page.match(/gp-row"/g)?.length)).toEqual(expected);
  expect(pages.join('').match(/>Task \d+</g)).toEqual(tasks.map(({ text }) => `>${text}<`));
});

test('prints long names of tasks completely', async () => {
  const text = '3층 공용 화장실 타일 시공 및 줄눈 마감 작업';
  vi.stubGlobal('document', { styleSheets: [] });
  const sheet = await buildGanttPdfSheet({ tasks: [task('a', { text })], t: () => '' });
  vi.unstubAllGlobals();
  const [, width] = /gp-labels\{flex:none;width:(\d+)px/.exec(sheet.ok ? sheet.html : '') ?? [];
  expect(Number(width)).toBeGreaterThan(380);
});

test('prints no bar outside the chart if a year is mistyped', async () => {
  const tasks = ['0026-03-02', '2026-03-02', '2126-03-02'].map((start) => task(start, { start }));
  vi.stubGlobal('document', { styleSheets: [] });
  const sheet = await buildGanttPdfSheet({ tasks, t: () => '' });
  vi.unstubAllGlobals();
  const html = sheet.ok ? sheet.html : '';
  const [, chartWidth] = /gp-timeline\{position:relative;width:([\d.]+)px/.exec(html) ?? [];
  const bars = [...html.matchAll(/gp-bar-task" style="left:([-\d.]+)px;width:([-\d.]+)px/g)];
  expect(bars).toHaveLength(3);
  for (const [, left, width] of bars) {
    expect(Number(left)).toBeGreaterThanOrEqual(0);
    expect(Number(left) + Number(width)).toBeLessThanOrEqual(Number(chartWidth));
  }
});

test.each([
  ['2025-05-03', '2025-05-07', '5월 3–7일'],
  ['2025-05-30', '2025-06-02', '5/30–6/2'],
  ['2025-12-30', '2026-01-02', '2025/12/30–2026/1/2'],
])('the days from %s to %s', (first, last, label) => {
  expect(formatDayRange(first, last, 'ko')).toBe(label);
});

test('shows milestones on the calendar and skips those without a date', () => {
  const milestones = [{ id: 'a', type: 'milestone', text: 'Handover', start: '2026-03-02' } as const];
  expect(milestoneCalendarEntries([...milestones, { id: 'b', type: 'milestone' }, { id: 'c', type: 'task' }])).toEqual([
    {
      id: 'milestone:a',
      title: '◆ Handover',
      start: '2026-03-02',
      allDay: true,
      editable: false,
      className: 'board-planning-event--milestone',
      extendedProps: { milestone: true },
    },
  ]);
});

test('an event until midnight does not cover the next day, and overlapping events get separate lanes', () => {
  const party = { start: day('2026-03-03').toISOString(), end: day('2026-03-04').toISOString(), allDay: false };
  expect(eventDays(normalizeCalendarEvent(party))).toEqual({ first: '2026-03-03', last: '2026-03-03' });
  const entry = (id: string, first: string, last: string) => ({
    id,
    title: id,
    first,
    last,
    color: '',
    time: '',
    editable: true,
  });
  const week = weekSegments(
    [
      entry('a', '2026-02-27', '2026-03-02'),
      entry('b', '2026-03-02', '2026-03-03'),
      entry('c', '2026-03-03', '2026-03-20'),
    ],
    '2026-03-01',
  );
  expect(week.map(({ column, span, lane, endsHere }) => [column, span, lane, endsHere])).toEqual([
    [0, 2, 0, true],
    [1, 2, 1, true],
    [2, 5, 0, false],
  ]);
});

test('lists the events of a day in the order of their times', () => {
  const event = (title: string, start: string) =>
    normalizeCalendarEvent({ title, start: new Date(start).toISOString(), allDay: false });
  const events = [
    event('afternoon', '2026-03-03T14:00'),
    event('morning', '2026-03-03T09:00'),
    event('tomorrow', '2026-03-04T08:00'),
    normalizeCalendarEvent({ title: 'whole day', start: '2026-03-03' }),
  ];
  expect(eventsOnDay(events, '2026-03-03').map(({ title }) => title)).toEqual(['whole day', 'morning', 'afternoon']);
});

test("every task has a row, even if two tasks are each other's parent", () => {
  const tasks = [
    task('a', { parent: 'b' }),
    task('b', { parent: 'a' }),
    task('c', { open: false }),
    task('d', { parent: 'c', progress: 50 }),
  ];
  expect(chartRows(tasks).map(({ task: { id }, level, progress }) => [id, level, progress])).toEqual([
    ['c', 0, 50],
    ['a', 0, 0],
    ['b', 1, 0],
  ]);
});

test('shows thousands of long tasks below thousands of nested groups', () => {
  const nested = Array.from({ length: 9000 }, (_, level) => task(`level ${level}`, { parent: `level ${level - 1}` }));
  const long = Array.from({ length: 3000 }, (_, index) =>
    task(`long ${index}`, { parent: 'level 20', duration: 36_000, progress: index < 1500 ? 100 : 0 }),
  );
  const { ganttTasks } = normalizeBoardPlanning({ ganttTasks: [...nested, ...long] });
  const rows = chartRows(ganttTasks);
  expect([rows.length, rows[0]?.progress, rows[8999]?.level]).toEqual([12_000, 50, 8999]);
});

test.each([
  ['0026-03-05', { start: '2012-06-26', end: '2026-03-20' }],
  ['2126-03-05', { start: '2026-02-26', end: '2039-11-12' }],
  ['9999-12-31', { start: '2026-02-26', end: '2039-11-12' }],
])('a task in the mistyped year %s does not make the chart endless', (mistyped, expected) => {
  const tasks = [mistyped, '2026-03-05'].map((day) =>
    createQuickTask({ text: '', start: new Date(`${day}T12:00`), days: 1 }),
  );
  expect(chartRange(tasks, 100, new Date('2026-03-05T12:00'))).toEqual(expected);
});

test.each([
  ['2026-01-26', 14, ['2026년 1월', '2026년 2월'], ['1/26', '2/2']],
  ['2026-01-28', 14, ['1월', '2026년 2월'], ['1/28', '2/2']],
  ['2026-01-31', 14, ['', '2026년 2월'], ['1/31', '2/2']],
  ['2025-12-28', 5, ['', '2026년'], ['', '1월']],
])('the scale from %s with %d pixels per day has no labels that are cut', (start, dayWidth, months, weeks) => {
  const { top, bottom } = chartScale({ start, end: '2026-02-20' }, dayWidth, 'ko');
  expect([top, bottom].map((line) => line.slice(0, 2).map(({ label }) => label))).toEqual([months, weeks]);
});

test.each([
  [0.9, 'ko', '1월 2월 3월 4월 5월 6월 7월 8월 9월 10월 11월 12월'],
  [0.7, 'ko', '1 2 3 4 5 6 7 8 9 10 11 12'],
  [0.5, 'ko', '1 2 3 4 5 6 7 8 9 10 11 12'],
  [0.7, 'en', 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'],
])('at %d pixels per day (%s), all months of the scale have a label', (dayWidth, language, labels) => {
  const { bottom } = chartScale({ start: '2026-01-01', end: '2027-01-01' }, dayWidth, language);
  expect(bottom.map(({ label }) => label).join(' ')).toBe(labels);
});

test.each([
  [
    'keeps what others have changed',
    { title: 'Site visit' },
    { title: 'Site visit', start: '2026-03-09', end: '2026-03-11' },
  ],
  [
    'changes the start and the end together',
    { endKey: '2026-03-05' },
    { title: 'Visit', start: '2026-03-02', end: '2026-03-06' },
  ],
])('saving an event %s since its form was opened', (_, edits, expected) => {
  const event = normalizeCalendarEvent({ id: 'visit', title: 'Visit', start: '2026-03-02', end: '2026-03-03' });
  const before = calendarEventForm(event);
  const moved = { ...event, start: '2026-03-09', end: '2026-03-11' };
  const save = saveEvent({ ...before, ...edits }, before);
  const { calendarEvents } = save(normalizeBoardPlanning({ calendarEvents: [moved] }));
  expect(calendarEvents).toMatchObject([expected]);
});
