/**
 * Receives slides that AI programs create for a board. The desktop program lists them there and converts them to
 * documents.
 */
import { z } from 'zod';
import { formatSlideDraftErrors, validateSlideDraft } from '../../../src/shared/drawing/slideDraft/slideDraft.ts';
import type { Cloud, CloudUser, RouteFamily } from '../../contract.ts';
import { recordConnection } from '../aiConnections/connections.ts';
import { Refusal, requireBody } from '../refusal.ts';

const body = z.strictObject({
  boardId: z.string().min(1).max(128),
  /** Name of the AI program, shown next to the draft. */
  clientName: z.string().trim().min(1).max(120).default('AI'),
  draft: z.unknown(),
  /** Set if the slides belong to an existing document: its id, and the page that they revise. */
  documentId: z.string().max(128).optional(),
  afterPageId: z.string().max(128).optional(),
});

export const family: RouteFamily = {
  name: 'slide drafts',
  routes: {
    async 'POST /api/markup/slide-drafts'({ user, headers, body: sent }, cloud) {
      const request = requireBody(body, sent, 'slide_draft_request_invalid');
      const { boardId, clientName, draft, documentId = null, afterPageId = null } = request;
      const knownAssetIds = await picturesOfBoard(cloud, user, boardId);
      const result = validateSlideDraft(draft, { knownAssetIds });
      if (!result.ok) throw new Refusal(422, 'slide_draft_invalid', { message: formatSlideDraftErrors(result) });
      const { title, pages } = result.draft;
      const [left] = await cloud.database.sql<{ id: string }>(
        `insert into api.slide_drafts (board_id, client_name, title, page_count, draft, document_id, after_page_id)
           select $1, $2, $3, $4, $5::json, $6, $7
           where $6::text is null or exists (
             select from api.drawing_documents where id = $6 and board_id = $1 and deleted_at is null
           )
           returning id`,
        [boardId, clientName, title, pages.length, JSON.stringify(draft), documentId, documentId && afterPageId],
      );
      if (!left) throw new Refusal(404, 'markup_document_not_found');
      await recordConnection(cloud, { user, headers }, clientName);
      return { body: { success: true, draftId: left.id } };
    },
  },
};

/**
 * Returns the pictures of the board that the account can read: another member may not notice that a draft contains their
 * private picture, which was only added by its id. Throws a refusal if the account may not edit the board.
 */
async function picturesOfBoard(cloud: Cloud, user: CloudUser, boardId: string): Promise<string[]> {
  const [board] = await cloud.database.sql<{ allowed: boolean }>(
    `select internal.may_edit_board(id, $2) as allowed from public.boards where id = $1 and deleted_at is null`,
    [boardId, user.id],
  );
  if (!board?.allowed) throw new Refusal(404, 'board_not_found');
  await cloud.database.sql('select internal.settle_board_references($1)', [boardId]);
  const pictures = await cloud.database.sql<{ asset_id: string }>(
    `select distinct asset_id from api.asset_references r where board_id = $1 and (internal.sharing_mode($1) = 'private'
       or exists (select from api.asset_objects o where o.owner_user_id = $2 and o.asset_id = r.asset_id)
       or exists (select from internal.objects_on_board($1) o where o.asset_id = r.asset_id)
       or exists (select from internal.team_object($1, $2, r.asset_id)))`,
    [boardId, user.id],
  );
  return pictures.map((picture) => picture.asset_id);
}
