/** Pages that are exported to Word or Hangul and imported again must have the same content. */
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { writeDocx } from '../server/shared/officeFormats/docxWrite.ts';
import { writeHwpx } from '../server/shared/officeFormats/hwpxWrite.ts';
import { importDocxToPageBlocks } from '../src/renderer/documents/pages/import/docx/importDocxToPageBlocks.ts';
import { importHwpxToPageBlocks } from '../src/renderer/documents/pages/import/hwpx/importHwpxToPageBlocks.ts';
import type { PageBlock } from '../src/shared/pages/pageBlocks.ts';
import { listOf, recordOf } from '../src/shared/records/looseValues.ts';

const photo = { ext: 'jpg', mime: 'image/jpeg', width: 640, height: 480, data: new Uint8Array([1, 2, 3]) } as const;
const pictures = new Map([['photo', photo]]);

const FORMATS = {
  Word: (blocks: PageBlock[]) => importDocxToPageBlocks(partsOf(writeDocx({ title: 'Plan', blocks, pictures }))),
  Hangul: (blocks: PageBlock[]) => importHwpxToPageBlocks(partsOf(writeHwpx({ title: 'Plan', blocks, pictures }))),
};

const partsOf = (file: Uint8Array) => new Map(Object.entries(unzipSync(file)));
const text = (words: string, styles = {}) => ({ type: 'text', text: words, styles });
const block = (type: string, words: string, props = {}, children: PageBlock[] = []): PageBlock => ({
  type,
  props,
  content: [text(words)],
  children,
});
const link = { type: 'link', href: 'https://example.com/', content: [text('shop')] };
const cell = (words: string) => ({ type: 'tableCell', props: {}, content: [text(words)] });
const end = block('paragraph', 'End');

const PAGES: Record<string, PageBlock[]> = {
  'headings and paragraphs': [block('heading', 'Plan', { level: 2 }), end],
  'bold, italic and colored words': [
    {
      type: 'paragraph',
      props: {},
      content: [text('oak', { bold: true, italic: true }), text(' pine', { textColor: 'red' })],
    },
  ],
  'numbered lists': [
    block('numberedListItem', 'Floor', {}, [block('numberedListItem', 'Oak', {}, [block('bulletListItem', 'Oil')])]),
    block('numberedListItem', 'Walls'),
    block('paragraph', 'Note'),
    block('numberedListItem', 'Ceiling', { start: 3 }),
  ],
  'a numbered list that begins with a bold word': [
    { type: 'numberedListItem', props: {}, content: [text('Floor', { bold: true }), text(' of oak')] },
  ],
  'bullets and check boxes': [
    block('bulletListItem', 'Floor', {}, [block('bulletListItem', 'Oak')]),
    block('checkListItem', 'Order', { checked: true }),
    block('checkListItem', 'Pay', { checked: false }),
  ],
  'quotes and lines': [block('quote', 'Less is more'), { type: 'divider', props: {} }, end],
  'page breaks': [block('paragraph', 'One'), { type: 'pageBreak', props: {} }, end],
  links: [{ type: 'paragraph', props: {}, content: [text('see the '), link] }],
  'tables with their lines and the place of their texts': [
    {
      type: 'table',
      // The first cell has a thick line above and none below, the second one a dotted line at its right.
      props: { cellBorders: '[["t-n-","-d--"]]', cellFormat: '[[null,"m"]]' },
      content: { type: 'tableContent', columnWidths: [120, 200], rows: [{ cells: ['Oak', '12'].map(cell) }] },
    },
    end,
  ],
};

/** Leaves out ids, children without content, and default spacing, which each format defines itself. */
function contentOf(blocks: readonly PageBlock[]): unknown[] {
  return blocks.map(({ type, props, content, children = [] }) => {
    const { level, start, checked, cellBorders = '', cellFormat = '' } = recordOf(props);
    const rows = listOf(recordOf(content).rows).map((row) =>
      listOf(recordOf(row).cells).map((one) => recordOf(one).content),
    );
    return {
      type,
      level,
      start,
      checked,
      cellBorders,
      cellFormat,
      content: rows.length ? rows : (content ?? []),
      children: contentOf(children),
    };
  });
}

test.each(Object.keys(FORMATS).flatMap((format) => Object.keys(PAGES).map((name) => [format, name] as const)))(
  '%s keeps %s',
  async (format, name) => {
    const blocks = PAGES[name] ?? [];
    const { blocks: again, omissions } = await FORMATS[format as keyof typeof FORMATS](blocks);
    expect(contentOf(again)).toEqual(contentOf(blocks));
    expect(omissions).toEqual([]);
  },
);

test.each(Object.entries(FORMATS))(
  '%s keeps photos in their size, with the text of their captions',
  async (_format, convert) => {
    const image = { id: 'photo', type: 'image', props: { previewWidth: 320, caption: 'Floor' } };
    const { blocks, images } = await convert([image, end]);
    expect(images.map(({ bytes }) => [...bytes])).toEqual([[1, 2, 3]]);
    expect(blocks).toMatchObject([
      { type: 'image', props: { importedImage: 0, previewWidth: 320 } },
      { type: 'paragraph', props: { textAlignment: 'center' }, content: [{ text: 'Floor' }] },
      { type: 'paragraph', content: [{ text: 'End' }] },
    ]);
  },
);
