const layers = {
  title: '레이어',
  action: '레이어',
  empty: '레이어가 없어요',
  emptyDetail: 'AI로 편집한 결과가 원본 위에 레이어로 쌓여요.',
  choose: '이미지를 하나 선택해 주세요',
  layer: '레이어 {{number}}',
  original: '원본',
  show: '레이어 표시',
  hide: '레이어 숨기기',
  up: '앞으로 가져오기',
  down: '뒤로 보내기',
  rename: '이름 바꾸기',
  remove: '레이어 삭제',
  opacity: '불투명도',
  brightness: '밝기',
  contrast: '대비',
  temperature: '색온도',
  saveFile: '파일로 저장',
  newPicture: '새 이미지로 추가',
  keepAsLayer: '이미지 위에 레이어로 추가',
  running: '레이어를 만드는 중',
  notSaved: '레이어 변경 사항을 저장하지 못했어요.',
  unreachable: '레이어의 이미지를 불러올 수 없어요. 인터넷 연결을 확인하고 다시 시도해 주세요.',
  notPlaced: '결과를 레이어로 추가하지 못했어요. 결과는 AI 생성 > 만든 이미지에 있어요.',
  pictureGone: '편집이 끝나기 전에 이미지가 삭제되거나 옮겨졌어요. 결과는 AI 생성 > 만든 이미지에 있어요.',
  pictureChanged:
    '편집이 끝나기 전에 이미지를 자르거나 바꿔서 레이어를 추가하지 않았어요. 결과는 AI 생성 > 만든 이미지에 있어요.',
  full: '이 이미지에는 레이어를 더 추가할 수 없어요. 결과는 AI 생성 > 만든 이미지에 있어요.',
  nothingChanged: '결과에 바뀐 부분이 없어 레이어를 추가하지 않았어요. 결과는 AI 생성 > 만든 이미지에 있어요.',
  failed: '레이어를 만들지 못했어요',
};

export default layers;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    layers: typeof layers;
  }
}
