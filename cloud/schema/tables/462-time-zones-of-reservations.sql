-- Reservations are shown in the visitor's time zone. Without a time, the visitor has chosen only a date. Null: the form
-- came from a page that was published before the time zone was stored.
alter table api.vr_page_leads add column reservation_time_zone text;
alter table api.vr_page_leads add column reservation_has_time boolean not null default true;
