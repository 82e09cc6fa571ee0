import { expect, test } from 'vitest';
import { settingsOnBoard } from './settingsOnBoard.ts';

test('reads the images of a pasted result through its new board if the user cannot open the old one', () => {
  const settings = {
    surfaces: [{ material: { assetId: 'oak', boardId: 'private' } }, { material: { assetId: 'tile', boardId: 'own' } }],
    reference: { assetId: 'photo', boardId: null },
  };
  expect(settingsOnBoard(settings, 'team', (boardId) => boardId === 'own')).toEqual({
    surfaces: [{ material: { assetId: 'oak', boardId: 'team' } }, { material: { assetId: 'tile', boardId: 'own' } }],
    reference: { assetId: 'photo', boardId: null },
  });
});
