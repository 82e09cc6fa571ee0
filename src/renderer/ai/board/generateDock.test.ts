/*
 * Checks how the dock store keeps prompts and references apart by project, restores replaced
 * prompts, matches a selected picture to an input and hands out the focus. All tests share one
 * store that isn't reset, so settings and the open project carry over, and a test sets the values
 * that it relies on. The mock of `offerReplacedText` records each offer, and calling its second
 * argument plays the user who restores the text.
 */
import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import {
  addReference,
  changeSettings,
  claimDockFocus,
  closeDock,
  generateDock,
  openDraftOf,
  openOrFocusDock,
  quickGenerateSlotsForSelection,
  reusePromptInDock,
  withOwnReferences,
} from './generateDock.ts';

const offerReplacedText = vi.hoisted(() => vi.fn<(text: string, restore: () => void) => void>());
vi.mock('../kit/presets/offerReplacedText.ts', () => ({ offerReplacedText }));

test('reads the references of an earlier picture from its board', () => {
  const lamp = { assetId: 'lamp', label: 'Lamp', refPrompt: '' };
  // The second reference already names another board, which must be overwritten as well.
  reusePromptInDock({ references: [lamp, { ...lamp, boardId: 'pasted from' }] }, 'here');
  const { references } = generateDock.getState().settings;
  expect(references.map(({ boardId }) => boardId)).toEqual(['here', 'here']);
});

test('uses references only in their own project', () => {
  // Removes the references that the previous test has left in the store.
  changeSettings({ references: [] });
  const referencesOn = (boardId: string) =>
    withOwnReferences(generateDock.getState().settings, boardId).references.map(({ assetId }) => assetId);
  addReference({ assetId: 'lamp', label: '', refPrompt: '', boardId: 'house' });
  expect([referencesOn('house'), referencesOn('office')]).toEqual([['lamp'], []]);
  // Adding a reference keeps only those of its own project, so the lamp of 'house' leaves the
  // settings here.
  addReference({ assetId: 'desk', label: '', refPrompt: '', boardId: 'office' });
  expect(referencesOn('office')).toEqual(['desk']);
});

test('keeps the prompt of each project, also if an earlier one is restored later', () => {
  // Reading a prompt also opens its project, so the order of the calls in the arrays below
  // matters.
  const promptOn = (boardId: string) => {
    openDraftOf(boardId);
    return generateDock.getState().settings.prompt;
  };
  // No project has been opened yet, so 'house' takes over the current settings instead of an empty
  // prompt.
  openDraftOf('house');
  changeSettings({ prompt: 'A bath' });
  reusePromptInDock({ prompt: 'A lamp' }, 'house');
  expect(promptOn('office')).toBe('');
  changeSettings({ prompt: 'A desk' });
  expect([promptOn('house'), promptOn('office')]).toEqual(['A lamp', 'A desk']);
  // 'office' was opened last, so restoring the prompt of 'house' must write to its draft and leave
  // the open prompt alone.
  offerReplacedText.mock.lastCall?.[1]();
  expect([promptOn('office'), promptOn('house')]).toEqual(['A desk', 'A bath']);
});

test.each([
  ['another picture', ['lamp'], ['end']],
  ['the start frame', ['sofa'], null],
  ['a copy of the start frame', ['copy'], null],
  ['a picture that is already used', ['desk'], null],
  ['a text', ['note'], null],
  ['two pictures', ['lamp', 'rug'], null],
])('fills an input with the selected picture: %s', (_, ids, slots) => {
  // The asset id defaults to the node id. Only the copy differs: it is a node of its own that
  // shows the asset 'sofa'.
  const picture = (id: string, assetId = id) => ({ id, type: 'mediaNode', data: { assetId } }) as unknown as BoardNode;
  const nodes = [...['sofa', 'lamp', 'desk', 'rug'].map((id) => picture(id)), picture('copy', 'sofa')];
  const note = { id: 'note', type: 'textNode', data: {} } as BoardNode;
  const selected = [...nodes, note].filter(({ id }) => ids.includes(id));
  // The sofa is the start frame and the desk is in another input, which leaves the lamp and the
  // rug as pictures that can fill the end frame.
  const inputs = { open: ['end'], start: picture('sofa'), taken: ['desk'] } as const;
  expect(quickGenerateSlotsForSelection(selected, inputs)?.slots ?? null).toEqual(slots);
});

test('offers to restore a typed prompt that an earlier one has replaced', () => {
  changeSettings({ prompt: 'A chair' });
  reusePromptInDock({ prompt: 'A lamp' }, 'here');
  expect(generateDock.getState().settings.prompt).toBe('A lamp');
  // The project hasn't changed since the offer, so restoring puts the earlier settings straight
  // back into the dock.
  const [text, restore] = offerReplacedText.mock.lastCall ?? [];
  restore?.();
  expect([text, generateDock.getState().settings.prompt]).toEqual(['A chair', 'A chair']);
});

test('takes the focus when the dock is opened, but not when the next board shows it', () => {
  closeDock();
  openOrFocusDock();
  // The first claim uses up the request for focus, so the second one finds nothing.
  const [onThisBoard, onNextBoard] = [claimDockFocus(), claimDockFocus()];
  expect([onThisBoard, onNextBoard]).toEqual([true, false]);
  // The dock is still open.
  for (const use of [openOrFocusDock, () => reusePromptInDock({ prompt: 'A lamp' }, 'here')]) {
    // The selected tool is 'create', so the shortcut asks for the focus instead of closing the
    // dock. The claim below clears the request, so the second round has to raise it again.
    use();
    expect([generateDock.getState().isOpen, claimDockFocus()]).toEqual([true, true]);
  }
});
