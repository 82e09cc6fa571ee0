/**
 * Lists the images of a page in document order. The server looks in the same places to protect images from deletion.
 */
import { isRecord, listOf, recordOf } from '../records/looseValues.ts';
import { PAGE_INLINE_IMAGE_TYPE, parsePageAssetUrl } from './pageBlocks.ts';

export function extractPageImageAssetIds(blocks: unknown): string[] {
  const result: string[] = [];
  collectPageImageAssetIds(blocks, new Set(), result);
  return result;
}

/** Adds ids that aren't in `seen` to `seen` and `result`. */
export function collectPageImageAssetIds(blocks: unknown, seen: Set<string>, result: string[]): void {
  const waiting = listOf(blocks).toReversed();
  while (waiting.length > 0) {
    const block = recordOf(waiting.pop());
    for (const url of [block.type === 'image' && recordOf(block.props).url, ...inlineAddresses(block.content)]) {
      const assetId = parsePageAssetUrl(url);
      if (assetId === null || seen.has(assetId)) continue;
      seen.add(assetId);
      result.push(assetId);
    }
    for (const child of listOf(block.children).toReversed()) waiting.push(child);
  }
}

function inlineAddresses(content: unknown): unknown[] {
  const items = Array.isArray(content) ? content : listOf(recordOf(content).rows).flatMap(itemsOfRow);
  return items
    .filter((item) => isRecord(item) && item.type === PAGE_INLINE_IMAGE_TYPE)
    .map((item) => recordOf(item.props).url);
}

function itemsOfRow(row: unknown): unknown[] {
  return listOf(recordOf(row).cells).flatMap((cell) => (Array.isArray(cell) ? cell : listOf(recordOf(cell).content)));
}
