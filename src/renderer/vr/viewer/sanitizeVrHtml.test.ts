// @vitest-environment jsdom
import { expect, it, test } from 'vitest';
import { sanitizeVrInfoHtml, sanitizeVrInlineStyle, vrInfoHtmlToText } from './sanitizeVrHtml.ts';
import { webLinkOf } from './viewerTour.ts';

// The HTML parser reopens a b element left unclosed in one paragraph inside the next. The rows
// with repeated tags therefore expect the second block without it.
test.each([
  ['scripts', 'a<script>alert(1)</script>b', 'ab'],
  ['handlers', '<b onclick="alert(1)">a</b>', '<b>a</b>'],
  ['links, but not their text', '<a href="javascript:alert(1)">a</a>', 'a'],
  ['images', '<img src=x onerror=alert(1)>a', 'a'],
  ['frames and forms', '<iframe src="https://a.example"></iframe><form><input></form>a', 'a'],
  [
    'addresses in styles',
    '<p style="color: red; background: url(https://a.example)">a</p>',
    '<p style="color: red">a</p>',
  ],
  ['repeated tags', '<p><b style="color: red">a<p>b', '<p><b style="color: red">a</b></p><p>b</p>'],
  ['repeated tags in a list', '<ul><li><b>a<section><li>b', '<ul><li><b>a</b></li><li>b</li></ul>'],
  ['data and ARIA attributes', '<p data-a="1" aria-label="b">a</p>', '<p>a</p>'],
])('removes %s', (_, html, clean) => {
  expect(sanitizeVrInfoHtml(html)).toBe(clean);
});

it('keeps only the allowed declarations of a style', () => {
  // The last two values contain only characters that ALLOWED_VALUE accepts, so FORBIDDEN_VALUE
  // alone rejects them, despite the capitals and the space before the bracket. The third
  // declaration fails on its property, and the fourth has no colon.
  const style = 'COLOR: #ff0000 ; font-size:12px; position: fixed; color; color: expression (1); font-size: URL (a)';
  expect(sanitizeVrInlineStyle(style)).toBe('color: #ff0000; font-size: 12px');
});

// A raw line break must survive, although HTML would show it as a space, so it becomes a br
// element before parsing. Runs of breaks shrink to one, which is why the blank paragraph leaves no
// empty line.
test.each([
  ['a <b>b</b> ', 'a b'],
  ['<div><p>one&nbsp;1</p><p> </p><p>two</p></div>', 'one 1\ntwo'],
  ['one<div>two</div>', 'one\ntwo'],
  ['one<div><br></div>', 'one'],
  ['one<br>two', 'one\ntwo'],
  ['one\ntwo', 'one\ntwo'],
  [' ', ''],
])('converts %s to plain text', (html, text) => {
  expect(vrInfoHtmlToText(html)).toBe(text);
});

// A blank label falls back to the host, and the address comes back normalized, with a slash after
// a bare host.
test.each([
  [
    { label: 'Shop', url: 'https://a.example/b' },
    { label: 'Shop', url: 'https://a.example/b' },
  ],
  [
    { label: ' ', url: 'https://a.example' },
    { label: 'a.example', url: 'https://a.example/' },
  ],
  [
    { label: 'Shop', url: ' a.example/b.html' },
    { label: 'Shop', url: 'https://a.example/b.html' },
  ],
  [{ label: 'Mail', url: 'shop@a.example' }, null],
  [{ label: 'Shop', url: 'javascript:alert(1)' }, null],
  [{ label: 'Shop', url: 'file:///etc/passwd' }, null],
  [{ label: 'Shop', url: '/b' }, null],
])('accepts only http and https links: %o', (link, opened) => {
  expect(webLinkOf(link)).toEqual(opened);
});
