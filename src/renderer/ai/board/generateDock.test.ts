import { expect, test, vi } from 'vitest';
import {
  addReference,
  changeSettings,
  claimDockFocus,
  closeDock,
  generateDock,
  openOrFocusDock,
  reusePromptInDock,
  withOwnReferences,
} from './generateDock.ts';

const offerReplacedText = vi.hoisted(() => vi.fn<(text: string, restore: () => void) => void>());
vi.mock('../kit/presets/offerReplacedText.ts', () => ({ offerReplacedText }));

test('reads the references of an earlier picture from its board', () => {
  const lamp = { assetId: 'lamp', label: 'Lamp', refPrompt: '' };
  reusePromptInDock({ references: [lamp, { ...lamp, boardId: 'pasted from' }] }, 'here');
  const { references } = generateDock.getState().settings;
  expect(references.map(({ boardId }) => boardId)).toEqual(['here', 'here']);
});

test('uses references only in their own project', () => {
  changeSettings({ references: [] });
  const referencesOn = (boardId: string) =>
    withOwnReferences(generateDock.getState().settings, boardId).references.map(({ assetId }) => assetId);
  addReference({ assetId: 'lamp', label: '', refPrompt: '', boardId: 'house' });
  expect([referencesOn('house'), referencesOn('office')]).toEqual([['lamp'], []]);
  addReference({ assetId: 'desk', label: '', refPrompt: '', boardId: 'office' });
  expect(referencesOn('office')).toEqual(['desk']);
});

test('offers to restore a typed prompt that an earlier one has replaced', () => {
  changeSettings({ prompt: 'A chair' });
  reusePromptInDock({ prompt: 'A lamp' }, 'here');
  expect(generateDock.getState().settings.prompt).toBe('A lamp');
  const [text, restore] = offerReplacedText.mock.lastCall ?? [];
  restore?.();
  expect([text, generateDock.getState().settings.prompt]).toEqual(['A chair', 'A chair']);
});

test('takes the focus when the dock is opened, but not when the next board shows it', () => {
  closeDock();
  openOrFocusDock();
  const [onThisBoard, onNextBoard] = [claimDockFocus(), claimDockFocus()];
  expect([onThisBoard, onNextBoard]).toEqual([true, false]);
  // The dock is still open.
  for (const use of [openOrFocusDock, () => reusePromptInDock({ prompt: 'A lamp' }, 'here')]) {
    use();
    expect([generateDock.getState().isOpen, claimDockFocus()]).toEqual([true, true]);
  }
});
