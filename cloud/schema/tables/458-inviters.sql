-- Guest links that let people edit a team's project end when the person who created them leaves the team.
alter table api.board_links add column created_by uuid references auth.users on delete set null;
create index on api.board_links (created_by);

-- Earlier versions kept the invitations of former admins, who could return with one for an admin. These end here. Since then,
-- an admin who becomes an editor keeps the invitations, but only for editors.
create temporary table former_inviters as
select i.id from organization_invites i where i.status = 'pending' and not exists (select from organization_members m
  where m.organization_id = i.organization_id and m.user_id = i.invited_by and m.role <> 'editor')
union all
select i.id from board_external_invites i join boards b on b.id = i.board_id join projects_v2 w on w.id = b.real_project_id
where i.status = 'pending' and not exists (select from organization_members m
  where m.organization_id = w.org_id and m.user_id = i.invited_by and m.role <> 'editor');
update organization_invites set status = 'revoked', updated_at = now() where id in (select id from former_inviters);
update board_external_invites set status = 'revoked', updated_at = now() where id in (select id from former_inviters);
drop table former_inviters;
