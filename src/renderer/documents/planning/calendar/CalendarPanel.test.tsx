// @vitest-environment jsdom
import { act } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ProjectId } from '../../../../shared/ids.ts';
import { normalizeBoardPlanning } from '../../../../shared/pages/planning/boardPlanning.ts';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { BoardPlanningCalendarPage } from './CalendarPage.tsx';

// The dialog is replaced by a plain output of `startKey`, so the test can read the day that
// `addEvent` passes on.
vi.mock('./EventDialog.tsx', () => ({
  EventDialog: ({ form }: { form: { startKey: string } }) => <output>{form.startKey}</output>,
}));

test('adds an event to the visible month', async () => {
  // Only `Date` is faked. Real timers keep running for rendering and `act`.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 0, 20) });
  onTestFinished(() => void vi.useRealTimers());
  const { screen, close } = await openTestScreen(
    <BoardPlanningCalendarPage
      boardId={'a' as ProjectId}
      planning={normalizeBoardPlanning(undefined)}
      canEdit
      onPlanningChange={() => true}
      bar={(tools) => tools}
      onShowTask={() => {}}
    />,
  );
  // Joins the label and the text of a button, because icon buttons have only a label.
  const click = (label: string) =>
    act(async () =>
      [...screen.querySelectorAll('button')]
        .find((each) => `${each.ariaLabel ?? ''}${each.textContent}`.includes(label))
        ?.click(),
    );
  // Turning from January moves the chosen day from 2027-01-20 to 2027-02-01, which "Add event"
  // then uses.
  await click('nextMonth');
  await click('addEvent');
  expect(screen.querySelector('output')?.textContent).toBe('2027-02-01');
  close();
});
