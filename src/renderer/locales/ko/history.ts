const history = {
  title: '기록',
  search: '기록 검색',
  tool: '도구',
  allTools: '모든 도구',
  month: '기간',
  anyTime: '전체 기간',
  failed: '기록을 불러오지 못했어요.',
  offline: '오프라인이라 이 컴퓨터에 저장된 기록만 보여요.',
  empty: '아직 만든 결과가 없어요',
  emptyDetail: 'AI 도구로 만든 이미지, 영상, 3D 모델이 여기에 모여요. 팀 프로젝트의 결과는 각 AI 도구의 기록에 있어요.',
  nothingFound: '조건에 맞는 결과가 없어요',
  clearFilters: '필터 지우기',
  card: '{{name}}, {{time}}',
  select: '선택: {{name}}',
  selected_other: '{{count}}개 선택됨',
  clearSelection: '선택 해제',
  download: '다운로드',
  notSaved: '파일을 저장하지 못했어요. 인터넷 연결을 확인해 주세요.',
  remove: '기록에서 삭제',
  removeTitle_other: '결과 {{count}}개를 기록에서 삭제할까요?',
  removeMessage: '보드에 있는 이미지는 그대로 남아요.',
  removeConfirm: '삭제',
  notRemoved: '삭제하지 못했어요. 잠시 뒤 다시 시도해 주세요.',
  previous: '이전 결과',
  next: '다음 결과',
  edit: '설정 편집',
  noSettings: '이 도구의 설정은 다시 열 수 없어요.',
  share: '갤러리에 올리기',
  notPublishable: '이 도구로 만든 결과는 갤러리에 올릴 수 없어요.',
  copyPrompt: '설명 복사',
  promptCopied: '설명을 복사했어요.',
  facts: {
    prompt: '설명',
    product: '기능',
    engine: '모델',
    created: '만든 날',
    board: '보드',
  },
};

export default history;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    history: typeof history;
  }
}
