/** Persists an open form, so that a crash, a restart or the back button of the mouse doesn't lose what was typed there. */
import { useEffect, useLayoutEffect, useState } from 'react';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import { useDebouncedSave } from '../../platform/drafts/useDebouncedSave.ts';

const SAVE_DELAY_MS = 600;
const forms = createDrafts('schedule-form');

/** Another window can have the same form open. Its texts must neither appear here nor be removed by this one. */
async function openDraft(id: string) {
  let [ownId, windows] = [id, 1];
  while (await forms.isHeld(ownId)) {
    windows += 1;
    ownId = `${id} ${windows}`;
  }
  return { ...forms.of(ownId), release: forms.hold(ownId) };
}

/**
 * Calls `restore` if the program was closed or the page was left while the form with this id was open. Only texts, numbers
 * and checkboxes that the user has changed are restored, because others may have edited the rest since.
 */
export function useFormDraft<Form extends object>(
  id: string,
  form: Form,
  restore: (changed: Partial<Form>) => void,
): void {
  const [opened] = useState(form);
  const [opening] = useState(() => openDraft(id));
  const [address] = useState(location.hash);
  const scheduleSave = useDebouncedSave(id, SAVE_DELAY_MS);

  // biome-ignore lint/correctness/useExhaustiveDependencies: reads the draft once
  useEffect(() => {
    const read = async () => (await opening).read();
    void read().then((saved) => {
      const isValid = ([field, value]: [string, unknown]) =>
        typeof value !== 'object' && typeof value === typeof opened[field as keyof Form];
      const changed = Object.entries(recordOf(saved)).filter(isValid);
      if (changed.length > 0) restore(Object.fromEntries(changed) as Partial<Form>);
    });
    return () => void opening.then(({ release }) => release());
  }, [opening]);

  useEffect(() => {
    if (form === opened) return;
    const changed = Object.entries(form).filter(([field, value]) => value !== opened[field as keyof Form]);
    scheduleSave(async () => (await opening).write(Object.fromEntries(changed)));
  }, [form, opened, opening, scheduleSave]);

  // On the same page, the user has saved or canceled the form. This runs before the cleanup of `useDebouncedSave`, which
  // removes the draft at once.
  useLayoutEffect(
    () => () => {
      if (location.hash === address) scheduleSave(async () => (await opening).remove());
    },
    [opening, address, scheduleSave],
  );
}
