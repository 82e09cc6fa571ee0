export interface MailText {
  subject: string;
  text: string;
}

export const MAIL_TEXTS = {
  confirmation: {
    subject: 'Tarvexbrd 이메일 확인 · Confirm your email address',
    // The link also signs in the program that waits for it, which may belong to somebody else.
    text:
      '이 주소로 Tarvexbrd에 가입 신청이 들어왔습니다. 직접 가입했다면 아래 링크를 열어 가입을 끝내세요. ' +
      '가입한 적이 없다면 링크를 열지 말고 이 메일을 무시하세요.\n' +
      'Somebody signed up for Tarvexbrd with this address. If it was you, open the link below to finish signing up. ' +
      'If it wasn’t you, don’t open the link and ignore this email.',
  },
  repeatedSignup: {
    subject: 'Tarvexbrd 이메일 확인 · Confirm your email address',
    text:
      '이 주소로 다른 비밀번호를 사용해 다시 가입했습니다. 아래 링크에서 비밀번호를 정하면 가입이 끝납니다.\n' +
      'Somebody signed up again with this address and another password. Open the link below to set your password and ' +
      'finish signing up.',
  },
  recovery: {
    subject: 'Tarvexbrd 비밀번호 다시 정하기 · Set a new password',
    text: '아래 링크를 열면 새 비밀번호를 정할 수 있습니다.\nOpen the link below to set a new password.',
  },
  existingSignup: {
    subject: 'Tarvexbrd 계정이 이미 있습니다 · You already have an account',
    text:
      '이 주소로 만든 계정이 이미 있습니다. 비밀번호가 기억나지 않으면 아래 링크에서 새로 정하세요.\n' +
      'There is already an account for this address. If you forgot its password, set a new one with the link below.',
  },
} satisfies Record<string, MailText>;
