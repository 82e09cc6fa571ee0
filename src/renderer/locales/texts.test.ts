// @vitest-environment jsdom
import { expect, test } from 'vitest';
import * as limits from '../../shared/limits.ts';
import { i18n, startTexts } from './index.ts';

type Texts = { [key: string]: string | Texts };

const files = import.meta.glob<{ default: Texts }>('./{ko,en}/*.ts', { eager: true });

/** "actions.retry" → its text. The types see to it that both languages have the same keys. */
function flat(texts: Texts, prefix = ''): [key: string, text: string][] {
  return Object.entries(texts).flatMap(([key, text]) =>
    typeof text === 'string' ? [[prefix + key, text] as [string, string]] : flat(text, `${prefix}${key}.`),
  );
}
const slots = (text: string) => [...text.matchAll(/\{\{(\w+)(?:, \w+)?\}\}/g)].map(([, name = '']) => name).sort();

const korean = Object.keys(files).filter((path) => path.startsWith('./ko/'));

test.each(korean)('%s and its English twin say something everywhere, with the same values', (path) => {
  const english = new Map(flat(files[path.replace('./ko/', './en/')]!.default));
  for (const [key, text] of flat(files[path]!.default)) {
    for (const name of key.endsWith('_other') ? [key, key.replace(/_other$/, '_one')] : [key]) {
      const twin = english.get(name) ?? '';
      expect([name, text.trim() !== '', twin.trim() !== '']).toEqual([name, true, true]);
      // The singular can say "the image" instead of "1 image".
      const implied = name.endsWith('_one') ? ['count'] : [];
      expect([name, new Set([...slots(twin), ...implied])]).toEqual([name, new Set(slots(text))]);
      // Names in capital letters are limits, which are the same for all texts.
      expect(slots(text).filter((slot) => /^[A-Z]/.test(slot) && !(slot in limits))).toEqual([]);
    }
  }
});

test('shows limits in the form of the language, also if that changes while the texts are loading', async () => {
  let language = 'ko';
  let follow = () => {};
  const setting = { value: () => language, subscribe: (listener: () => void) => (follow = listener) };
  const started = startTexts(setting, ['library', 'fileLibrary']);
  language = 'en';
  await started;
  expect(i18n.t('fileLibrary:errors.tooLarge')).toBe('The file is too large. The limit is 2 GB.');
  const changed = new Promise((resolve) => i18n.on('languageChanged', resolve));
  language = 'ko';
  follow();
  await changed;
  expect(i18n.t('fileLibrary:errors.tooLarge')).toBe('파일이 너무 커요. 2GB까지 업로드할 수 있어요.');
});
