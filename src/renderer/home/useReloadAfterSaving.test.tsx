// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { ProjectId } from '../../shared/ids.ts';
import { invalidateProjectFigures, refreshProjectFigures, useProjectFigures } from './figures/projectFigures.ts';
import { useUpcoming } from './upcoming/useUpcoming.ts';

const PROJECT = 'a' as ProjectId;
const { parts } = vi.hoisted(() => ({
  parts: { store: null as unknown, saving: null as unknown, people: null as unknown, read: null as unknown },
}));
vi.mock('../project/index.ts', () => ({
  projects: {
    get store() {
      return parts.store;
    },
  },
  openBoards: { all: () => [{ boardId: 'a', saving: parts.saving, people: parts.people }] },
}));
vi.mock('./figures/homeReads.ts', () => {
  const read = () => (parts.read as () => unknown)();
  return { readUpcomingPlanning: read, loadBoardListSummaries: read, readReviewOpenCounts: async () => ({ data: [] }) };
});
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let shown: unknown;
function Section({ useList }: { useList: () => unknown }) {
  shown = useList();
  return null;
}

it.each([
  ['upcoming list', () => useUpcoming(PROJECT)],
  ['next date on the card', () => useProjectFigures(PROJECT)],
])('reads the %s again when the schedule has been saved', async (_name, useList) => {
  const saving = createStore(() => ({ status: 'saving' }));
  const read = vi.fn(async () => ({ data: [] }));
  Object.assign(parts, { store: createStore(() => ({ projects: [], isOffline: false })), saving, read });
  const root = createRoot(document.body);
  await act(async () => root.render(<Section useList={useList} />));
  await vi.waitFor(() => expect(read).toHaveBeenCalled());
  const before = read.mock.calls.length;
  await act(async () => saving.setState({ status: 'saved' }));
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(before + 1));
  act(() => root.unmount());
});

it('reads the counts of the visible cards again when the user refreshes the list', async () => {
  const read = vi.fn(async () => ({ data: [] }));
  Object.assign(parts, { saving: createStore(() => ({ status: 'saved' })), read });
  invalidateProjectFigures();
  const root = createRoot(document.body);
  await act(async () => root.render(<Section useList={() => useProjectFigures(PROJECT)} />));
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1));
  refreshProjectFigures();
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(2));
  act(() => root.unmount());
});

it('reads the counts of a card again when a colleague has edited the project', async () => {
  const read = vi.fn(async () => ({ data: [] }));
  Object.assign(parts, { saving: createStore(() => ({ status: 'saved' })), read });
  invalidateProjectFigures();
  const root = createRoot(document.body);
  const show = (editedAt: number) =>
    act(async () => root.render(<Section useList={() => useProjectFigures(PROJECT, editedAt)} />));
  await show(1);
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1));
  await show(2);
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(2));
  act(() => root.unmount());
});

it('reads the counts after an edit although another card of the project replaces the first one', async () => {
  const read = vi.fn(async () => ({ data: [] }));
  Object.assign(parts, { saving: createStore(() => ({ status: 'saved' })), read });
  invalidateProjectFigures();
  const root = createRoot(document.body);
  const show = (layout: string, editedAt: number) =>
    act(async () => root.render(<Section key={layout} useList={() => useProjectFigures(PROJECT, editedAt)} />));
  await show('grid', 1);
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1));
  await show('grid', 2);
  await show('rows', 2);
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(2));
  act(() => root.unmount());
});

it('shows the saved schedule on the card although the answer from before saving arrives last', async () => {
  const saving = createStore(() => ({ status: 'saving' }));
  const answers: ((answer: unknown) => void)[] = [];
  const read = () => new Promise((resolve) => answers.push(resolve));
  Object.assign(parts, { saving, read });
  invalidateProjectFigures();
  const root = createRoot(document.body);
  await act(async () => root.render(<Section useList={() => useProjectFigures(PROJECT)} />));
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  await act(async () => saving.setState({ status: 'saved' }));
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  await act(async () => answers[1]?.({ data: [{ boardId: PROJECT, calendar: 2 }] }));
  await act(async () => answers[0]?.({ data: [{ boardId: PROJECT, calendar: 1 }] }));
  expect(shown).toMatchObject({ calendar: 2 });
  act(() => root.unmount());
});

it('reads the list again a moment after a shared board was saved, because the server updates its lists later', async () => {
  vi.useFakeTimers();
  const saving = createStore(() => ({ status: 'saving' }));
  const read = vi.fn(async () => ({ data: [] }));
  Object.assign(parts, { saving, read, people: {} });
  const root = createRoot(document.body);
  await act(async () => root.render(<Section useList={() => useUpcoming(PROJECT)} />));
  await act(() => vi.advanceTimersByTimeAsync(5_000));
  await act(async () => saving.setState({ status: 'saved' }));
  read.mockClear();
  await act(() => vi.advanceTimersByTimeAsync(2_000));
  expect(read).toHaveBeenCalledOnce();
  act(() => root.unmount());
  vi.useRealTimers();
});
