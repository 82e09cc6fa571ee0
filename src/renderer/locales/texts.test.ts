import { expect, test } from 'vitest';

type Texts = { [key: string]: string | Texts };

const files = import.meta.glob<{ default: Texts }>('./{ko,en}/*.ts', { eager: true });

/** "actions.retry" → its text. The types see to it that both languages have the same keys. */
function flat(texts: Texts, prefix = ''): [key: string, text: string][] {
  return Object.entries(texts).flatMap(([key, text]) =>
    typeof text === 'string' ? [[prefix + key, text] as [string, string]] : flat(text, `${prefix}${key}.`),
  );
}
const slots = (text: string) => [...text.matchAll(/\{\{(\w+)\}\}/g)].map(([, name]) => name).sort();

const korean = Object.keys(files).filter((path) => path.startsWith('./ko/'));

test.each(korean)('%s and its English twin say something everywhere, with the same values', (path) => {
  const english = new Map(flat(files[path.replace('./ko/', './en/')]!.default));
  for (const [key, text] of flat(files[path]!.default)) {
    const singular = key.endsWith('_other') ? [english.get(key.replace(/_other$/, '_one'))] : [];
    for (const twin of [english.get(key), ...singular]) {
      expect([key, text.trim() !== '', (twin ?? '').trim() !== '']).toEqual([key, true, true]);
      expect([key, slots(twin ?? '')]).toEqual([key, slots(text)]);
    }
  }
});
