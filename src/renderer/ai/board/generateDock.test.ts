import { expect, test } from 'vitest';
import { generateDock, reusePromptInDock } from './generateDock.ts';

test('reads the references of an earlier picture from its board', () => {
  const lamp = { assetId: 'lamp', label: 'Lamp', refPrompt: '' };
  reusePromptInDock({ references: [lamp, { ...lamp, boardId: 'pasted from' }] }, 'here');
  const { references } = generateDock.getState().settings;
  expect(references.map(({ boardId }) => boardId)).toEqual(['here', 'here']);
});
