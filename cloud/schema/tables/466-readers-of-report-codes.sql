-- The accounts that have set or looked up the access code of a team's tour report. When one of them leaves the team, the
-- code is replaced. It isn't known who has looked up the existing codes, so assume that all members have.
alter table api.vr_publications add column report_code_readers uuid[] not null default '{}';
update api.vr_publications p
set report_code_readers = array(select m.user_id from organization_members m where m.organization_id = p.organization_id)
where report_code is not null and organization_id is not null;
