/*
 * Checks that `linksIn` finds each link at the occurrence of its words nearest to the stored
 * start, and drops links with other URL schemes.
 */
import { expect, test } from 'vitest';
import { linksIn } from './textLinks.ts';

test('finds links by their words after the text was edited', () => {
  const links = [
    { text: 'here', start: 6, url: 'https://example.com/sofa' },
    { text: 'here', start: 18, url: 'https://example.com/lamp' },
    { text: 'Mail us', start: 24, url: 'mailto:mina@example.com' },
    { text: 'lamp', start: 12, url: 'javascript:alert(1)' },
  ];
  const linksOf = (text: string) => linksIn(text, links).map(({ url, start }) => [url.slice(-4), start]);
  expect(linksOf('Sofa: here, lamp: here. Mail us')).toEqual([
    ['sofa', 6],
    ['lamp', 18],
    ['.com', 24],
  ]);
  // The only "here" is now at 16, which is 10 from the sofa link but 2 from the lamp link.
  expect(linksOf('Our new lamp is here. Mail me')).toEqual([['lamp', 16]]);
});
