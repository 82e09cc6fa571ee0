-- Guests see the beginning of the documents whose cards are on the board. Links of earlier versions showed only the titles,
-- and the people who created them may rely on that.
alter table api.board_links add column shows_previews boolean not null default false;
