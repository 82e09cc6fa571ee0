import { describe, expect, it } from 'vitest';
import { cellBorderStyleText, followCells, parseBorderGrid, serializeBorderGrid, withBorders } from './cellGrids.ts';

describe('looks of table cells', () => {
  it('stand in one text, which is empty for ordinary lines', () => {
    const outer = withBorders(
      [],
      [
        [0, 0],
        [0, 1],
        [1, 0],
        [1, 1],
      ],
      'outer',
    );
    expect(serializeBorderGrid(outer)).toBe('[["t--t","tt--"],["--tt","-tt-"]]');
    const plain = withBorders(
      outer,
      [
        [0, 0],
        [0, 1],
        [1, 0],
        [1, 1],
      ],
      'default',
    );
    expect(serializeBorderGrid(plain)).toBe('');
    expect(parseBorderGrid('[["t--t","wrong"],5]')).toEqual([['t--t', null], []]);
    expect(parseBorderGrid('no json')).toEqual([]);
  });

  it('hide lines on paper, and show them faintly to whoever writes', () => {
    expect(cellBorderStyleText('n---', false)).toBe('border-top-style: none');
    expect(cellBorderStyleText('n---', true)).toContain('dashed');
    expect(cellBorderStyleText(null, true)).toBe('');
  });

  it.each([
    [
      'a row above',
      [
        ['a', 'b'],
        ['c', 'd'],
      ],
      [
        ['', ''],
        ['a', 'b'],
        ['c', 'd'],
      ],
      [[], ['A', null], [null, 'D']],
    ],
    [
      'the first row gone',
      [
        ['a', 'b'],
        ['c', 'd'],
      ],
      [['c', 'd']],
      [[null, 'D']],
    ],
    [
      'a column between',
      [
        ['a', 'b'],
        ['c', 'd'],
      ],
      [
        ['a', '', 'b'],
        ['c', '', 'd'],
      ],
      [
        ['A', null, null],
        [null, null, 'D'],
      ],
    ],
    [
      'the first column gone',
      [
        ['a', 'b'],
        ['c', 'd'],
      ],
      [['b'], ['d']],
      [[null], ['D']],
    ],
    [
      'other words',
      [
        ['a', 'b'],
        ['c', 'd'],
      ],
      [
        ['x', 'b'],
        ['c', 'd'],
      ],
      [['A'], [null, 'D']],
    ],
  ])('go with their cells: %s', (_case, before, after, expected) => {
    expect(followCells([['A'], [null, 'D']], before, after)).toEqual(expected);
  });
});
