// @vitest-environment jsdom
import { beforeAll, expect, test } from 'vitest';
import { i18n, startTexts } from '../../../locales/index.ts';
import { languageSetting } from '../../../platform/language.ts';
import { type SlideImportResult, slideImportMessage } from './deckMessage.ts';

beforeAll(async () => {
  languageSetting.choose('ko');
  await startTexts(languageSetting);
  await i18n.loadNamespaces('slideCards');
});

const added = (title: string, pages = 0, missingPictures = 0): SlideImportResult => ({ title, pages, missingPictures });

test.each([
  [[added('가')], '슬라이드를 추가했습니다 · 가'],
  [[added('가', 3)], '슬라이드에 페이지 3개를 더했습니다 · 가'],
  [[added('가', 1)], '슬라이드에 페이지를 더했습니다 · 가'],
  [
    [added('가'), added('나', 1, 2), added('다')],
    '슬라이드 2개를 추가하고 페이지 1개를 더했습니다 · 다 · 이미지 2개는 넣지 못했습니다',
  ],
])('describes the result of an import: %j', (results, message) => {
  expect(slideImportMessage(results)).toBe(message);
});
