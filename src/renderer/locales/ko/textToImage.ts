const textToImage = {
  title: '이미지 만들기',
  placeholder: '만들고 싶은 장면을 설명해 주세요',
  prompt: '장면 설명',
  generate: '만들기',
  model: '모델',
  size: '크기',
  quality: '품질',
  qualities: { low: '낮음', medium: '보통', high: '높음', xhigh: '매우 높음', max: '최고' },
  transparent: '투명 배경',
  references: '참고 이미지',
  addReference: '참고 이미지 추가',
  presets: '프리셋으로 시작하기',
  aspect: '비율',
  reference: '참고 이미지 {{name}}',
  referencePrompt: '이 이미지에서 참고할 내용',
  referencePromptHint: '예: 황동 다리와 둥근 갓',
  removeReference: '참고 이미지 제거',
  addSelected: '선택한 이미지 사용',
  mostReferences_other: '참고 이미지는 {{count}}장까지',
  history: '만든 이미지',
  teamHistory: '팀이 만든 이미지',
  openPage: '크게 열기',
  putOnBoard: '보드에 놓기',
  reuse: '설명 다시 사용',
  removeEntry: '기록에서 삭제',
  entryMenu: '{{name}} 메뉴',
  noPrompt: '저장된 설명이 없어요.',
  notRemoved: '삭제하지 못했어요. 잠시 뒤 다시 시도해 주세요.',
  filter: '도구별 필터',
  allTools: '모든 도구',
  more: '더 보기',
  historyFailed: '만든 이미지를 불러오지 못했어요.',
  historyEmpty: '아직 만든 이미지가 없어요',
  historyEmptyDetail: 'AI로 만든 이미지가 여기에 모여요.',
  historyEmptyOfTool: '이 도구로 만든 이미지가 여기에 모여요.',
  canvasEmpty: '장면을 설명하고 ‘만들기’를 눌러 주세요',
  canvasEmptyDetail: '결과는 선택한 보드에도 추가돼요.',
};

export default textToImage;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    textToImage: typeof textToImage;
  }
}
