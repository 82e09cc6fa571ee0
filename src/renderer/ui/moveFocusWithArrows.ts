import type { KeyboardEvent } from 'react';

const STEPS: Readonly<Record<string, -1 | 1>> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

/** Moves the focus with the arrow keys through the elements of one role, and wraps around at the ends. */
export function moveFocusWithArrows(event: KeyboardEvent<HTMLElement>, role: 'tab' | 'menuitem'): void {
  const step = STEPS[event.key];
  if (!step) return;
  const things = [...event.currentTarget.querySelectorAll<HTMLElement>(`[role="${role}"]:not(:disabled)`)];
  const held = things.findIndex((thing) => thing.contains(document.activeElement));
  things.at((held + step) % things.length)?.focus();
  event.preventDefault();
}
