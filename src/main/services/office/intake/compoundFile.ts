/** Compound files, the container of Hangul 5 documents and of protected Office files. */

/** The possible sector sizes, as powers of 2. */
const SIZES = [9, 12];
const FREE = 0xffffffff;
/** Higher numbers are marks, such as the end of a chain. */
const MAX_SECTOR = 0xfffffffa;
/** Positions in the header. It lists the first 109 sectors of the table itself, and further lists are chained. */
const TABLE_LENGTH = 44;
const NEXT_TABLE_LIST = 68;
const FURTHER_LISTS = 72;
const TABLE_LIST = 76;
const TABLE_LIST_LENGTH = 109;

/**
 * Returns false if the end of the file is missing, for example because the editor was killed while saving. The file
 * contains a table with one entry for each of its sectors, so this only looks for used sectors behind the end.
 */
export function isCompleteCompoundFile(content: Buffer): boolean {
  const exponent = content.length >= 512 ? content.readUInt16LE(30) : 0;
  // Other programs may understand a layout that we don't know.
  if (!SIZES.includes(exponent)) return true;
  const size = 2 ** exponent;
  const startOf = (sector: number) => (sector + 1) * size;
  const isWhole = (sector: number) => startOf(sector) + size <= content.length;
  const entriesAt = (start: number, count: number) =>
    Array.from({ length: count }, (_, index) => content.readUInt32LE(start + index * 4));

  const tableSectors = entriesAt(TABLE_LIST, TABLE_LIST_LENGTH);
  // Files above 7 MB have further lists. Some programs don't mark the end of the chain or the unused entries of the last
  // list, so only the numbers in the header tell where both end. A damaged chain can be a circle.
  const lists = new Set<number>();
  let next = content.readUInt32LE(NEXT_TABLE_LIST);
  while (lists.size < content.readUInt32LE(FURTHER_LISTS) && next <= MAX_SECTOR && !lists.has(next)) {
    if (!isWhole(next)) return false;
    lists.add(next);
    const entries = entriesAt(startOf(next), size / 4);
    next = entries.pop() ?? FREE;
    for (const entry of entries) tableSectors.push(entry);
  }
  const used = tableSectors.slice(0, content.readUInt32LE(TABLE_LENGTH)).filter((sector) => sector <= MAX_SECTOR);
  return used.every((sector, index) => {
    if (!isWhole(sector)) return false;
    const last = entriesAt(startOf(sector), size / 4).findLastIndex((entry) => entry !== FREE);
    // Some programs don't fill the last sector.
    return last < 0 || startOf((index * size) / 4 + last) < content.length;
  });
}
