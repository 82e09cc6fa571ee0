/*
 * Runs each dirty text through all three cleaners, then checks that clean values keep their
 * identity.
 */
import { expect, it } from 'vitest';
import { cleanJson, cleanJsonText, cleanText } from './cleanText.ts';

/**
 * Halves have to go before null characters. In the reverse order, the two halves around the null
 * character would join into an emoji.
 */
const CASES: [name: string, text: string, clean: string][] = [
  ['a null character', 'a\0b', 'ab'],
  ['halves of an emoji', '\ud83d a \ude00', ' a '],
  ['a whole emoji between halves', '\ude00\ud83d\ude00\ud83d', '😀'],
  ['halves that a null character kept apart', '\ud83d\0\ude00', ''],
  ['an escape that somebody has written', String.raw`\u0000 \\ud83d`, String.raw`\u0000 \\ud83d`],
  ['the 31st accent of a letter', `a${'\u0301'.repeat(99)}b\u0301`, `a${'\u0301'.repeat(30)}b\u0301`],
  ['other control characters', 'a\tb\n\x01', 'a\tb\n\x01'],
];

it.for(CASES)('removes %s and nothing else', ([, text, clean]) => {
  expect(cleanText(text)).toBe(clean);
  const value = { [`name ${text}`]: [text, { text, count: 1, none: null }] };
  const cleanValue = { [`name ${clean}`]: [clean, { text: clean, count: 1, none: null }] };
  expect(cleanJson(value)).toEqual(cleanValue);
  // `JSON.stringify` writes null characters and lone halves as escapes, and doubles the backslash
  // of an escape that somebody typed, so the cleaner must tell them apart.
  expect(JSON.parse(cleanJsonText(JSON.stringify(value)))).toEqual(cleanValue);
});

it('returns a clean value unchanged, including bytes and unusual keys', () => {
  const value = { bytes: new Uint8Array([0]), nodes: [{ text: '안녕 😀' }] };
  expect(cleanJson(value)).toBe(value);
  // `JSON.parse` makes `__proto__` an ordinary key. Rebuilding the object by assignment would set
  // its prototype and lose the entry.
  const odd = JSON.parse('{"__proto__":{"text":"a\\u0000"}}');
  expect(Object.entries(cleanJson(odd))).toEqual([['__proto__', { text: 'a' }]]);
});
