const regions = {
  areas: '편집할 영역',
  areasHint: '바꿀 부분을 브러시나 다각형으로 칠하거나 개체를 클릭해 주세요. 여러 영역을 한 번에 바꿀 수 있어요.',
  area: '영역 {{number}}',
  surfaces: { wall: '벽', floor: '바닥', ceiling: '천장', window: '창문', rug: '러그', glass: '유리', object: '물건' },
  addArea: '영역 추가',
  removeArea: '삭제: {{name}}',
  chooseArea: '영역 {{number}} 선택',
  request: '요청: {{name}}',
  requestPlaceholder: '예: 밝은 오크 마루로 변경',
  reference: '참고 이미지',
  addReference: '참고 이미지 추가',
  removeReference: '참고 이미지 삭제',
  whole: '이미지 전체',
  wholePlaceholder: '예: 따뜻한 저녁 조명',
  atmosphere: {
    lighting: '시간과 조명',
    environment: '계절과 날씨',
    viewOutside: '창밖 풍경',
    extra: '추가',
    unchanged: '그대로',
  },
  atmospheres: {
    morning: '아침',
    noon: '한낮',
    evening: '저녁',
    night: '밤',
    spring: '봄',
    summer: '여름',
    autumn: '가을',
    winter: '겨울',
    rain: '비',
    garden: '정원',
    city: '도시',
    sea: '바다',
    tidy: '정리된 공간',
    plants: '식물',
  },
  picture: '편집할 이미지',
  analyze: '영역 찾기',
  analyzeAgain: '다시 찾기',
  steps: {
    scene: '이미지 분석 중',
    exterior: '외관 분석 중',
    wall: '벽 찾는 중',
    ceiling: '천장 찾는 중',
    floor: '바닥 찾는 중',
  },
  nothingFound: '찾은 영역이 없어요. 직접 선택해 주세요.',
  analysisFailed: '이미지를 분석하지 못했어요',
  analysisLimit: '오늘 분석할 수 있는 횟수를 모두 사용했어요. 영역은 직접 선택할 수 있어요.',
  run: '영역 편집',
  locked: '이 이미지는 잠겨 있거나 레이어가 가득 차서 편집할 수 없어요.',
  changeRequest: '요청 수정',
  nextArea: '계속 편집',
};

export default regions;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    regions: typeof regions;
  }
}
