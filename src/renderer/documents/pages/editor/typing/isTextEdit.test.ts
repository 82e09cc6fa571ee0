import { Schema } from 'prosemirror-model';
import { expect, test } from 'vitest';
import { isTextEdit } from './isTextEdit.ts';

const schema = new Schema({
  nodes: {
    doc: { content: 'block+' },
    block: { content: 'text*', attrs: { spacing: { default: '' } } },
    text: {},
  },
});
const page = (...blocks: (string | [text: string, spacing: string])[]) =>
  schema.node(
    'doc',
    null,
    blocks.map((block) => {
      const [text, spacing] = typeof block === 'string' ? [block, ''] : block;
      return schema.node('block', { spacing }, text ? [schema.text(text)] : []);
    }),
  );

test.each([
  ['nothing', page('a', 'b'), page('a', 'b'), true],
  ['a letter in an empty block', page('a', '', 'c'), page('a', 'x', 'c'), true],
  ['a letter like its neighbors', page('aaa', 'b'), page('aaaa', 'b'), true],
  ['a deleted letter', page('a', 'bcd'), page('a', 'bd'), true],
  ['letters in two blocks', page('a', 'b'), page('ax', 'bx'), false],
  ['a format', page('a', 'b'), page('a', ['b', 'wide']), false],
  ['a letter and a format behind it', page('a', 'b'), page('ax', ['b', 'wide']), false],
  ['a new block', page('a', 'b'), page('a', '', 'b'), false],
  ['a joined block', page('a', 'b', 'c'), page('ab', 'c'), false],
])('recognizes edits that change only text: %s', (_, before, after, expected) => {
  expect(isTextEdit(before, after)).toBe(expected);
});
