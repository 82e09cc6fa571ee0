// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { type ConceptBrief, readConceptBrief, settingsOf } from '../brief/conceptBrief.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';
import { RoomStep } from './RoomStep.tsx';

// Without this flag, React warns that the environment doesn't support act().
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('keeps the furniture in place while a larger size is typed', async () => {
  // jsdom has neither matchMedia nor ResizeObserver, which the Mantine components need, so both
  // get stubs that do nothing.
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  );
  const sofa = { id: 'sofa', kind: 'sofa', x: 4, z: 3, widthMm: 2000, depthMm: 900, heightMm: 800 };
  const dimensions = { widthM: 12, depthM: 8, heightM: 3 };
  let brief = readConceptBrief({ dimensions, furnitureMockups: [sofa] });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const show = () =>
    act(async () => {
      // Sends each change through settingsOf and readConceptBrief, so the next render gets a brief
      // that has been written out and read again. The variable alone doesn't render anything, so
      // show() has to follow each input.
      const change = (changes: Partial<ConceptBrief>) => {
        brief = readConceptBrief(settingsOf({ ...brief, ...changes }));
      };
      const editor = { brief, change, current: () => brief, selection: null, select() {} } as unknown as ConceptEditor;
      root.render(
        <MantineProvider>
          <RoomStep editor={editor} />
        </MantineProvider>,
      );
    });
  await show();
  // The field shows millimeters, so the room width of 12 m is found as 12000.
  const field = [...document.querySelectorAll('input')].find(({ value }) => value === '12000') as HTMLInputElement;
  // At 1800 the room is 1.8 m wide, too narrow for a sofa at x 4. The second text must bring the
  // sofa back to its old place.
  for (const text of ['1800', '18000']) {
    // React tracks the value set on the input itself and would ignore an event without a
    // difference. The setter of the prototype bypasses that tracking.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
    act(() => void field.dispatchEvent(new Event('input', { bubbles: true })));
    await show();
  }
  expect(brief.dimensions.widthM).toBe(18);
  expect(brief.furnitureMockups).toMatchObject([{ x: 4, z: 3 }]);
  act(() => root.unmount());
});
