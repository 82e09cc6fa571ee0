-- Lists of slides contain this title. Programs limit it, but the server has accepted any length.
alter table api.drawing_documents drop column title;
alter table api.drawing_documents add column title text generated always as (left(manifest ->> 'title', 200)) stored;
