-- Invitations to a project end when the person leaves or is removed. Earlier versions kept the older links of former
-- members, and checked them when they were opened.
update api.link_invites i set status = 'revoked'
from auth.users u join board_memberships m on m.member_user_id = u.id
where u.email = i.email and m.board_id = i.board_id and m.status = 'revoked' and m.updated_at >= i.created_at
  and i.status = 'pending';
