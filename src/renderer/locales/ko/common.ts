const common = {
  actions: {
    cancel: '취소',
    close: '닫기',
    confirm: '확인',
    retry: '다시 시도',
    clear: '지우기',
  },
  pages: {
    home: '홈',
    account: '계정 설정',
    backHome: '홈으로',
    unknown: '찾는 화면이 없어요.',
  },
  broken: {
    title: '화면에 문제가 생겼어요',
    detail: '다른 작업은 그대로예요. 이 화면만 다시 열어 볼 수 있어요.',
  },
  topBar: {
    goHome: '홈으로',
    tabs: '열린 보드',
    closeTab: '{{title}} 닫기',
    account: '계정',
  },
  search: {
    label: '찾기',
    pages: '화면',
    nothing: '찾는 것이 없어요.',
  },
  account: {
    theme: '화면 밝기',
    themes: { system: '시스템과 같게', dark: '어둡게', light: '밝게' },
    language: '언어',
    systemLanguage: '시스템과 같게',
    licences: '오픈 소스 라이선스',
    licencesFailed: '라이선스 파일을 열지 못했어요.',
    signOut: '로그아웃',
    signOutFailed: '아직 로그아웃하지 못했어요.',
    sharedProjects: { members: '다른 사람이 함께 쓰고 있어요.' },
  },
  closing: '저장하고 닫는 중이에요…',
  session: {
    unavailable: '로그인 상태를 확인하지 못했어요.',
  },
  update: {
    ready: '새 버전 {{version}}을 받았어요',
    readyDetail: '다시 시작하면 바로 쓸 수 있고, 그러지 않으면 종료할 때 설치돼요.',
    restart: '다시 시작',
    busy: '아직 저장 중인 작업이 있어요. 끝난 뒤 다시 시도하거나, 종료할 때 설치돼요.',
    unavailable: '지금은 다시 시작할 수 없어요. 종료할 때 설치돼요.',
  },
  window: {
    noBridge: '이 화면은 Tarvexbrd 프로그램 안에서 열려요.',
    unknown: '이 창은 아직 열 수 없어요.',
  },
  emptyHome: {
    title: '작업실을 준비하고 있어요',
    detail: '프로젝트와 보드는 이곳에 놓일 거예요.',
  },
  fields: {
    showPassword: '비밀번호 보기',
    hidePassword: '비밀번호 숨기기',
  },
  list: {
    loading: '불러오는 중',
    failed: '목록을 불러오지 못했어요.',
  },
};

export default common;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    common: typeof common;
  }
}
