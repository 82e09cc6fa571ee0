import { expect, test } from 'vitest';
import { attributeOf, childOf, childrenOf, descendantsOf, escapeXml, parseXml, textOf, xmlOf } from './xmlElements.ts';

test('returns elements, attributes, texts and the original XML', () => {
  const source = `<?xml version="1.0"?><!-- <x> -->
    <a:p xmlns:a="urn:a"><a:r b='"1" &amp; &#x41;' ><a:t>1 &lt; 2</a:t></a:r><a:r/><![CDATA[<a:r/>]]></a:p>`;
  const root = parseXml(source);
  expect(childrenOf(root, 'a:r')).toHaveLength(2);
  expect(attributeOf(childOf(root, 'a:r'), 'b')).toBe('"1" & A');
  expect(textOf(childOf(root, 'a:r', 'a:t'))).toBe('1 < 2');
  expect(descendantsOf(root, 'a:t').map(xmlOf)).toEqual(['<a:t>1 &lt; 2</a:t>']);
  expect(textOf(parseXml(`<t>${escapeXml(`<&"'>`)}</t>`))).toBe(`<&"'>`);
});

test.each([
  ['an entity expansion', '<!DOCTYPE a [<!ENTITY b "bbbb">]><a>&b;</a>', /document types are not allowed/],
  ['a tag without ">"', '<a><b></a>', /unexpected closing tag/],
  ['a missing end tag', '<a><b>', /has no end/],
  ['a comment that is not closed', '<a><!-- </a>', /has no end/],
  ['text without elements', ' ', /there is no element/],
])('refuses %s', (_name, source, message) => {
  expect(() => parseXml(source)).toThrow(message);
});

test('parses deeply nested elements, and respects the allowance', () => {
  const depth = 20_000;
  expect(descendantsOf(parseXml('<a>'.repeat(depth) + '</a>'.repeat(depth)), 'a')).toHaveLength(depth - 1);
  const allowance = { elements: 10 };
  expect(() => parseXml(`<a>${'<b/>'.repeat(10)}</a>`, { allowance })).toThrow(/too many elements/);
});
