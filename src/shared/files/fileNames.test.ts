/*
 * Shows how names typed by users become file names, from replacing characters and limiting bytes
 * to adding the project's name.
 */
import { expect, it } from 'vitest';
import { cleanFileName, cleanFileStem, withProjectName } from './fileNames.ts';

it.each([
  ['거실 시안 2.pdf', '거실 시안 2.pdf'],
  ['House (v2) – final_3.pdf', 'House (v2) – final_3.pdf'],
  ['Sofa 1/2: "oak"?.png', 'Sofa 1 2 oak.png'],
  ['../../etc/passwd', 'etc passwd'],
  ['photo\u202egnp.exe', 'photo gnp.exe'],
  ['거실.pdf'.normalize('NFD'), '거실.pdf'],
  [' ?? ', ''],
])('cleans %j to %j', (given, cleaned) => {
  expect(cleanFileName(given)).toBe(cleaned);
});

it('shortens names in bytes, without cutting a letter', () => {
  // Each pair takes 6 bytes, so 38 pairs make 228. One more letter would need 231, above the limit
  // of 230.
  expect(cleanFileStem('거실'.repeat(60))).toBe('거실'.repeat(38));
  expect(cleanFileStem('거실 시안')).toBe('거실 시안');
});

// A Latin letter after the name makes it another word, as in "Kimchi", but a Korean particle
// doesn't.
it.each([
  ['House Kim', 'Estimate', 'House Kim - Estimate'],
  ['House Kim', 'house kim estimate', 'house kim estimate'],
  ['한남동', '한남동의 견적서', '한남동의 견적서'],
  ['집', '새집 견적', '집 - 새집 견적'],
  ['Kim', 'Kimchi shop', 'Kim - Kimchi shop'],
  ['C++ (office)', 'Plan of C++ (office)', 'Plan of C++ (office)'],
  ['', 'Estimate', 'Estimate'],
  ['House Kim', ' ', 'House Kim'],
])('puts the project %j before the title %j', (project, title, expected) => {
  expect(withProjectName(project, title)).toBe(expected);
});
