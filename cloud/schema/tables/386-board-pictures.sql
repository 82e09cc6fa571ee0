-- Defines who has added which picture to a project. The picture is read from that person's storage, even after the
-- person has left. Nobody else can make a project show it; otherwise knowing the id of a private picture would be
-- enough to read it.
create table api.board_pictures (
  board_id text not null references boards on delete cascade,
  asset_id text not null,
  user_id uuid not null references auth.users on delete cascade,
  primary key (board_id, asset_id, user_id)
);

-- For existing projects, assume that the people who share them have added the pictures.
insert into api.board_pictures
select distinct people.board_id, object.asset_id, object.owner_user_id
from (
  select id as board_id, user_id from boards where user_id is not null
  union select board_id, member_user_id from board_memberships
  union select b.id, m.user_id from boards b join projects_v2 w on w.id = b.real_project_id
    join organization_members m on m.organization_id = w.org_id
) as people
join api.asset_objects as object on object.owner_user_id = people.user_id
join (
  select id as board_id, concat(thumbnail_asset_id, ' ', planning_json) as content from boards
  union all select board_id, concat(nodes_json, global_references_json, object_analysis_json, draw_strokes_map_json) from board_canvases
  union all select board_id, content::text from pages
  union all select board_id, media_asset_ids::text from api.drawing_documents
  union all select board_id, media_asset_ids::text from board_review_comments
) as body on body.board_id = people.board_id and position(object.asset_id in body.content) > 0;
