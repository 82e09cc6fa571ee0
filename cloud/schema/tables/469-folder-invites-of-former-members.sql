-- Invitations to a folder end when the person leaves one of its projects or is removed from it. Earlier versions kept them.
update project_invites i set status = 'revoked'
from boards b join board_memberships m on m.board_id = b.id
where b.project_id = i.project_id and m.member_user_id = i.invitee_user_id and m.status = 'revoked' and m.left_at >= i.created_at
  and i.status = 'pending';
