const materialVisualizer = {
  intro: '벽과 바닥에 다른 자재를 원근에 맞춰 깔아 보세요. 이미지를 선택하면 시작해요.',
  notDrawn: '미리보기를 그리지 못했어요. 이미지나 자재를 다시 선택해 주세요.',
  surfaces: {
    title: '바꿀 면',
    add: '면 추가',
    remove: '삭제',
    noMaterial: '선택한 자재가 없어요',
    types: { floor: '바닥', wall: '벽', ceiling: '천장', rug: '러그', glass: '유리' },
  },
  views: { title: '화면', area: '영역', perspective: '원근', result: '미리보기' },
  hints: {
    area: '‘AI로 찾기’로 면을 찾거나, 대강 선택한 뒤 ‘가구 제외’를 눌러 주세요. 남은 곳은 지우개로 다듬을 수 있어요.',
    vanishingPoint:
      '사진의 선을 보고 추정한 원근이에요. 흰 점을 방의 모서리에, 가운데 원을 소실점에 맞추면 더 정확해져요.',
    geometry: '사진에서 측정한 원근이에요. 점을 끌어 고칠 수 있어요.',
    default: '원근을 찾지 못했어요. 점을 끌어 방의 모서리에 맞춰 주세요.',
    user: '직접 맞춘 원근이에요. Alt 키를 누르고 끌면 모서리 하나만 움직여요.',
    estimating: '사진에서 원근을 찾고 있어요',
    result: '왼쪽에서 자재와 크기를 바꾸면 바로 보여요.',
  },
  find: 'AI로 찾기',
  notFound: '이 사진에서는 그런 면을 찾지 못했어요. 직접 선택해 주세요.',
  findFailed: '면을 찾지 못했어요. 다시 시도하거나 직접 선택해 주세요.',
  exclude: '가구 제외',
  excludeFailed: '가구를 제외하지 못했어요. 지우개로 지워 주세요.',
  estimateAgain: '원근 다시 찾기',
  estimateFailed: '원근을 찾지 못했어요. 다시 시도하거나 점을 방 모서리로 끌어 맞춰 주세요.',
  cage: {
    name: '방의 원근',
    guide: '모서리의 방향',
    backTopLeft: '안쪽 벽의 왼쪽 위 모서리',
    backTopRight: '안쪽 벽의 오른쪽 위 모서리',
    backBottomRight: '안쪽 벽의 오른쪽 아래 모서리',
    backBottomLeft: '안쪽 벽의 왼쪽 아래 모서리',
    vanishingPoint: '소실점',
  },
  material: {
    title: '자재',
    choose: '자재 선택',
    asPictured: '그대로',
    asTiles: '타일 패턴',
    layout: '까는 방식',
    scale: '크기',
    widthOf: { image: '이미지 너비', pattern: '패턴 너비' },
    tileSize: '자재 한 장: {{width}} × {{height}} mm',
    rotation: '방향',
    offsetX: '가로 위치',
    offsetY: '세로 위치',
    correction: '자재는 사진의 원근에 맞춰 보정돼요. 비뚤어 보이면 ‘원근’에서 고쳐 주세요.',
  },
  previewControls: { rotateLeft90: '왼쪽으로 90° 회전', reset: '초기화' },
  light: {
    title: '사진의 빛',
    highlights: '밝은 곳',
    shadows: '그림자',
  },
  materials: {
    title: '자재 선택',
    search: '자재 검색',
    folder: '종류',
    all: '모든 자재',
    ownPicture: '내 이미지',
    loadFailed: '자재를 불러오지 못했어요. 인터넷 연결을 확인해 주세요.',
    loadMore_other: '{{count}}개 더 보기',
    emptyTitle: '찾는 자재가 없어요',
    emptyBody: '다른 검색어로 찾거나 내 이미지를 써 보세요.',
    notReadable: '이 자재를 가져오지 못했어요. 인터넷 연결을 확인해 주세요.',
  },
  output: {
    title: '결과',
    asShown: '미리보기 그대로',
    asShownDetail: 'AI 없이 원본 크기로 바로 저장해요.',
    rendered: 'AI로 마무리',
    renderedDetail: '빛과 반사를 사진에 맞게 다시 그려요.',
    size: '{{width}} × {{height}} px',
    place: '저장 방식',
    newPicture: '새 이미지',
    layer: '레이어',
    replacesLayer: '전에 저장한 레이어는 숨기고 새 레이어로 바꿔요.',
  },
  areaMissing: '{{names}}: 영역을 선택해야 결과에 들어가요.',
  save: '저장',
  render: 'AI로 마무리',
};

export default materialVisualizer;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    materialVisualizer: typeof materialVisualizer;
  }
}
