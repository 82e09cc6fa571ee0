const textToImage = {
  title: '이미지 만들기',
  placeholder: '만들고 싶은 장면을 적어 보세요',
  prompt: '장면 설명',
  generate: '만들기',
  model: '모델',
  aspect: '비율',
  reference: '참고 이미지 {{name}}',
  referencePrompt: '이 이미지에서 참고할 점',
  referencePromptHint: '예: 황동 다리와 둥근 갓',
  removeReference: '참고 이미지에서 빼기',
  addSelected: '선택한 이미지 참고하기',
  history: '만든 이미지',
  openPage: '크게 열기',
  putOnBoard: '보드에 놓기',
  reuse: '설명 다시 쓰기',
  removeEntry: '기록에서 지우기',
  entryMenu: '{{name}} 메뉴',
  noPrompt: '이 기록에는 설명이 남아 있지 않아요.',
  notRemoved: '지우지 못했어요. 잠시 뒤 다시 시도해 주세요.',
  filter: '도구로 거르기',
  allTools: '모든 도구',
  more: '더 보기',
  historyFailed: '만든 이미지를 불러오지 못했어요.',
  historyEmpty: '아직 만든 이미지가 없어요',
  historyEmptyDetail: 'AI로 만든 이미지가 여기에 모여요.',
  board: '결과를 놓을 보드',
  noBoard: '보드를 골라 주세요',
  showOnBoard: '보드에서 보기',
  canvasEmpty: '장면을 적고 만들기를 누르세요',
  canvasEmptyDetail: '결과는 고른 보드에도 바로 놓여요.',
};

export default textToImage;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    textToImage: typeof textToImage;
  }
}
