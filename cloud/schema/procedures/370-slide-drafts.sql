-- Drafts of slides from AI programs. A program claims a draft, creates a document from it and reports the document's
-- id. Other programs can't claim the draft for 10 minutes.

create function internal.is_claimed_elsewhere(p_draft api.slide_drafts, p_session uuid) returns boolean language sql stable as $$
  select coalesce(p_draft.claimed_by <> p_session and p_draft.claimed_at > now() - interval '10 minutes', false)
$$;

create function rpc_markup_ai_drafts_list_v2(p_board_id text, p_session_id uuid) returns jsonb
language sql stable security definer set search_path = public as $$
  select jsonb_build_object('success', true, 'drafts', coalesce(jsonb_agg(jsonb_build_object(
    'id', d.id, 'title', d.title, 'clientName', d.client_name, 'pageCount', d.page_count, 'createdAt', d.created_at,
    'busy', internal.is_claimed_elsewhere(d, p_session_id), 'documentId', d.document_id, 'afterPageId', d.after_page_id)
    order by d.created_at desc), '[]'))
  from api.slide_drafts d left join api.drawing_documents t on t.id = d.document_id
  where d.board_id = p_board_id and d.draft is not null and t.deleted_at is null
    and internal.may_use_waiting_items(p_board_id)
$$;

-- Locks and returns the waiting draft, or the reason why this program can't have it.
create function internal.slide_draft_for(p_draft_id uuid, p_session uuid, out refusal text, out draft api.slide_drafts)
language plpgsql as $$
begin
  select * into draft from api.slide_drafts where id = p_draft_id for update;
  refusal := case
    when draft.id is null or not internal.may_use_waiting_items(draft.board_id) then 'markup_ai_draft_not_found'
    when draft.draft is null then 'markup_ai_draft_finished'
    when internal.is_claimed_elsewhere(draft, p_session) then 'markup_ai_draft_busy' end;
end $$;

create function rpc_markup_ai_draft_claim(p_draft_id uuid, p_session_id uuid) returns json
language plpgsql security definer set search_path = public as $$
declare
  v_found record := internal.slide_draft_for(p_draft_id, p_session_id);
  v_draft api.slide_drafts := v_found.draft;
begin
  if v_found.refusal is not null then
    return internal.refusal(v_found.refusal);
  end if;
  update api.slide_drafts set claimed_by = p_session_id, claimed_at = now() where id = p_draft_id;
  return json_build_object('success', true, 'boardId', v_draft.board_id, 'title', v_draft.title, 'draft', v_draft.draft,
    'documentId', v_draft.document_id, 'afterPageId', v_draft.after_page_id);
end $$;

create function rpc_markup_ai_draft_release(p_draft_id uuid, p_session_id uuid) returns jsonb
language plpgsql security definer set search_path = public as $$
begin
  update api.slide_drafts set claimed_by = null, claimed_at = null where id = p_draft_id and claimed_by = p_session_id;
  return '{"success": true}';
end $$;

-- Deletes the content of a finished draft and keeps only the name of the AI program. A repeated report returns the same
-- result.
create function rpc_markup_ai_draft_finish(p_draft_id uuid, p_session_id uuid, p_document_id text) returns jsonb
language plpgsql security definer set search_path = public as $$
begin
  update api.slide_drafts set draft = null, finished_document_id = p_document_id
  where id = p_draft_id and claimed_by = p_session_id and coalesce(finished_document_id, p_document_id) = p_document_id
    and internal.may_edit_board(board_id, internal.signed_in_account());
  return case when found then '{"success": true}' else internal.refusal('markup_ai_draft_not_claimed') end;
end $$;

create function rpc_markup_ai_draft_discard(p_draft_id uuid, p_session_id uuid) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_found record := internal.slide_draft_for(p_draft_id, p_session_id);
begin
  if v_found.refusal is not null then
    return internal.refusal(v_found.refusal);
  end if;
  delete from api.slide_drafts where id = p_draft_id;
  return '{"success": true}';
end $$;
