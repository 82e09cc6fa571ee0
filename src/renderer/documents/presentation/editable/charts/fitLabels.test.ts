import { expect, test } from 'vitest';
import { fitLabels } from './fitLabels.ts';

test.each([
  ['fit', 100, ['Oak floor', 'Tiles'], { texts: ['Oak floor', 'Tiles'], angle: 0, interval: 1 }],
  ['have to be wrapped', 40, ['Oak floor', 'Tiles'], { texts: ['Oak\nfloor', 'Tiles'], angle: 0, interval: 1 }],
  ['have a word that is too long', 30, ['Engineered'], { texts: ['Engineered'], angle: -45, interval: 1 }],
  ['are very many', 5, ['2026-01-01', '2026-01-02'], { angle: -45, interval: 4 }],
])('labels that %s', (_case, room, labels, fitted) => {
  expect(fitLabels(labels, room, { size: 10 })).toMatchObject(fitted);
});
