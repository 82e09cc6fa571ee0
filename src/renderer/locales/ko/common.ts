const common = {
  actions: {
    cancel: '취소',
    close: '닫기',
    confirm: '확인',
    retry: '다시 시도',
    clear: '지우기',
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
