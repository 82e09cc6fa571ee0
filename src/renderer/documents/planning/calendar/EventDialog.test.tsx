// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { calendarEventForm } from '../../../../shared/pages/planning/calendarEvent.ts';
import { EventDialog } from './EventDialog.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
);

test('keeps the shown end time when the user chooses another end date', () => {
  const form = { ...calendarEventForm({ start: '2026-03-05' }), allDay: false };
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() =>
    root.render(
      <MantineProvider env="test">
        <EventDialog form={form} isNew onSave={() => {}} onDelete={() => {}} onClose={() => {}} />
      </MantineProvider>,
    ),
  );
  const field = (name: string) => document.querySelector(`input[aria-label$="${name}"]`) as HTMLInputElement;
  const choose = (name: string, value: string) =>
    act(() => {
      // React ignores changes that are made with its own setter.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field(name), value);
      field(name).dispatchEvent(new InputEvent('input', { bubbles: true }));
    });
  choose('startTime', '22:00');
  expect(field('endTime').value).toBe('23:00');
  choose('endDate', '2026-03-06');
  expect([field('endDate').value, field('endTime').value]).toEqual(['2026-03-06', '23:00']);
  act(() => root.unmount());
});
