// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { ShareDialog } from './ShareDialog.tsx';
import { openShareDialog, useShareDialog } from './shareDialogState.ts';

// Returns each key as its own text, so that the test needs no loaded translations.
vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key }) }));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('does not open again when a project that the account had lost is back', () => {
  openShareDialog({ kind: 'project', boardId: 'lost' });
  const root = createRoot(document.createElement('div'));
  // No folder lists the board, so the dialog must close itself. act flushes its effect before the
  // store is checked.
  act(() => root.render(<ShareDialog user={{ id: 'mina' } as never} />));
  expect(useShareDialog.getState().shown).toBeNull();
  act(() => root.unmount());
});
