// @vitest-environment jsdom
import { act, useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { planningGrid, weekStrip } from './planningDays.ts';
import { usePullToRefresh } from './pullToRefresh.tsx';
import { listSections, spaceEntries } from './spaces.ts';
import { createTapGuard } from './tapGuard.ts';
import { admitUploads } from './uploadAdmission.ts';

// Tells React that updates are wrapped in act here. Without it, React logs warnings.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Gives the hook a real element to listen on. React sets the ref before it runs the effect that
 * attaches the gesture.
 */
function List(wish: { enabled: boolean; onRefresh: () => unknown }) {
  const list = useRef<HTMLDivElement>(null);
  return (
    <div ref={list} id="list">
      {usePullToRefresh(list, wish)}
    </div>
  );
}

it('reloads the list only if it was pulled far enough', async () => {
  // Stays pending until the test resolves it, so that the refreshing state can be checked in
  // between.
  const reading = Promise.withResolvers<void>();
  const refresh = vi.fn(() => reading.promise);
  const root = createRoot(document.body);
  const show = (enabled: boolean) => act(() => root.render(<List enabled={enabled} onRefresh={refresh} />));
  const sign = () => document.querySelector('.mobile-pull');
  const touch = (type: string, clientY: number) =>
    act(async () => {
      // A plain event is enough, because the gesture uses only its type, its touches and
      // preventDefault.
      const event = new Event(type, { cancelable: true });
      document.querySelector('#list')?.dispatchEvent(Object.assign(event, { touches: [{ clientY }] }));
    });

  await show(false);
  expect(sign()).toBeNull();
  await show(true);
  await touch('touchstart', 0);
  // The list moves half as far as the finger, so 60 gives 30, which is below the 64 needed to
  // reload.
  await touch('touchmove', 60);
  expect(sign()?.className).toBe('mobile-pull is-pulling');
  await touch('touchend', 60);
  expect(refresh).not.toHaveBeenCalled();

  await touch('touchstart', 0);
  // Here 200 gives 100, which is past 64 and still under the longest pull of 112.
  await touch('touchmove', 200);
  await touch('touchend', 200);
  expect(refresh).toHaveBeenCalledOnce();
  expect([sign()?.className, sign()?.getAttribute('role')]).toEqual(['mobile-pull is-ready is-refreshing', 'status']);
  // The gesture becomes idle again only when the promise from onRefresh has settled.
  await act(async () => reading.resolve());
  expect([sign()?.className, sign()?.getAttribute('aria-hidden')]).toEqual(['mobile-pull', 'true']);
  act(() => root.unmount());
});

it('ignores the tap that opened the view', () => {
  let now = 0;
  const { guard, fingerLifted } = createTapGuard(() => now);
  const press = vi.fn();
  // The guard would open at 400. Lifting the finger at 100 moves that forward to 160, so the tap
  // at 100 is still ignored and the one at 200 gets through.
  guard(press)();
  now = 100;
  fingerLifted();
  guard(press)();
  expect(press).not.toHaveBeenCalled();
  now = 200;
  guard(press)('row');
  expect(press).toHaveBeenCalledWith('row');
});

// The days since Monday are added to the wanted ones: a Sunday has 6 before it, so 24 gives 30
// cells. On a Monday, 100 is cut to 24, and 0 falls back to 14. Months count from 0, so 11 is
// December.
it.each([
  ['a Sunday', new Date(2026, 11, 27), 24, '2026-12-21', 30],
  ['a Monday', new Date(2026, 11, 28), 100, '2026-12-28', 24],
  ['no number of days', new Date(2026, 11, 28), 0, '2026-12-28', 14],
])('shows the days from Monday for %s', (_case, today, days, from, length) => {
  const { cells, range } = planningGrid(today, days);
  expect([range.from, cells.length, cells.find((cell) => cell.today)?.day]).toEqual([from, length, today.getDate()]);
  expect(weekStrip(new Map([[from, 2]]), today).map(({ count }) => count)).toEqual([2, 0, 0, 0, 0, 0, 0]);
});

it('lists own projects, then each team, then shared projects', () => {
  const team = { kind: 'team', organizationId: 'o', organizationName: 'Studio' };
  // Both team rows have the same organizationId, so they share one section.
  const sections = listSections([{ kind: 'shared' }, team, { kind: 'own' }, team]);
  expect(sections.map(({ key, name, rows }) => [key, name, rows.length])).toEqual([
    ['personal', '', 1],
    ['team:o', 'Studio', 2],
    ['shared', '', 1],
  ]);
  const spaces = spaceEntries([team, team], { personal: true, teams: true });
  expect(spaces.map(({ key, name }) => [key, name])).toEqual([
    ['personal', ''],
    ['team:o', 'Studio'],
  ]);
});

it('accepts the files that a project supports, and counts the others', () => {
  const file = new Blob();
  const items = [
    { id: 'photo', kind: 'image', type: 'image/jpeg', size: 1, file },
    { id: 'done', kind: 'image', type: 'image/jpeg', size: 1, file },
    { id: 'huge', kind: 'image', type: 'image/jpeg', size: 2 ** 40, file },
    { id: 'refused', kind: 'image', type: 'image/jpeg', size: 0, skipped: 'too_large' },
    { id: 'lost', kind: 'image', type: 'image/jpeg', size: 1 },
    { id: 'film', kind: 'video', type: 'VIDEO/MP4', size: 1, file },
  ];
  const admitted = (targetKind: string) => {
    const { ready, blocked } = admitUploads(items, { excluded: new Set(['done']), targetKind });
    return [ready.map(({ id }) => id), blocked];
  };
  // The film counts as unsupported along with the item that has no file. The excluded item passes
  // the check, so it is neither ready nor blocked.
  expect(admitted('owned')).toEqual([['photo'], { too_large: 2, not_supported: 2 }]);
  // A team takes MP4 videos, and the type is compared in lower case, so the film is ready here.
  expect(admitted('team')).toEqual([['photo', 'film'], { too_large: 2, not_supported: 1 }]);
});
