// @vitest-environment jsdom
import { IText } from 'fabric';
import { expect, test } from 'vitest';
import { withPrintedTexts } from './printedTexts.ts';

test('prints words in their own font, and underlines only those that are underlined', () => {
  const text = new IText('one two, Pretendard', { fontFamily: '"Malgun Gothic", sans-serif', underline: true });
  text.setSelectionStyles({ fontFamily: 'Arial, sans-serif', underline: false }, 0, 3);
  text.setSelectionStyles({ fontFamily: "'Pretendard', sans-serif" }, 9, 19);
  const [tag = '', ...words] = withPrintedTexts(text.toSVG()).match(/<t(?:ext|span) .*?>[^<]*/g) ?? [];
  expect(tag).toContain('font-family="&apos;Malgun Gothic&apos;, sans-serif"');
  expect(tag).not.toContain('text-decoration=');
  expect(words).toEqual([
    expect.stringMatching(/font-family: Arial, sans-serif; (?!.*text-decoration: underline).*>one$/),
    expect.stringMatching(/text-decoration: underline.*> two, $/),
    expect.stringMatching(/font-family: &apos;Pretendard Variable&apos;, sans-serif; .*>Pretendard$/),
  ]);
});
