// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { parseLegalDocument } from './parseLegalDocument.ts';

/**
 * Builds the expected paragraph entry. Text children are plain strings, as in the parsed tree.
 */
const p = (...children: unknown[]) => ({ tag: 'p', className: '', children });

// The "legal-date" case shows both class rules: the known class becomes "legal-note" and "big"
// disappears. In the last case only white space is left beside the dropped `nav`, which counts as
// nothing.
test.each([
  ['keeps words and structure', '<p>One<br>two</p>', [p('One', { tag: 'br', className: '', children: [] }, 'two')]],
  ['keeps what stands in an unknown wrapper', '<main><p>One</p></main>', [p('One')]],
  ['keeps only classes of its own', '<p class="legal-date big">May</p>', [{ ...p('May'), className: 'legal-note' }]],
  [
    'drops what runs, leads away or speaks to machines',
    '<p>One<script>x</script><!-- x --></p><nav>x</nav>',
    [p('One')],
  ],
  ['reads a protected address', '<p><a class="__cf_email__" data-cfemail="2a4b6a48">[hidden]</a></p>', [p('a@b')]],
  ['leaves out an address that cannot be read', '<p><a class="__cf_email__">[hidden]</a></p>', [p('')]],
  ['is nothing without anything to read', ' <nav>x</nav> ', null],
])('%s', (_case, body, tree) => {
  // The header stands outside the legal text, so its "Site" must not turn up in any result.
  expect(parseLegalDocument(`<header>Site</header><div class="legal-body">${body}</div>`)).toEqual(tree);
});

// The parser has to be passed as null, because leaving it out would select the default one. The
// last line shows that "legal-article" is read when "legal-body" is missing.
test('returns nothing for a page without a legal text, or without a DOM parser', () => {
  expect(parseLegalDocument('<p>Not found</p>')).toBeNull();
  expect(parseLegalDocument('<div class="legal-article"><p>x</p></div>', null)).toBeNull();
  expect(parseLegalDocument('<div class="legal-article"><p>x</p></div>')).toEqual([p('x')]);
});
