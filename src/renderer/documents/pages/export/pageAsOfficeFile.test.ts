// @vitest-environment jsdom
import { beforeAll, expect, test } from 'vitest';
import { i18n, startTexts } from '../../../locales/index.ts';
import { languageSetting } from '../../../platform/language.ts';
import { describeOmissions } from './pageAsOfficeFile.ts';

beforeAll(async () => {
  languageSetting.choose('en');
  await startTexts(languageSetting);
  await i18n.loadNamespaces('pages');
});

test.each([
  [{ images: 3, savedImages: 3, skipped: 0 }, /^$/],
  [{ images: 45, savedImages: 30, skipped: 15 }, /^A document can have up to 30 images, so 15 images are missing\./],
  [{ images: 3, savedImages: 2, skipped: 3 }, /^Couldn’t add 1 image\. 2 blocks were left out/],
])('says why a Word file lacks images or other blocks: %j', (counts, message) => {
  expect(describeOmissions(counts)).toMatch(message);
});
