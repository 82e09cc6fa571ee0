/** Shows components in unit tests. Importing this file also adds what they need and jsdom lacks. */
import { MantineProvider } from '@mantine/core';
import { act, createElement, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { vi } from 'vitest';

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

export async function openTestScreen(content: ReactNode) {
  const screen = document.body.appendChild(document.createElement('div'));
  const root = createRoot(screen);
  await act(async () => root.render(createElement(MantineProvider, { env: 'test' }, content)));
  return { screen, close: () => act(() => root.unmount()) };
}

export function typeInto(field: HTMLInputElement, text: string): Promise<void> {
  return act(async () => {
    // React ignores changes that are made with its own setter.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
}
