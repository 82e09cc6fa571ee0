/** Converts the flat list of imported blocks to the content of a page. */
import { cleanFileName } from '../../../../shared/files/fileNames.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import {
  PAGE_SPACING_PROP,
  parsePageSpacing,
  serializePageSpacing,
} from '../../../../shared/pages/pageSpacingContract.ts';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { type ImportedEntry, inlineItems, plainText } from './documentPieces.ts';
import type { ListNumber } from './listNumbers.ts';
import { widthOfText } from './textWidth.ts';

/** The minimum sizes of the heading levels, as multiples of the body text. */
const HEADING_SIZES = [1.6, 1.35, 1.2];
const MAX_HEADING_LENGTH = 80;
/** Bullets that were typed as text, one for each level. Our own exports contain them, too. */
const BULLETS = '•◦▪▫';
const POINTS_PER_PIXEL = 72 / 96;
/** Word uses the last one for its check boxes. */
const CHECKS = '☐☑☒';
const TYPED_MARK = new RegExp(`^([${BULLETS}${CHECKS}])\\s+`);
/** Our exports write the numbers of lists as text, and indent each level by this many points. */
const TYPED_NUMBER = /^(\d{1,3})\.\s+/;
const EXPORTED_INDENT = 20;

export type SizeCounts = ReadonlyMap<number, number>;

/** `sizeCounts` contains the number of characters in each font size. */
export function finishBlocks(entries: readonly ImportedEntry[], sizeCounts: SizeCounts): PageBlock[] {
  const bodySize = [...sizeCounts].sort(([, one], [, other]) => other - one)[0]?.[0] ?? 0;
  const blocks = nestLists(entries.map((entry) => withPlainLook(withHeading(withTypedMark(entry), bodySize))));
  while (blocks.length > 1 && isEmptyLine(blocks.at(-1))) blocks.pop();
  // Add an empty paragraph for typing. The editor would otherwise select an image at the end of the page.
  if (!Array.isArray(blocks.at(-1)?.content)) blocks.push({ type: 'paragraph', content: [] });
  return blocks.map(withIds);
}

/**
 * Turns the heading at the start into the title if the file is named after it. Our exports write the title there, and the page
 * would show it twice. The heading can contain characters that names of files can't, as in "Offer 12/31".
 */
export function separateTitle(blocks: PageBlock[], fileTitle: string): { title: string; blocks: PageBlock[] } {
  const [first, ...others] = blocks;
  const items = listOf(first?.type === 'heading' && first.content).map(recordOf);
  const heading = items.map(({ type, text }) => (type === 'text' ? text : '\ufffc')).join('');
  const name = cleanFileName(heading);
  // The second file of the same page is called "Contract 2", and its second download "Contract (1)".
  const number = fileTitle.startsWith(name) ? fileTitle.slice(name.length) : null;
  const isNamed = name !== '' && number !== null && /^( \d+| ?\(\d+\))?$/.test(number);
  return isNamed ? { title: heading.trim() + number, blocks: others } : { title: fileTitle, blocks };
}

/** Pages have no place for notes below the text, so they are added at the end. */
export function withNotes(entries: readonly ImportedEntry[], notes: readonly ImportedEntry[]): ImportedEntry[] {
  if (notes.length === 0) return [...entries];
  // Without its size, because a short note in a larger font would become a heading.
  return [...entries, { block: { type: 'divider' } }, ...notes.map(({ size: _, ...note }) => note)];
}

function withTypedMark(entry: ImportedEntry): ImportedEntry {
  const { block } = entry;
  const [first, ...others] = listOf(block.content);
  const { text } = recordOf(first);
  const canBeItem = block.type === 'paragraph' && !entry.frame;
  if (!canBeItem || typeof text !== 'string') return entry;
  const spacing = parsePageSpacing(recordOf(block.props)[PAGE_SPACING_PROP]);
  const depth = spacing.first === 0 ? spacing.left / EXPORTED_INDENT - 1 : -1;
  const number = depth >= 0 && Number.isInteger(depth) ? TYPED_NUMBER.exec(text) : null;
  const found = number ?? TYPED_MARK.exec(text);
  const mark = found?.[1];
  if (!mark) return entry;
  const rest = text.slice(found[0].length);
  const content = [...(rest ? [{ ...recordOf(first), text: rest }] : []), ...others];
  const props = { ...block.props, [PAGE_SPACING_PROP]: serializePageSpacing({ ...spacing, left: 0, first: 0 }) };
  if (number) {
    const list = { level: depth, number: { value: Number(mark), text: `${mark}.` } };
    return { block: { ...block, type: 'numberedListItem', props, content }, list };
  }
  const list = { level: Math.max(0, BULLETS.indexOf(mark)), number: null };
  if (BULLETS.includes(mark)) return { block: { ...block, type: 'bulletListItem', props, content }, list };
  return { block: { ...block, type: 'checkListItem', props: { ...props, checked: mark !== '☐' }, content }, list };
}

/** Removes the look that headings and quotes of a page have anyway, or that only those of Word have. */
function withPlainLook(entry: ImportedEntry): ImportedEntry {
  const { block } = entry;
  const surplus = { heading: 'bold', quote: 'italic' }[block.type];
  if (!surplus) return entry;
  const content = listOf(block.content).map((item) => {
    const { [surplus]: _, ...styles } = recordOf(recordOf(item).styles);
    return recordOf(item).type === 'text' ? { ...recordOf(item), styles } : item;
  });
  const spacing = parsePageSpacing(recordOf(block.props)[PAGE_SPACING_PROP]);
  const isIndented = block.type === 'quote' && spacing.left > 0;
  const props = isIndented && { [PAGE_SPACING_PROP]: serializePageSpacing({ ...spacing, left: 0, first: 0 }) };
  return { ...entry, block: { ...block, props: { ...block.props, ...props }, content } };
}

/** Detects headings without a heading style: short lines in a larger font. */
function withHeading(entry: ImportedEntry, bodySize: number): ImportedEntry {
  const { block, size, list, frame } = entry;
  const plain = frame ? { block: frame } : entry;
  if (block.type !== 'paragraph' || list || !size || !bodySize) return plain;
  const level = HEADING_SIZES.findIndex((factor) => size >= bodySize * factor) + 1;
  const text = listOf(block.content)
    .map((item) => String(recordOf(item).text ?? ''))
    .join('');
  if (level === 0 || text.length > MAX_HEADING_LENGTH || !text.trim()) return plain;
  return { block: { ...block, type: 'heading', props: { ...block.props, level } } };
}

interface OpenBlock {
  level: number;
  children: PageBlock[];
}

/** Indented list items are children of the item above. */
function nestLists(entries: readonly ImportedEntry[]): PageBlock[] {
  const blocks: PageBlock[] = [];
  /** The numbers that the editor shows. */
  const numbers = new Map<PageBlock | undefined, number>();
  let open: OpenBlock[] = [];
  for (const { block, list } of entries) {
    if (!list) {
      open = [];
      blocks.push(block);
      continue;
    }
    open = open.filter(({ level }) => level < list.level);
    const siblings = open.at(-1)?.children ?? blocks;
    const children: PageBlock[] = [];
    const item = {
      ...(list.number ? numberedBlock(block, list.number, numbers.get(siblings.at(-1))) : block),
      children,
    };
    if (list.number && item.type === 'numberedListItem') numbers.set(item, list.number.value);
    siblings.push(item);
    open.push({ level: list.level, children });
  }
  return blocks;
}

/**
 * The editor numbers list items itself: "1.", "2.", "3.". It only lets the first of them start with another number. All
 * other numbers, for example "제3조", become a part of the text.
 */
function numberedBlock(block: PageBlock, { value, text }: ListNumber, previous: number | undefined): PageBlock {
  const isPlain = value > 0 && text === `${value}.` && block.type === 'numberedListItem';
  if (isPlain && previous === undefined) {
    return value === 1 ? block : { ...block, props: { ...block.props, start: value } };
  }
  if (isPlain && value === (previous ?? 0) + 1) return block;
  const spacing = parsePageSpacing(recordOf(block.props)[PAGE_SPACING_PROP]);
  // The following lines start below the text, not below the number.
  const left = widthOfText(`${text} `) * POINTS_PER_PIXEL;
  const props = { ...block.props, [PAGE_SPACING_PROP]: serializePageSpacing({ ...spacing, left, first: -left }) };
  return {
    ...block,
    type: 'paragraph',
    props,
    content: inlineItems([plainText(`${text} `)]).concat(listOf(block.content) as object[]),
  };
}

function isEmptyLine(block: PageBlock | undefined): boolean {
  return block?.type === 'paragraph' && listOf(block.content).length === 0;
}

function withIds(block: PageBlock): PageBlock {
  return { id: crypto.randomUUID(), props: {}, ...block, children: (block.children ?? []).map(withIds) };
}
