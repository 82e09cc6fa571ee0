import type { Cloud } from '../../../contract.ts';

type Mail = Parameters<Cloud['sendMail']>[0];

/**
 * Sends the email about an invitation that is already stored. If this fails, the invitation is still in the inbox of the
 * program. An error here would report it as failed, and the same request again would send no email.
 */
export async function sendInvitationMail(cloud: Cloud, mail: Mail): Promise<void> {
  await cloud.sendMail(mail).catch((error) => console.error('[cloud] An invitation was not sent:', error));
}

export function invitationMail(to: string, teamName: string): Mail {
  return {
    to,
    subject: `Tarvexbrd 팀 초대 · Invitation to the team "${teamName}"`,
    text:
      `"${teamName}" 팀에 초대되었습니다. Tarvexbrd에서 이 주소로 로그인하면 초대를 수락할 수 있습니다.\n` +
      `You have been invited to the team "${teamName}". Sign in to Tarvexbrd with this address to accept.`,
  };
}

export function boardInvitationMail(to: string, boardName: string): Mail {
  return {
    to,
    subject: `Tarvexbrd 프로젝트 초대 · Invitation to the project "${boardName}"`,
    text:
      `"${boardName}" 프로젝트에 초대되었습니다. Tarvexbrd에서 이 주소로 로그인하면 초대를 수락할 수 있습니다.\n` +
      `You have been invited to the project "${boardName}". Sign in to Tarvexbrd with this address to accept.`,
  };
}

export function folderInvitationMail(to: string): Mail {
  return {
    to,
    subject: 'Tarvexbrd 폴더 초대 · Invitation to a folder',
    text:
      '프로젝트 폴더에 초대되었습니다. Tarvexbrd에서 이 주소로 로그인하면 초대를 수락할 수 있습니다.\n' +
      'You have been invited to a folder of projects. Sign in to Tarvexbrd with this address to accept.',
  };
}

export function ownershipMail(to: string, teamName: string): Mail {
  return {
    to,
    subject: `Tarvexbrd 팀 소유자 요청 · Ownership of the team "${teamName}"`,
    text:
      `"${teamName}" 팀의 소유자가 되어 달라는 요청을 받았습니다. Tarvexbrd에서 수락하거나 거절할 수 있습니다.\n` +
      `You have been asked to become the owner of the team "${teamName}". You can accept or decline in Tarvexbrd.`,
  };
}
