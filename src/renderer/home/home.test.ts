// @vitest-environment jsdom
import { expect, it } from 'vitest';
import type { BoardRecord, ProjectRecord } from '../../shared/board/records.ts';
import { listProjects } from '../project/projectItems.ts';
import { deadlineOf, timeAgo } from '../ui/timeAgo.ts';
import { windowOf } from '../ui/windowing.ts';
import { dayLabel, projectCardCounts } from './figures/cardFigures.ts';
import { upcomingItems } from './upcoming/upcomingItems.ts';

it('sorts and filters projects', () => {
  const board = (id: string, more: Partial<BoardRecord>): BoardRecord => ({ id, name: id, ...more });
  const folders: ProjectRecord[] = [
    {
      id: 'f1',
      name: '',
      boards: [board('b10', { updatedAt: '2026-01-02T00:00:00Z', starred: true }), board('b9', {})],
    },
    { id: 'f2', name: '', boards: [board('c', { updatedAt: Date.parse('2026-01-03T00:00:00Z') })] },
    { id: 'f3', name: '', boards: [board('d', { updatedAt: 1, documentsEditedAt: '2026-01-04T00:00:00Z' })] },
  ];
  const list = (place: Parameters<typeof listProjects>[1]['place'], order: 'edited' | 'name') =>
    listProjects(folders, { place, order, language: 'en' }).map(({ board: { id } }) => id);
  expect(list({ kind: 'all' }, 'edited')).toEqual(['d', 'c', 'b10', 'b9']);
  expect(list({ kind: 'folder', folderId: 'f1' }, 'name')).toEqual(['b9', 'b10']);
  expect(list({ kind: 'starred' }, 'edited')).toEqual(['b10']);
});

it('renders only the entries around the visible part', () => {
  const shape = { height: 90, gap: 10, minWidth: 90 };
  const at = (scrolled: number, count = 2_000) => windowOf(shape, { width: 390, height: 300, scrolled }, count);
  expect(at(0)).toEqual({ columns: 4, from: 0, to: 24, height: 49_990, offset: 0 });
  expect(at(10_000)).toMatchObject({ from: 388, to: 424, offset: 9_700 });
  // The list became shorter after the user had scrolled down.
  expect(at(10_000, 6)).toMatchObject({ from: 4, to: 6, offset: 100 });
  expect(at(0, 0)).toMatchObject({ from: 0, to: 0, height: 0 });
});

it('returns null for unknown counts', () => {
  expect(projectCardCounts({ docs: null, officeDocs: null, calendar: 2 }, 4)).toEqual({
    boards: 4,
    docs: null,
    sheets: null,
    slides: null,
    calendar: 2,
    gantt: null,
  });
  expect(projectCardCounts({ docs: 3, officeDocs: null, boards: 2 }, 4)).toMatchObject({ docs: 3, boards: 2 });
});

it.each([
  ['2026-03-05', 'ko', '3/05 (목)'],
  ['2026-12-25', 'en', '12/25 (Fri)'],
  ['2026-03-05', 'no language', '3/05'],
  ['2026-3-5', 'ko', ''],
])('formats the day %s in %s as "%s"', (day, language, label) => {
  expect(dayLabel(day, language)).toBe(label);
});

it.each([
  [20_000, 'just now'],
  [3 * 3_600_000, '3 hours ago'],
  [30 * 3_600_000, 'yesterday'],
  [40 * 3_600_000, '2 days ago'],
  [9 * 86_400_000, 'Jun 11'],
  [400 * 86_400_000, 'May 16, 2025'],
])('formats %i milliseconds ago as "%s"', (past, words) => {
  const now = new Date(2026, 5, 20, 12).getTime();
  expect(timeAgo(now - past, 'en', now)).toBe(words);
});

it('shows until when a link works on its last day', () => {
  const time = new Date(new Date().getFullYear(), 0, 5, 9, 30).toISOString();
  expect(deadlineOf(time, 'ko')).toBe('1월 5일 09:30');
});

it('lists the appointments of a day in the order of their times, after those that last all day', () => {
  const event = (title: string, start: string) => {
    const allDay = !start.includes('T');
    const moment = allDay ? start : new Date(start).toISOString();
    return { id: title, title, start: moment, end: null, allDay, status: 'planned', color: '' };
  };
  const calendarEvents = [
    event('Client', '2027-01-06T14:00'),
    event('Site visit', '2027-01-06T09:00'),
    event('Tiles arrive', '2027-01-06'),
  ];
  const project = { boardId: 'b', calendarEvents, ganttTasks: [], truncated: false, readOnly: false };
  expect(upcomingItems([project], '2027-01-05').map(({ title, time }) => `${title} ${time}`.trim())).toEqual([
    'Tiles arrive',
    'Site visit 09:00',
    'Client 14:00',
  ]);
});
