// @vitest-environment jsdom
import { expect, it, test } from 'vitest';
import { findTextMatches, startsOf } from './findTextMatches.ts';

it.each([
  ['abab', 'ab', [0, 2]],
  ['aaa', 'aa', [0]],
  ['abc', 'd', []],
])('in "%s" "%s" stands at %o', (text, wanted, starts) => {
  expect(startsOf(text, wanted)).toEqual(starts);
});

test('finds the texts and the fields of an estimate', () => {
  document.body.innerHTML = `
    <p class="bn-inline-content">Oak and ash, 18&nbsp;mm</p>
    <div class="page-estimate"><table><tr><td><textarea data-field="items.0.d">Oak</textarea></td><td>1,200,000</td></tr></table></div>`;
  const field = document.querySelector('textarea') as HTMLTextAreaElement;
  field.value = 'Oak floor';
  const found = (query: string) => findTextMatches(document.body, query).map((match) => match.toString());
  expect(findTextMatches(document.body, 'OAK')[1]).toBe(field);
  expect(found('oak')).toHaveLength(2);
  expect(found('200')).toEqual(['200']);
  expect(found('18 MM')).toEqual(['18\u00a0mm']);
});
