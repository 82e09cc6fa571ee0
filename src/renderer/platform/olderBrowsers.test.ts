// @vitest-environment jsdom
import { afterEach, expect, it, vi } from 'vitest';
import { visibleCharacters } from '../../shared/records/texts.ts';

afterEach(() => vi.unstubAllGlobals());

it('adds the functions with which a board finds words and compares selections', async () => {
  vi.stubGlobal('Intl', {});
  Reflect.deleteProperty(Set.prototype, 'isSubsetOf');
  await import('./olderBrowsers.ts');

  expect(new Set(['a']).isSubsetOf(new Set(['a', 'b']))).toBe(true);
  expect(new Set(['a', 'c']).isSubsetOf(new Set(['a', 'b']))).toBe(false);
  const words = new Intl.Segmenter(undefined, { granularity: 'word' }).segment('참나무 마루, 2층');
  const wordAt = (index: number) => words.containing(index);
  expect(wordAt(5)).toMatchObject({ segment: '마루', index: 4, isWordLike: true });
  expect(wordAt(6)).toMatchObject({ isWordLike: false });
  expect(wordAt(10)).toBeUndefined();
  expect(visibleCharacters('방 1')).toEqual(['방', ' ', '1']);
});
