-- Figures of several projects for the home screen and the cards in lists. Projects that the account can't read are
-- omitted.

create function internal.readable_boards(p_board_ids text[], p_auth_refusal text) returns setof boards
language plpgsql stable security definer set search_path = public as $$
begin
  if auth.uid() is null then
    raise exception '%', p_auth_refusal using errcode = '42501';
  end if;
  return query select * from boards b
    where b.id = any (p_board_ids) and b.deleted_at is null and internal.board_role(b.id, auth.uid()) is not null;
end $$;

-- Accepts only times that programs can read. Postgres knows more formats, but a single one of them would make programs reject
-- the figures of all projects.
create function internal.planned_day(p_text text, p_utc_offset interval) returns date language sql stable as $$
  select case
    when p_text ~ '^\d{4}-\d{2}-\d{2}$' then internal.time_or_null(p_text || 'T00:00:00Z') at time zone 'UTC'
    when p_text ~ '^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(:[0-5]\d(\.\d{1,9})?)?(Z|[+-]\d{2}:?\d{2})?$' then
      internal.time_or_null(p_text) at time zone 'UTC' + p_utc_offset
  end::date
$$;

create function internal.plan_list(p_planning json, p_name text) returns json language sql immutable as $$
  select case when json_typeof(p_planning -> p_name) = 'array' then p_planning -> p_name else '[]' end
$$;

-- Lists read the schedules of up to 200 projects at once, so very long ones would block the cloud for everybody.
create function internal.plan_items(p_planning json, p_name text) returns setof json language sql immutable as $$
  select item from json_array_elements(internal.plan_list(p_planning, p_name)) as item limit 5000
$$;

-- Returns the stored end of an item, or that of its duration, like the chart. They differ if one person has changed the
-- duration of a task and another one has undone an earlier move.
create function internal.planned_end(p_item json) returns text language sql stable as $$
  select case
    when p_item ->> 'start' ~ '^\d{4}-\d{2}-\d{2}$' and json_typeof(p_item -> 'duration') = 'number'
      and (p_item ->> 'duration')::numeric between 1 and 36525
    then to_char(internal.planned_day(p_item ->> 'start', '0') + ceil((p_item ->> 'duration')::numeric)::integer, 'YYYY-MM-DD')
    else p_item ->> 'end'
  end
$$;

-- Returns the items of a plan with their days. Items with a time use the day in the time zone of the client. All-day
-- items are stored as dates, and their end is the following day. Items without a valid start are omitted. So are groups
-- of tasks: nobody marks them as done, so they would be overdue forever.
create function internal.planned_items(p_planning json, p_utc_offset interval)
returns table (kind text, item json, first_day date, last_day date) language sql stable as $$
  select kind, item, first_day, greatest(first_day, last_day - (all_day and last_day is not null)::integer)
  from (
    select kind, item, item ->> 'start' ~ '^\d{4}-\d{2}-\d{2}$' as all_day,
      internal.planned_day(item ->> 'start', p_utc_offset) as first_day,
      coalesce(internal.planned_day(internal.planned_end(item), p_utc_offset),
        internal.planned_day(item ->> 'start', p_utc_offset)) as last_day
    from (
      with tasks as materialized (
        select item, item ->> 'parent' as parent from internal.plan_items(p_planning, 'ganttTasks') as item
      )
      select 'event' as kind, item from internal.plan_items(p_planning, 'calendarEvents') as item
      union all
      select 'task', item from tasks where item ->> 'id' not in (select parent from tasks where parent is not null)
    ) as items
    where char_length(coalesce(item ->> 'id', '')) between 1 and 200
  ) as dated
  where first_day between '0001-01-01' and '9999-12-31'
$$;

create function internal.task_progress(p_task json) returns numeric language sql immutable as $$
  select case when json_typeof(p_task -> 'progress') = 'number' then least(greatest((p_task ->> 'progress')::numeric, 0), 100) end
$$;

create function internal.planned_item_record(p_kind text, p_item json) returns jsonb language sql immutable as $$
  select jsonb_build_object('id', p_item ->> 'id', 'start', p_item ->> 'start', 
    'end', case when internal.planned_day(internal.planned_end(p_item), '0') is not null then internal.planned_end(p_item) end,
    'status', left(p_item ->> 'status', 40), 'color', left(p_item ->> 'color', 80))
  || case p_kind
    when 'event' then jsonb_build_object('title', left(p_item ->> 'title', 200), 'allDay', p_item ->> 'allDay' = 'true')
    else jsonb_build_object('text', left(p_item ->> 'text', 200),
      'type', case when p_item ->> 'type' in ('milestone', 'summary') then p_item ->> 'type' else 'task' end,
      'progress', internal.task_progress(p_item))
  end
$$;

-- Returns at most 50 items per project and 300 in total. `truncated` is true if a project has more.
create function read_board_upcoming_planning(p_board_ids text[], p_from date, p_to date)
returns table (board_id text, calendar_events jsonb, gantt_tasks jsonb, truncated boolean, read_only boolean)
language plpgsql stable security definer set search_path = public as $$
#variable_conflict use_column
begin
  if p_from is null or p_to is null or p_to - p_from not between 0 and 30 or cardinality(p_board_ids) > 200 then
    raise exception 'home_upcoming_input_invalid' using errcode = '22023';
  end if;
  return query
    with planned as (
      select b.id, p.kind, p.item, row_number() over (partition by b.id order by p.first_day, p.item ->> 'id') as place
      -- Include one more day on each side, because the time zone of the client is unknown.
      from internal.readable_boards(p_board_ids, 'home_upcoming_auth_required') as b, internal.planned_items(b.planning_json, '0') as p
      where p.first_day <= p_to + 1 and p.last_day >= p_from - 1
    ), counted as (
      select *, place <= 50 and row_number() over (order by place, id) <= 300 as shown from planned
    )
    select id,
      coalesce(jsonb_agg(internal.planned_item_record(kind, item) order by place) filter (where shown and kind = 'event'), '[]'),
      coalesce(jsonb_agg(internal.planned_item_record(kind, item) order by place) filter (where shown and kind = 'task'), '[]'),
      bool_or(not shown), not internal.may_edit_board(id, auth.uid())
    from counted group by id;
end $$;

create function internal.count_documents(p_board_id text) returns jsonb language sql stable set search_path = public as $$
  select jsonb_build_object(
    'pages', (select count(*) from pages where board_id = p_board_id and deleted_at is null),
    'sheets', (select count(*) from api.sheets where board_id = p_board_id and deleted_at is null),
    'slides', (select count(*) from api.drawing_documents where board_id = p_board_id and deleted_at is null),
    -- Word and Hangul files count as documents, like pages.
    'office', (select count(*) from api.office_files where board_id = p_board_id and deleted_at is null
      and kind in ('hwp', 'hwpx', 'docx')))
$$;

create function read_board_list_summaries(p_board_ids text[], p_from date, p_utc_offset_minutes integer)
returns table (board_id text, calendar_count integer, gantt_count integer, page_count integer, sheet_count integer, slide_count integer,
  canvas_count integer, doc_count integer, next_kind text, next_start date, next_title text)
language plpgsql stable security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_offset interval := make_interval(mins => p_utc_offset_minutes);
begin
  if p_from is null or p_utc_offset_minutes not between -840 and 840 or cardinality(p_board_ids) > 200 then
    raise exception 'board_list_summaries_input_invalid' using errcode = '22023';
  end if;
  return query
    select b.id, (select count(*)::integer from internal.plan_items(b.planning_json, 'calendarEvents')),
      (select count(*)::integer from internal.plan_items(b.planning_json, 'ganttTasks')),
      (documents.counts ->> 'pages')::integer, (documents.counts ->> 'sheets')::integer, (documents.counts ->> 'slides')::integer,
      (select count(*)::integer from board_canvases c where c.board_id = b.id and c.deleted_at is null and c.backup_of_canvas_id is null),
      (documents.counts ->> 'office')::integer, upcoming.kind, upcoming.first_day, upcoming.title
    from internal.readable_boards(p_board_ids, 'board_list_summaries_auth_required') as b
    cross join internal.count_documents(b.id) as documents(counts)
    left join lateral (
      select p.kind, p.first_day, left(coalesce(p.item ->> 'title', p.item ->> 'text', ''), 80) as title
      from internal.planned_items(b.planning_json, v_offset) as p
      where p.first_day >= p_from
        and p.item ->> 'status' is distinct from 'done'
        and (p.kind = 'event' or coalesce(internal.task_progress(p.item), 0) < 100)
      order by p.first_day, p.item ->> 'id' limit 1
    ) as upcoming on true;
end $$;

-- Returns when a document of each project was edited last, by project id. The time of the project itself must not change with
-- its documents: it belongs to the revision for which clients send the asset references.
create function read_document_edit_times() returns jsonb
language sql stable security definer set search_path = public as $$
  with readable as (
    select id from boards where user_id = auth.uid()
    union select board_id from board_memberships where member_user_id = auth.uid() and status = 'active'
    union select board_id from board_external_editors where user_id = auth.uid()
    union select b.id from organization_members m join projects_v2 w on w.org_id = m.organization_id
      join boards b on b.real_project_id = w.id where m.user_id = auth.uid()
  )
  select coalesce(jsonb_object_agg(board_id, edited_at), '{}') from (
    select d.board_id, max(d.updated_at) as edited_at from readable r join internal.documents() d on d.board_id = r.id
    where d.deleted_at is null group by d.board_id
  ) as edits
$$;
