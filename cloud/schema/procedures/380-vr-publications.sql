-- Deletes a stored file of published tours together with the last generation that uses it.
create function internal.remove_unused_vr_objects() returns trigger language plpgsql security definer set search_path = public as $$
begin
  delete from api.objects o using removed r
  where o.bucket = 'tarvexboard-vr' and o.key = r.object_key
    and not exists (select from api.vr_generation_files f where f.object_key = o.key);
  return null;
end $$;
create trigger remove_unused_vr_objects after delete on api.vr_generation_files
referencing old table as removed for each statement execute function internal.remove_unused_vr_objects();
