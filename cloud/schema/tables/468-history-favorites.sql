-- Users no longer star their own results.
drop table api.history_favorites;
