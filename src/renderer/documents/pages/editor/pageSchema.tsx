/**
 * Every kind of block that a page can hold, so that none is lost when a page is opened: those of the editor with the
 * program's own props, and the program's own blocks.
 */
import {
  type BlockNoteEditor,
  BlockNoteSchema,
  createHeadingBlockSpec,
  createPageBreakBlockSpec,
  defaultBlockSpecs,
  defaultInlineContentSpecs,
  type PartialBlock,
  type PropSchema,
} from '@blocknote/core';
import { PAGE_CELL_FORMAT_PROP } from '../../../../shared/pages/pageCellFormats.ts';
import { PAGE_SPACING_PROP } from '../../../../shared/pages/pageSpacingContract.ts';
import { calloutBlock } from './callout/CalloutBlock.tsx';
import { estimateBlock } from './estimate/EstimateBlock.tsx';
import { officeLinkBlock } from './officeLink/OfficeLinkBlock.tsx';
import { inlineImage } from './pictures/InlineImage.tsx';
import { imageRowBlock } from './pictures/imageRow.tsx';

const {
  audio: _audio,
  file: _file,
  video: _video,
  table,
  image,
  codeBlock,
  divider,
  ...textBlocks
} = defaultBlockSpecs;

/** The same block with further text props, empty unless they are set. */
function withProps<Spec extends { config: { propSchema: PropSchema } }>(spec: Spec, ...names: string[]): Spec {
  const added = Object.fromEntries(names.map((name) => [name, { default: '' }]));
  return { ...spec, config: { ...spec.config, propSchema: { ...spec.config.propSchema, ...added } } };
}

const spaced = <Spec extends { config: { propSchema: PropSchema } }>(spec: Spec) => withProps(spec, PAGE_SPACING_PROP);

export const pageSchema = BlockNoteSchema.create({
  blockSpecs: {
    paragraph: spaced(textBlocks.paragraph),
    heading: spaced(createHeadingBlockSpec({ levels: [1, 2, 3], allowToggleHeadings: false })),
    quote: spaced(textBlocks.quote),
    bulletListItem: spaced(textBlocks.bulletListItem),
    numberedListItem: spaced(textBlocks.numberedListItem),
    checkListItem: spaced(textBlocks.checkListItem),
    toggleListItem: spaced(textBlocks.toggleListItem),
    codeBlock,
    divider,
    pageBreak: createPageBreakBlockSpec(),
    table: withProps(table, PAGE_CELL_FORMAT_PROP),
    image,
    imageRow: imageRowBlock(),
    callout: calloutBlock(),
    estimate: estimateBlock(),
    officeFileLink: officeLinkBlock(),
  },
  inlineContentSpecs: { ...defaultInlineContentSpecs, inlineImage },
});

type Specs = typeof pageSchema;
export type PageEditorCore = BlockNoteEditor<Specs['blockSchema'], Specs['inlineContentSchema'], Specs['styleSchema']>;
export type PagePartialBlock = PartialBlock<Specs['blockSchema'], Specs['inlineContentSchema'], Specs['styleSchema']>;
