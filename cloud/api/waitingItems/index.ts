/**
 * Receives sheets, notes, Word and Hangul documents from AI programs, and photos from phones. The desktop program
 * places a card for each on the board.
 */
import { z } from 'zod';
import { writeDocx } from '../../../server/shared/officeFormats/docxWrite.ts';
import { writeHwpx } from '../../../server/shared/officeFormats/hwpxWrite.ts';
import { newWorkbook } from '../../../src/shared/office/newWorkbook.ts';
import type { PageBlock } from '../../../src/shared/pages/pageBlocks.ts';
import type { Cloud, RouteFamily } from '../../contract.ts';
import { recordConnection } from '../aiConnections/connections.ts';
import { storeOfficeFileWithoutCard } from '../officeFiles/versions.ts';
import { Refusal, requireBody } from '../refusal.ts';

/**
 * Common fields of the kinds that AI programs send. Titles and names are trimmed before their
 * length is checked, so one that consists only of spaces is refused.
 */
const place = {
  boardId: z.string().min(1).max(128),
  title: z.string().trim().min(1).max(200),
  /** Name of the AI program in the list of connections. */
  clientName: z.string().trim().min(1).max(120).default('AI'),
};
const text = z.string().max(100_000);
/**
 * The key must be sent, but its value may be null.
 */
const side = z.int().min(1).max(100_000).nullable();
/** The file is already uploaded to the account. */
const photo = z.strictObject({
  kind: z.literal('photo'),
  boardId: place.boardId,
  canvasId: z.string().min(1).max(128),
  id: z.uuid(),
  assetId: z.string().regex(/^[0-9a-f]{64}$/),
  mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp', 'image/gif']),
  width: side,
  height: side,
  fileName: z.string().max(200),
  photoDate: z.string().regex(/^\d{8}$/),
});
const cell = z.union([z.string().max(32_767), z.number(), z.boolean(), z.null()]);
/**
 * The kind selects the shape, and unknown fields are refused. A sheet can have at most 5000 rows
 * of 200 cells, which is one million.
 */
const body = z.discriminatedUnion('kind', [
  /** Text that starts with "=" is a formula. */
  z.strictObject({ kind: z.literal('sheet'), ...place, rows: z.array(z.array(cell).max(200)).max(5000) }),
  z.strictObject({ kind: z.literal('note'), ...place, text }),
  z.strictObject({ kind: z.literal('document'), ...place, format: z.enum(['docx', 'hwpx']), text }),
  photo,
]);

export const family: RouteFamily = {
  name: 'waiting items',
  routes: {
    async 'POST /api/board-items/waiting'({ user, headers, body: sent }, cloud) {
      const item = requireBody(body, sent, 'waiting_item_invalid');
      if (item.kind === 'photo') {
        // The board and the canvas are separate arguments of the database function; all remaining
        // fields, including the kind, are stored as one JSON object.
        const { boardId, canvasId, ...file } = item;
        // Returns before the connection is recorded, because photos have no clientName.
        return { body: await storeItem(cloud, 'photo', [user.id, boardId, canvasId, JSON.stringify(file)]) };
      }
      await recordConnection(cloud, { user, headers }, item.clientName);
      if (item.kind === 'document') {
        const document = { title: item.title, blocks: paragraphsOf(item.text) };
        const bytes = item.format === 'docx' ? writeDocx(document) : writeHwpx(document);
        // The new kind must come after the spread, so that 'docx' or 'hwpx' replaces 'document'.
        return { body: await storeOfficeFileWithoutCard(cloud, user, { ...item, kind: item.format, bytes }) };
      }
      const content = item.kind === 'sheet' ? newWorkbook('Sheet1', item.rows) : paragraphsOf(item.text);
      // The order of the values is that of the parameters $1 to $4 in storeItem.
      return { body: await storeItem(cloud, item.kind, [user.id, item.boardId, item.title, JSON.stringify(content)]) };
    },
  },
};

/**
 * Calls internal.leave_sheet, leave_note or leave_photo with exactly four values. Function names
 * and types can't be bound as parameters, so they are built into the statement; the type of kind
 * limits them to these three. The cast matters because Postgres also selects a function by its
 * argument types, and only the photo function takes jsonb.
 */
async function storeItem(cloud: Cloud, kind: 'sheet' | 'note' | 'photo', values: readonly string[]): Promise<object> {
  const form = kind === 'photo' ? 'jsonb' : 'json';
  const [left] = await cloud.database.sql<{ answer: { success: boolean; error?: string } }>(
    `select internal.leave_${kind}($1, $2, $3, $4::${form}) as answer`,
    values,
  );
  if (left?.answer.success === true) return left.answer;
  // The database function reports failures in its answer and not as an SQL error. An unknown board
  // becomes status 404 and everything else 422, with a general code if the answer is absent or
  // names no error.
  const error = left?.answer.error ?? 'waiting_item_failed';
  throw new Refusal(error === 'board_not_found' ? 404 : 422, error);
}

/**
 * Makes one paragraph for each line. For example, "a", a blank line and "b" become three blocks,
 * and the middle one has an empty content list, so the spacing of the text is kept.
 */
function paragraphsOf(text: string): PageBlock[] {
  return text
    .split('\n')
    .map((line) => ({ type: 'paragraph', content: line ? [{ type: 'text', text: line, styles: {} }] : [] }));
}
