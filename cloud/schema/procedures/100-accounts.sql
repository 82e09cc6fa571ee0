-- Returns the account of the token. Clients can pass the account that they expect: the procedure fails if it is another
-- one, but the argument never changes who is signed in.
create function internal.signed_in_account(p_expected uuid default null) returns uuid language plpgsql stable as $$
begin
  if auth.uid() is null then
    raise exception 'auth_required' using errcode = '42501';
  end if;
  if p_expected <> auth.uid() then
    raise exception 'account_mismatch' using errcode = '42501';
  end if;
  return auth.uid();
end $$;

grant select, update (display_name) on profiles to authenticated;
create policy users_read_own_profile on profiles for select to authenticated using (id = (select auth.uid()));
create policy users_update_own_profile on profiles for update to authenticated using (id = (select auth.uid()));

-- After a sign-up by mail, the address is used as the name until the person chooses one.
create function internal.create_profile() returns trigger language plpgsql security definer set search_path = public as $$
begin
  insert into profiles (id, display_name)
  values (new.id, left(coalesce(nullif(trim(new.raw_user_meta_data ->> 'full_name'), ''), new.email), 120));
  return null;
end $$;
create trigger create_profile after insert on auth.users for each row execute function internal.create_profile();

-- Copies the name and picture of the social account that was used last.
create function sync_own_social_profile() returns table (display_name text, avatar_source_url text)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_account uuid := internal.signed_in_account();
  v_data jsonb;
  v_picture text;
begin
  select identity_data into v_data from auth.identities
  where user_id = v_account and provider in ('google', 'kakao') order by last_sign_in_at desc limit 1;
  if v_data is null then
    raise exception 'social_identity_not_found';
  end if;
  v_picture := coalesce(v_data ->> 'avatar_url', v_data ->> 'picture');
  return query
    update profiles set
      display_name = left(coalesce(nullif(trim(v_data ->> 'full_name'), ''), nullif(trim(v_data ->> 'name'), ''), v_data ->> 'email'), 120),
      avatar_source_url = case when v_picture like 'https://%' and char_length(v_picture) <= 2048 then v_picture end,
      updated_at = now()
    where id = v_account
    returning display_name, avatar_source_url;
end $$;

grant select, insert, update on account_signup_surveys to authenticated;
create policy own_survey on account_signup_surveys to authenticated using (user_id = (select auth.uid()));
