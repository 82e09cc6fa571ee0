import { useEffect, useState } from 'react';
import { createStore, useStore } from 'zustand';
import { useIsPhone } from '../../ui/index.ts';

const openForms = createStore(() => ({ count: 0 }));
const count = (change: 1 | -1) => openForms.setState((state) => ({ count: state.count + change }));

/**
 * Returns whether to show the layout for phones. It doesn't change while a form is open or has text: the other layout would not
 * show that form, and its text would be lost.
 */
export function useIsPhoneSchedule(): boolean {
  const isNarrow = useIsPhone();
  const hasForm = useStore(openForms, (state) => state.count > 0);
  const [isPhone, setPhone] = useState(isNarrow);
  if (!hasForm && isPhone !== isNarrow) setPhone(isNarrow);
  return isPhone;
}

export const hasOpenForm = () => openForms.getState().count > 0;

/** Keeps the layout of the schedule while the calling component has unsaved text. */
export function useKeptLayout(hasText = true): void {
  useEffect(() => {
    if (!hasText) return;
    count(1);
    return () => count(-1);
  }, [hasText]);
}
