-- Defines who has placed which image document on a shared project. The project shows only the versions of these people.
-- Otherwise, a person who knows the id of a document could open it by adding it to any project.
create table api.placed_image_documents (
  board_id text not null references boards on delete cascade,
  doc_id text not null,
  -- Null for guests and deleted accounts. Their entries stay, so that nobody else counts as the first.
  user_id uuid references auth.users on delete set null,
  placed_at timestamptz not null default now(),
  unique (board_id, doc_id, user_id)
);

-- For existing projects, assume that the owner and the members have placed their own documents. Documents of members
-- that are also on another project were probably added there by somebody who only knew the id.
with shown as (
  select distinct c.board_id, node #>> '{data,imageDocRef,docId}' as doc_id
  from board_canvases c, json_array_elements(c.nodes_json) as node where position('"imageDocRef"' in c.nodes_json::text) > 0
)
insert into api.placed_image_documents (board_id, doc_id, user_id)
select shown.board_id, d.id, d.user_id
from shown join boards b on b.id = shown.board_id join api.image_documents d on d.id = shown.doc_id
where b.user_id = d.user_id
  or exists (select from board_memberships m where m.board_id = b.id and m.member_user_id = d.user_id)
    and not exists (select from shown other where other.doc_id = d.id and other.board_id <> b.id);

-- The documents of former members now belong to the owners of the projects.
create temporary table former on commit drop as
select b.id as project_id, b.user_id as heir, d.*
from api.placed_image_documents p
join boards b on b.id = p.board_id and b.user_id <> p.user_id
join api.image_documents d on d.user_id = p.user_id and d.id = p.doc_id
join board_memberships m on m.board_id = b.id and m.member_user_id = p.user_id and m.status = 'revoked';
insert into api.image_documents (id, user_id, revision, save_id, doc, preview, updated_at)
select distinct on (heir, id) id, heir, revision, save_id, doc, preview, updated_at + interval '1 microsecond' from former order by heir, id, updated_at desc
on conflict (owner, id) do update set revision = excluded.revision, save_id = excluded.save_id, doc = excluded.doc,
  preview = excluded.preview, updated_at = excluded.updated_at
where image_documents.updated_at < excluded.updated_at;
insert into api.placed_image_documents (board_id, doc_id, user_id) select project_id, id, heir from former on conflict do nothing;
insert into api.board_pictures (board_id, asset_id, user_id)
select former.project_id, o.asset_id, o.owner_user_id
from former join api.asset_objects o on o.owner_user_id = former.user_id and position(o.asset_id in former.doc::text) > 0
on conflict do nothing;
insert into api.asset_references (ref_type, ref_id, asset_id, board_id)
select 'image_document_on_board', former.project_id || ':' || former.id, o.asset_id, former.project_id
from former join api.asset_objects o on o.owner_user_id = former.user_id and position(o.asset_id in former.doc::text) > 0
on conflict do nothing;
