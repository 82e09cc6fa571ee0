import { expect, test } from 'vitest';
import type { BoardNode } from '../../../../../shared/board/model.ts';
import { collectOfficeLinkCandidates } from './officeLinkItems.tsx';

const fileId = (digit: string) => `office_${digit.repeat(24)}`;
const card = (digit: string, title: string, kind = 'hwpx', type = 'officeFileNode') =>
  ({ id: title, type, position: { x: 0, y: 0 }, data: { officeFileId: fileId(digit), title, kind } }) as BoardNode;

test('offers each Hangul document of a board once, in Korean order', () => {
  const nodes = [
    card('1', ' 하자 목록 '),
    card('2', '견적', 'hwp'),
    card('1', 'second card'),
    card('3', 'word', 'docx'),
    card('4', 'note', 'hwpx', 'noteNode'),
  ];
  expect(collectOfficeLinkCandidates(nodes)).toEqual([
    { fileId: fileId('2'), name: '견적', kind: 'hwp' },
    { fileId: fileId('1'), name: '하자 목록', kind: 'hwpx' },
  ]);
});
