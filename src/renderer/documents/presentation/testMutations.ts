/** For tests: corrupts presentations at random, then reads, converts, edits and writes them. */

import { listOmissions } from './editable/omissions.ts';
import { createSlideReader, openPptxPackage, type PptxSlideModel, type SlideElement } from './nalvePptxReader.ts';
import { writePresentation } from './nalvePptxWriter.ts';
import { importSlide } from './pptxEditableImport.ts';
import { type DeckParts, zipParts } from './testDecks.ts';

type Random = () => number;

const VALUES = [
  '',
  '0',
  '-1',
  '1e308',
  'NaN',
  '4294967296',
  '-2147483648',
  '0.0000001',
  '99999999999999999999',
  'ppt',
  '\u0000',
];

export function mutateDeck(parts: DeckParts, random: Random): Uint8Array<ArrayBuffer> {
  const mutated = { ...parts };
  const paths = Object.keys(parts);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  for (let changes = 1 + Math.floor(random() * 3); changes > 0; changes--) {
    const path = pick(paths) ?? '';
    const part = mutated[path];
    if (typeof part === 'string') mutated[path] = mutateText(part, { random, pick, paths });
    else delete mutated[path];
  }
  const bytes = zipParts(mutated);
  if (random() < 0.85) return bytes;
  if (random() < 0.3) return bytes.slice(0, Math.floor(random() * bytes.length));
  for (let flips = 1 + Math.floor(random() * 8); flips > 0; flips--) {
    bytes[Math.floor(random() * bytes.length)] = Math.floor(random() * 256);
  }
  return bytes;
}

interface Choices {
  random: Random;
  pick: <Item>(items: readonly Item[]) => Item | undefined;
  paths: readonly string[];
}

function mutateText(text: string, { random, pick, paths }: Choices): string {
  const elements = [...text.matchAll(/<[\w:]+[^>]*\/>|<([\w:]+)[^<>]*>[^<]*<\/\1>/g)];
  const attributes = [...text.matchAll(/"([^"]*)"/g)];
  const replace = ([found]: RegExpMatchArray, index: number, by: string) =>
    text.slice(0, index) + by + text.slice(index + (found?.length ?? 0));
  const element = pick(elements);
  const other = pick(elements);
  const attribute = pick(attributes);
  const from = Math.floor(random() * text.length);
  const to = from + Math.floor(random() ** 4 * (text.length - from));
  switch (Math.floor(random() * 10)) {
    case 0:
      return text.slice(0, from) + text.slice(to);
    case 1:
      return text.slice(0, to) + text.slice(from);
    case 2:
      return element ? replace(element, element.index, '') : text;
    case 3:
      return element ? replace(element, element.index, element[0].repeat(1 + Math.floor(random() ** 4 * 500))) : text;
    case 4:
      return element && other ? replace(element, element.index, other[0]) : text;
    case 5: {
      // Creates cycles and relationships to parts of the wrong type.
      const target = attributes.find(({ index }) => text.slice(0, index).endsWith('Target=') && random() < 0.5);
      return target ? replace(target, target.index, `"/${pick(paths)}"`) : text;
    }
    case 6: {
      // Deep nesting.
      const name = /^<([\w:]+)/.exec(element?.[0] ?? '')?.[1];
      const depth = Math.floor(random() ** 2 * 5000);
      const nested = name && `<${name}>`.repeat(depth) + element?.[0] + `</${name}>`.repeat(depth);
      return element && nested ? replace(element, element.index, nested) : text;
    }
    default:
      return attribute
        ? replace(
            attribute,
            attribute.index,
            `"${pick(random() < 0.3 ? attributes.map(([, value]) => value) : VALUES)}"`,
          )
        : text;
  }
}

/**
 * Reads, converts, edits and writes the file. Throws on unexpected errors such as a TypeError.
 */
export async function exerciseDeck(bytes: Uint8Array): Promise<'refused' | 'partial' | 'whole'> {
  const archive = await foreseen(() => openPptxPackage(bytes));
  const reader = archive && (await foreseen(() => createSlideReader(archive)));
  if (!archive || !reader) return 'refused';
  const { slidePaths, size } = reader.presentation;
  const slides: PptxSlideModel[] = [];
  for (const path of slidePaths) {
    const slide = await foreseen(() => reader.readSlide(path));
    if (!slide) continue;
    checkNumbers(importSlide(slide, size));
    listOmissions(slide, 1);
    slides.push(slide);
  }
  for (const element of slides.flatMap((slide) => slide.elements)) edit(element);
  const written = await foreseen(() => writePresentation({ deck: { slides }, archive }));
  if (written) await openPptxPackage(written);
  return written && slides.length === slidePaths.length ? 'whole' : 'partial';
}

/** Expected errors are plain `Error`s with a message. */
async function foreseen<Result>(work: () => Result | Promise<Result>): Promise<Result | undefined> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof Error && error.constructor === Error && error.message) return undefined;
    throw error;
  }
}

function checkNumbers(value: unknown): void {
  if (typeof value === 'number' && !Number.isFinite(value)) throw new TypeError(`A page has the number ${value}`);
  if (typeof value === 'object' && value !== null) for (const part of Object.values(value)) checkNumbers(part);
}

function edit(element: SlideElement): void {
  element.dirty = true;
  element.transform.offset.x += 1000;
  const run = element.type === 'text' || element.type === 'shape' ? element.text?.paragraphs[0]?.runs[0] : undefined;
  if (run) run.text = 'Edited & "changed"';
}
