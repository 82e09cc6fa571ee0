const aiTools = {
  allTools: 'AI 도구',
  viewer: {
    zoomIn: '확대',
    zoomOut: '축소',
    fullSize: '100%로 보기',
    fit: '화면에 맞추기',
    result: '결과만 보기',
    divided: '슬라이더로 비교',
    beside: '나란히 비교',
    divider: '구분선 이동',
  },
  mask: {
    area: '선택 영역',
    brush: '브러시',
    eraser: '지우개',
    polygon: '다각형',
    brushSize: '브러시 크기',
    invert: '선택 반전',
    clear: '선택 지우기',
    undo: '실행 취소',
    redo: '다시 실행',
  },
  source: {
    title: '이미지 선택',
    choose: '이미지 선택',
    change: '이미지 변경',
    remove: '이미지 제거',
    drop: '이미지를 여기에 놓으세요',
    dropDetail: '붙여넣거나 보드, 기록, 라이브러리에서 선택할 수도 있습니다.',
    places: { board: '보드', history: '기록', library: '라이브러리', file: '내 컴퓨터' },
    browse: '파일 선택',
    saving: '이미지 업로드 중',
    noBoard: '아직 보드가 없습니다',
    boardEmpty: '이 보드에 이미지가 없습니다',
    boardFailed: '보드를 열지 못했습니다.',
    historyEmpty: '아직 기록에 이미지가 없습니다',
    historyFailed: '기록을 불러오지 못했습니다.',
    libraryEmpty: '아직 라이브러리에 이미지가 없습니다',
    libraryFailed: '라이브러리를 불러오지 못했습니다.',
    more: '더 보기',
    notAPicture: '이미지 파일이 아닙니다. JPG, PNG, WebP 같은 파일을 선택해 주세요.',
    tooLarge: '이미지가 너무 큽니다. 100MB보다 작은 이미지를 선택해 주세요.',
    notUploaded: '이미지를 업로드하지 못했습니다. 인터넷 연결을 확인하고 다시 시도해 주세요.',
    missing: '이미지를 불러오지 못했습니다. 다른 이미지를 선택해 주세요.',
  },
  destination: {
    label: '결과를 추가할 곳',
    historyOnly: '기록에만 저장',
    readOnly: '보기만 할 수 있는 보드입니다. 다른 보드를 선택해 주세요.',
    failed: '보드를 열지 못했습니다. 결과는 기록에 저장됩니다.',
  },
  quality: { engine: '모델', size: '크기' },
  result: {
    save: '다운로드',
    copy: '이미지 복사',
    showOnBoard: '보드에서 보기',
    continueWith: '이어서 작업',
    menu: '이 결과의 옵션',
    back: '설정으로 돌아가기',
    again: '다시 시도',
    cancel: '취소',
    settings: '설정 편집',
    gone: '삭제된 이미지입니다.',
    notRestored: '이 결과의 설정이 저장되어 있지 않습니다.',
  },
  history: { title: '기록', show: '기록 보기', hide: '기록 숨기기' },
  openPage: '전체 화면으로 열기',
};

export default aiTools;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    aiTools: typeof aiTools;
  }
}
