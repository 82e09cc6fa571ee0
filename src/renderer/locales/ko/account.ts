const account = {
  title: '계정',
  sections: { settings: '설정', support: '문의' },
  save: '저장',
  email: '이메일',
  name: {
    label: '이름',
    hint: '함께 일하는 사람들에게 보이는 이름이에요.',
  },
  ways: {
    label: '로그인 방법',
    password: '비밀번호',
    google: 'Google',
    kakao: '카카오',
    apple: 'Apple',
    other: '기타',
  },
  password: {
    change: '비밀번호 변경',
    current: '현재 비밀번호',
    new: '새 비밀번호',
    hint: '{{count}}자 이상 입력해 주세요.',
    submit: '변경',
    changed: '비밀번호를 변경했어요.',
  },
  survey: {
    label: '가입 설문',
    hint: '가입할 때 선택한 답변이에요.',
    clear: '답변 지우기',
    clearTitle: '설문 답변을 지울까요?',
    clearMessage: '가입할 때 선택한 답변이 삭제되고, 다시 묻지 않아요.',
  },
  version: {
    label: '버전',
    downloading: '새 버전을 다운로드하고 있어요.',
    ready: '새 버전({{version}})이 준비됐어요. 다시 시작하면 쓸 수 있어요.',
  },
  legal: {
    label: '약관과 정보',
    licences: '오픈 소스 라이선스',
    licencesFailed: '라이선스 파일을 열지 못했어요.',
  },
  signOut: {
    label: '로그아웃',
    hint: '이 컴퓨터에서만 로그아웃돼요.',
    submit: '로그아웃',
  },
  deletion: {
    label: '계정 삭제',
    hint: '프로젝트와 보드까지 모두 삭제되고, 되돌릴 수 없어요.',
    open: '계정 삭제…',
    title: '계정을 삭제할까요?',
    detail: '이 계정의 프로젝트, 보드, 올린 파일이 모두 삭제돼요. 되돌릴 수 없어요.',
    confirm: '계속하려면 ‘{{phrase}}’를 입력해 주세요.',
    submit: '계정 삭제',
    done: '계정을 삭제했어요.',
  },
  prove: {
    title: '본인 확인',
    detail: '계정 보호를 위해 본인인지 확인할게요.',
    password: '비밀번호',
    submit: '확인',
    waiting: '브라우저에서 확인을 마치면 여기서 계속돼요.',
    unsupported: '이 계정은 여기에서 확인할 수 없어요. 로그아웃한 뒤 다시 로그인해 주세요.',
  },
  support: {
    ask: '문의하기',
    empty: '아직 문의가 없어요',
    emptyDetail: '궁금한 점이나 불편한 점을 알려 주세요. 답변은 이곳에서 볼 수 있어요.',
    back: '문의 목록',
    category: '문의 유형',
    categories: {
      account_access: '로그인과 계정',
      product_issue: '이용 중 문제',
      data_privacy: '데이터와 개인정보',
      partnership: '제휴',
      other: '기타',
    },
    statuses: {
      new: '접수됨',
      in_review: '확인 중',
      awaiting_user: '답변 대기',
      resolved: '해결됨',
      closed: '종료됨',
    },
    subject: '제목',
    body: '내용',
    send: '보내기',
    reply: '추가 문의',
    closed: '종료된 문의예요. 더 궁금한 점이 있으면 새로 문의해 주세요.',
    authors: { user: '나', admin: 'Tarvexbrd 고객센터' },
  },
  errors: {
    notSaved: '저장하지 못했어요. 다시 시도해 주세요.',
    nameInvalid: '이름은 120자까지, 줄바꿈 없이 쓸 수 있어요.',
    accountChanged: '그사이 로그인한 계정이 바뀌었어요. 다시 시도해 주세요.',
    signInAgain: '다시 로그인해 주세요.',
    offline: '서버에 연결하지 못했어요. 인터넷 연결을 확인해 주세요.',
    serverBusy: '서버가 응답하지 않아요. 잠시 뒤 다시 시도해 주세요.',
    notConfigured: '이 앱에는 서버가 연결되어 있지 않아요.',
    deletionOff: '지금은 계정을 삭제할 수 없어요. 문의를 남겨 주세요.',
    deletionTeamOwner: '소유한 팀이 있어요. 다른 멤버에게 팀을 넘기거나 팀을 삭제한 뒤 계정을 삭제해 주세요.',
    deletionFailed: '계정을 삭제하지 못했어요. 다시 시도해 주세요.',
    deletionUncertain: '서버가 응답하지 않았어요. 다시 누르면 같은 요청을 이어서 처리해요.',
    deletionSignOut: '계정 삭제는 접수됐지만 로그아웃하지 못했어요. 로그아웃해 주세요.',
    inquiryInvalid: '제목과 내용을 확인해 주세요.',
    inquiryClosed: '종료된 문의예요. 새로 문의해 주세요.',
    inquiryGone: '이 문의를 찾을 수 없어요.',
  },
};

export default account;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    account: typeof account;
  }
}
