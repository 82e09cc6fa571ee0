/*
 * Checks which search term is cut out of pasted text; with two bracketed addresses, the text stays
 * as it was typed.
 */
import { expect, test } from 'vitest';
import { searchedPerson } from './searchedPerson.ts';

test.each([
  [' Kim ', 'Kim'],
  ['kim@studio.com;', 'kim@studio.com'],
  ['mailto:kim@studio.com', 'kim@studio.com'],
  ['"Kim, Minji" <kim@studio.com>,', 'kim@studio.com'],
  ['Kim <kim@studio.com>, Lee <lee@studio.com>', 'Kim <kim@studio.com>, Lee <lee@studio.com>'],
])('searches for "%s" as "%s"', (text, searched) => {
  expect(searchedPerson(text)).toBe(searched);
});
