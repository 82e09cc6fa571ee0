-- When the person left the project or was removed. From then on, only a newer invitation gives access again. Null if the
-- access ended together with the sharing or with the access to the folder, because it then returns with them.
alter table board_memberships add column left_at timestamptz;

-- While a project is shared, memberships usually end one by one.
update board_memberships m set left_at = m.updated_at
from board_share_settings s where s.board_id = m.board_id and s.sharing_mode = 'shared' and m.status = 'revoked';
