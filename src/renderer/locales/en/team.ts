import type { English } from '../english.ts';
import type korean from '../ko/team.ts';

const team: English<typeof korean> = {
  create: {
    title: 'Create a team',
    name: 'Team name',
    hint: 'Your team members see this name. You can change it later.',
    submit: 'Create',
    done: 'Created the team “{{name}}”. Now invite your people.',
    another: 'New team',
  },
  settings: 'Team settings',
  settingsOf: 'Settings of {{name}}',
  newFolderOf: 'New folder in {{name}}',
  tabs: { people: 'Members', usage: 'AI usage' },
  name: 'Team name',
  rename: 'Save',
  renamed: 'Renamed the team.',
  failed: 'Couldn’t load the team.',
  gone: 'You’re no longer a member of this team.',
  roles: { owner: 'Owner', admin: 'Admin', editor: 'Editor' },
  roleDetails: {
    admin: 'Admins can invite and remove people, and delete projects.',
    editor: 'Editors can create and edit all projects of the team.',
  },
  inviteRole: 'Invite as',
  roleOf: 'Role of {{name}}',
  joined: 'Joined {{date}}',
  invitedAs: 'Invited as {{role}} · expires {{date}}',
  memberMenu: 'Options for {{name}}',
  formerMember: 'Former member',
  remove: {
    action: 'Remove from team',
    question: 'Remove {{name}} from the team?',
    detail:
      'They’ll lose access to the team’s projects right away. Their work stays in the team. Invitations that they sent and that nobody has accepted yet will be canceled.',
    linksStay:
      'Any edit links they created for guests will stop working, so send your clients new ones. Other guest links that they got as an admin may keep working. You can revoke them in your account, under “Boards with guest links”.',
    confirm: 'Remove',
  },
  transfer: {
    action: 'Make owner',
    question: 'Transfer the team to {{name}}?',
    detail: 'Once {{name}} accepts, they’ll own the team and you’ll be an admin.',
    confirm: 'Send request',
    sent: 'Waiting for {{name}} to accept. They’ll then own the team.',
    cancel: 'Cancel request',
    received: '{{name}} asked you to become the owner of this team.',
    accept: 'Accept',
    decline: 'Decline',
    accepted: 'You now own the team.',
  },
  leave: {
    action: 'Leave team',
    question: 'Leave “{{name}}”?',
    detail:
      'You’ll lose access to the team’s projects. Your work stays in the team. Any edit links you created for guests will stop working, and invitations that nobody has accepted yet will be canceled.',
    confirm: 'Leave',
    done: 'You left “{{name}}”.',
    owner: 'To leave the team, make another member the owner first.',
  },
  usage: {
    empty: 'No AI usage yet',
    emptyDetail: 'What your team creates with AI on team boards appears here.',
    more: 'Show older',
    moreFailed: 'Couldn’t load older entries.',
    somebody: 'Deleted user',
    deletedBoard: 'Deleted project',
  },
  project: {
    members: 'Everyone in “{{team}}” can edit this project.',
    manageTeam: 'Manage members',
    seeTeam: 'See members',
    asGuest: 'You’re a guest in this project.',
    inviteGuest: 'Invite a guest by email',
    guestHint: 'Share only this project with someone outside the team.',
    guests: 'Guests',
    noGuests: 'No guests yet.',
  },
  trashOf: 'Choose a trash',
  trashHint: 'To see deleted team projects, choose the team above.',
  trashOfManagers: 'Deleted team projects can be restored by the team’s owner or an admin.',
  refused: {
    closeBoardsBeforeAccept:
      'Close the open boards of this team first, also on your other computers. Then accept again.',
    exists: 'This person already has access.',
    notAllowed: 'You don’t have permission to do this.',
    changed: 'Something changed in the meantime. Check again.',
    name: 'Team names can have up to {{MAX_TEAM_NAME_LENGTH}} characters.',
    noAccount: 'Couldn’t find this account. Invite them by email address instead.',
    busy: 'Another change is still running. Try again in a moment.',
    other: 'Something went wrong. If it keeps happening, contact support.',
  },
};

export default team;
