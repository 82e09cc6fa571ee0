const auth = {
  or: '또는',
  invited: '초대받은 이메일로 로그인하거나 가입하면 초대가 열려요.',
  email: '이메일',
  password: '비밀번호',
  back: '로그인으로 돌아가기',
  sendAgain: '메일 다시 보내기',
  sentAgain: '다시 보냈어요. 스팸함도 확인해 주세요.',
  signIn: {
    title: '로그인',
    submit: '로그인',
    forgot: '비밀번호를 잊었어요',
    toSignUp: '처음이신가요?',
    toSignUpAction: '계정 만들기',
  },
  signUp: {
    title: '계정 만들기',
    submit: '계정 만들기',
    passwordHint: '{{count}}자 이상 입력해 주세요.',
    agreement: '계정을 만들면 약관에 동의한 것으로 간주돼요.',
    toSignIn: '이미 계정이 있나요?',
    toSignInAction: '로그인',
  },
  social: {
    google: 'Google로 계속하기',
    kakao: '카카오로 계속하기',
    apple: 'Apple로 계속하기',
    waiting: '브라우저에서 로그인을 마치면 이 화면으로 돌아와요.',
  },
  providers: { google: 'Google', kakao: '카카오', apple: 'Apple', any: '소셜' },
  emailSent: {
    title: '이메일을 확인해 주세요',
    body: '{{email}} 주소로 확인 메일을 보냈어요. 메일의 링크를 누르면 여기에서 자동으로 로그인돼요.',
  },
  localOutbox: {
    body: '이 컴퓨터의 로컬 서버를 쓰고 있어서 메일이 실제로 발송되지 않아요.',
    open: '보낸 메일 열기',
  },
  forgot: {
    title: '비밀번호 재설정',
    body: '가입한 이메일로 링크를 보내 드릴게요.',
    submit: '링크 보내기',
  },
  recoverySent: {
    title: '이메일을 확인해 주세요',
    body: '{{email}} 주소로 가입한 계정이 있으면 링크를 보내 드려요. 링크를 누르면 새 비밀번호를 설정할 수 있어요.',
  },
  recovery: {
    title: '새 비밀번호 설정',
    newPassword: '새 비밀번호',
    code: '인증 앱의 6자리 코드',
    submit: '비밀번호 변경',
    cancel: '취소',
  },
  recoveryComplete: {
    title: '비밀번호를 변경했어요',
    body: '새 비밀번호로 로그인해 주세요.',
  },
  again: {
    title: '다시 로그인해 주세요',
    kept: '로그인이 만료됐어요. 하던 작업은 그대로 있으니 로그인하면 이어서 할 수 있어요.',
    expired: '로그인이 만료됐어요. 다시 로그인해 주세요.',
    offline:
      '서버에 연결하지 못해 로그인 상태를 확인할 수 없었어요. 다시 로그인하거나, 연결된 뒤 앱을 다시 시작해 주세요.',
    otherAccount: '다른 계정으로 로그인',
    leaveMessage: '아직 저장되지 않은 작업은 사라질 수 있어요. 그래도 나갈까요?',
    leave: '나가기',
  },
  errors: {
    accountChanged: '그사이 로그인한 계정이 바뀌었어요. 다시 시도해 주세요.',
    browserMissing: '브라우저를 열지 못했어요. 이 컴퓨터의 기본 브라우저를 확인해 주세요.',
    currentPassword: '현재 비밀번호가 맞지 않아요.',
    inputInvalid: '입력한 내용을 확인해 주세요.',
    linkBroken: '이 링크로는 로그인할 수 없었어요. 새 링크를 받아 주세요.',
    linkForeign: '이 앱에서 시작한 로그인이 아니에요. 여기에서 다시 로그인해 주세요.',
    mainWindowOnly: '메인 창에서 로그인해 주세요.',
    needsSecondFactor: '인증 앱을 쓰는 계정이에요. 로그아웃한 뒤 ‘비밀번호를 잊었어요’에서 바꿔 주세요.',
    notOffered: '지금은 이 방법으로 로그인할 수 없어요. 다른 방법을 선택해 주세요.',
    passwordWeak: '너무 쉬운 비밀번호예요. 더 길거나 추측하기 어려운 비밀번호를 입력해 주세요.',
    pause_other: '잘못된 비밀번호가 여러 번 입력됐어요. {{count}}초 뒤에 다시 시도해 주세요.',
    signInAgain: '다시 로그인해 주세요.',
    failed: '요청을 마치지 못했어요. 잠시 뒤 다시 시도해 주세요.',
    oauthProviderFailed: '{{provider}} 로그인을 마치지 못했어요. 다시 시도해 주세요.',
    oauthCancelled: '브라우저에서 로그인이 취소됐어요.',
    credentials: '이메일 또는 비밀번호가 맞지 않아요.',
    unconfirmed: '이메일 확인이 아직 끝나지 않았어요. 받은 메일의 링크를 눌러 주세요.',
    rateLimited: '시도가 너무 많았어요. 잠시 뒤 다시 시도해 주세요.',
    offline: '서버에 연결하지 못했어요. 인터넷 연결을 확인해 주세요.',
    banned: '사용이 중지된 계정이에요. 고객센터로 문의해 주세요.',
    busy: '다른 로그인이 진행 중이에요. 잠시 뒤 다시 시도해 주세요.',
    emailInvalid: '이메일 주소를 확인해 주세요.',
    emailTaken: '이미 가입한 이메일이에요. 로그인하거나 비밀번호를 재설정해 주세요.',
    passwordTooShort: '비밀번호는 {{count}}자 이상이어야 해요.',
    samePassword: '현재 비밀번호와 다른 비밀번호를 입력해 주세요.',
    linkExpired: '링크가 만료됐거나 이미 사용됐어요. 새 링크를 받아 주세요.',
    recoveryEnded: '비밀번호 재설정 시간이 지났어요. 링크를 다시 받아 주세요.',
    recoveryBusy: '비밀번호 재설정이 진행 중이에요. 먼저 완료하거나 취소해 주세요.',
    signOutFirst: '다른 계정으로 로그인되어 있어요. 로그아웃한 뒤 다시 시도해 주세요.',
    accountMismatch: '다른 계정으로 로그인했어요. 지금 계정으로 다시 확인해 주세요.',
    codeRequired: '인증 앱의 6자리 코드를 입력해 주세요.',
    codeInvalid: '코드가 맞지 않아요. 최신 코드를 입력해 주세요.',
    codeUnavailable: '인증 코드를 확인할 수 없어요. 고객센터로 문의해 주세요.',
    passwordNotChanged: '비밀번호를 변경하지 못했어요. 다시 시도해 주세요.',
  },
};

export default auth;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    auth: typeof auth;
  }
}
