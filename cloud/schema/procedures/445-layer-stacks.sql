-- Keeps the pictures of a stack stored until the stack is deleted.
create function internal.settle_layer_references() returns trigger language plpgsql security definer set search_path = public as $$
begin
  delete from api.asset_references where ref_type = 'layer_stack' and ref_id = old.owner || ':' || old.id;
  if tg_op = 'DELETE' then
    return null;
  end if;
  insert into api.asset_references (ref_type, ref_id, asset_id, user_id, board_id)
    select distinct 'layer_stack', new.owner || ':' || new.id, asset_id, new.user_id, new.board_id
    from internal.asset_ids_in(json_build_array(new.source_asset_id, new.layers, new.versions)) as asset_id;
  return null;
end $$;
create trigger settle_layer_references after update or delete on api.layer_stacks
  for each row execute function internal.settle_layer_references();
