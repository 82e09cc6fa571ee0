import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { shownNodeTitle } from './nodeDisplayTitle.ts';

vi.mock('../../locales/index.ts', () => ({ textOf: (key: string) => key }));

test.each([
  ['a document without a title', { label: 'Untitled' }, 'canvas:planning.untitled'],
  ['a document with a title', { label: '마감 일정' }, '마감 일정'],
  ['a picture with the label of its tool', { label: '결과', modelLabel: 'Sketch' }, 'Sketch'],
])('names %s in the language of the user', (_, data, expected) => {
  expect(shownNodeTitle({ type: 'noteNode', data } as unknown as BoardNode)).toBe(expected);
});
