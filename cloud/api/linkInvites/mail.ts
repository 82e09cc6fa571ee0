import type { Cloud } from '../../contract.ts';

export function linkMail(to: string, name: string, link: string): Parameters<Cloud['sendMail']>[0] {
  return {
    to,
    subject: `Tarvexbrd 초대 · Invitation to "${name}"`,
    text:
      `"${name}"에 초대되었습니다. 아래 링크를 열고, 이 주소로 로그인하거나 가입하면 참여할 수 있습니다.\n` +
      `You have been invited to "${name}". Open the link, and sign in or sign up with this address to join.`,
    link,
  };
}
