/** Where the lines of a page are on the screen, and what the screen and the server contain. */
import type { Page } from 'playwright-core';
import type { PageBlock } from '../../../src/shared/pages/pageBlocks.ts';
import { listOf, recordOf } from '../../../src/shared/records/looseValues.ts';
import { blockAt, linesOf, type PageText } from './pageText.ts';

const DETAIL = '[data-page-detail]';
const BLOCKS = `${DETAIL} .bn-editor .bn-block-content`;
export const TITLE = `${DETAIL} textarea`;

/** Returns the end of an element, or of one of its lines. */
export function pointAt(page: Page, selector: string, { index = 0, line = 0, lines = 1, beside = -4 } = {}) {
  return page.evaluate(
    ([found, nth, part, offset]) => {
      const target = document.querySelectorAll(found)[nth];
      target?.scrollIntoView({ block: 'center' });
      const { right = 0, top = 0, height = 0 } = target?.getBoundingClientRect() ?? {};
      return { x: right + offset, y: top + height * part };
    },
    [selector, index, (line + 0.5) / lines, beside] as const,
  );
}

export function pointAtLine(page: Page, content: PageText, line: number) {
  const index = blockAt(content, linesOf(content)[line]?.start ?? 0);
  const first = linesOf(content).findIndex(({ start }) => blockAt(content, start) === index);
  const lines = content.text.split('\n')[index]?.split('\v').length;
  return pointAt(page, `${BLOCKS} .bn-inline-content`, {
    index,
    line: line - first,
    beside: 8,
    ...(lines && { lines }),
  });
}

/** Returns a point on the nth checkbox of the page. */
export const pointAtCheckBox = (page: Page, index: number) => pointAt(page, `${BLOCKS} input`, { index, beside: -6 });

/** Nobody clicks into a text that isn't visible yet. If it never appears, the round ends with a difference. */
export async function waitForText(page: Page, title: string): Promise<void> {
  const isShown = ([field, blocks, expected]: readonly string[]) =>
    document.querySelector<HTMLTextAreaElement>(String(field))?.value === expected &&
    document.querySelector(String(blocks)) !== null;
  await page.waitForFunction(isShown, [TITLE, BLOCKS, title], { timeout: 20_000 }).catch(() => undefined);
}

/** Returns the title and the blocks, as `describePage` does. */
export function readShownPage(page: Page): Promise<string[]> {
  return page.evaluate(
    ([title, blocks]) => {
      const field = document.querySelector<HTMLTextAreaElement>(title);
      return [
        field?.value ?? '',
        ...Array.from(document.querySelectorAll<HTMLElement>(blocks), (block) => {
          const text = block.querySelector('.bn-inline-content')?.cloneNode(true) as HTMLElement | undefined;
          for (const lineBreak of text?.querySelectorAll('br:not(.ProseMirror-trailingBreak)') ?? [])
            lineBreak.replaceWith('\v');
          const heading = block.querySelector('h1, h2, h3')?.tagName.replace('H', 'heading');
          const isChecked = block.querySelector<HTMLInputElement>('input[type=checkbox]')?.checked;
          const kind = heading ?? (isChecked ? 'checked' : block.dataset.contentType);
          let depth = -1;
          for (
            let group = block.closest('.bn-block-group');
            group;
            group = group.parentElement?.closest('.bn-block-group') ?? null
          )
            depth += 1;
          return `${'> '.repeat(depth)}${kind}: ${text?.textContent ?? ''}`;
        }),
      ];
    },
    [TITLE, BLOCKS] as const,
  );
}

export function describeStored(blocks: readonly PageBlock[], depth = 0): string[] {
  return blocks.flatMap(({ type, props, content, children }) => {
    const text = listOf(content)
      .map((part) => recordOf(part).text ?? '')
      .join('')
      .replaceAll('\n', '\v');
    const kind = type === 'heading' ? `heading${props?.level}` : props?.checked === true ? 'checked' : type;
    return [`${'> '.repeat(depth)}${kind}: ${text}`, ...describeStored(children ?? [], depth + 1)];
  });
}
