/** Compares what two computers show of a board with what the server has stored. */
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { nodesOn } from '../carriedItems/items.ts';
import { button } from '../pageActions.ts';
import type { SoakComputer } from './computer.ts';
import type { SoakCloud } from './soakCloud.ts';
import { openBoard } from './works.ts';

const LIMIT_MS = 120_000;
const POLL_MS = 500;

interface Item {
  id: string;
  x: number;
  y: number;
  text: string;
}

/** Returns one line for each item that differs after everything had time to arrive. */
export async function findDifferences(
  cloud: SoakCloud,
  computers: readonly SoakComputer[],
  boardId: string,
): Promise<string[]> {
  const pages = await Promise.all(computers.map((computer) => computer.page()));
  await Promise.all(pages.map((page) => openBoard(page, boardId)));
  // The loop has no condition of its own and ends only through the return in its body. The screens
  // are therefore compared at least once. After LIMIT_MS the differences of the last pass are
  // returned instead of an error, so the caller decides what they mean.
  for (const endAt = Date.now() + LIMIT_MS; ; await wait(POLL_MS)) {
    // Items outside the window aren't rendered.
    await Promise.all(pages.map((page) => button(page, '화면에 맞추기').click()));
    const shown = await Promise.all(pages.map(shownItems));
    const stored = await storedItems(cloud, boardId);
    // `shown` keeps the order of `computers`, so the index leads back to the account whose screen
    // differs. Two computers that are wrong in the same way give two lines.
    const differences = shown.flatMap((items, index) =>
      compare(stored, items).map((difference) => `${computers[index]?.account} on ${boardId}: ${difference}`),
    );
    if (differences.length === 0 || Date.now() > endAt) return differences;
  }
}

/**
 * Compares in both directions: every stored item needs a shown one with the same position and
 * text, and a shown id that isn't stored is reported as extra. Positions are compared exactly,
 * which works because both sides were rounded before.
 */
function compare(stored: readonly Item[], shown: readonly Item[]): string[] {
  const lineOf = ({ id, x, y, text }: Item) => `${id} at ${x}, ${y} (${text})`;
  const extra = shown.filter(({ id }) => !stored.some((item) => item.id === id));
  const wrong = stored.flatMap((item) => {
    const seen = shown.find(({ id }) => id === item.id);
    // Images also show their menu and their name.
    const isSame = seen && seen.x === item.x && seen.y === item.y && seen.text.includes(item.text);
    return isSame ? [] : `${seen ? `shows ${lineOf(seen)}` : 'shows nothing'} instead of ${lineOf(item)}`;
  });
  return [...wrong, ...extra.map((item) => `shows ${lineOf(item)}, which isn't on the server`)];
}

async function storedItems(cloud: SoakCloud, boardId: string): Promise<Item[]> {
  return (await nodesOn(cloud, boardId)).map(({ id, position, data }) => ({
    id,
    x: Math.round(position.x),
    y: Math.round(position.y),
    text: String(data.textHtml ?? '').replace(/<[^>]*>/g, ''),
  }));
}

function shownItems(page: Page): Promise<Item[]> {
  return page.locator('.react-flow__node').evaluateAll((nodes) =>
    nodes.map((node) => {
      // m41 and m42 are the horizontal and vertical shift of the node's own transform. Zooming the
      // view transforms an ancestor, so these numbers stay comparable with the stored position
      // after the board was fitted to the window.
      const { m41, m42 } = new DOMMatrix(getComputedStyle(node).transform);
      return {
        id: node.getAttribute('data-id') ?? '',
        x: Math.round(m41),
        y: Math.round(m42),
        text: node.textContent ?? '',
      };
    }),
  );
}
