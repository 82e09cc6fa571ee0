import { expect, test } from 'vitest';
import { linkPath } from './linkPath.ts';

test.each([
  ['/lobby/에서', '/lobby/'],
  ['/lobby에서', '/lobby'],
  ['/report/lobby입니다', '/report/lobby'],
  ['/lobby/7/assets/로비.jpg', '/lobby/7/assets/%EB%A1%9C%EB%B9%84.jpg'],
])('reads the link %s', (path, expected) => {
  expect(linkPath(new URL(path, 'http://pages').pathname)).toBe(expected);
});
