const help = {
  settings: {
    rowTitle: '사용 팁',
    restart: '다시 보기',
  },
  tips: {
    'first-project': '새 프로젝트를 만들면 사진과 자재를 모을 보드가 바로 열려요.',
    'board-tools': '왼쪽 도구로 글을 쓰고, 그리고, 이미지를 추가해 보세요.',
    'board-saving': '보드는 자동으로 저장돼요. 저장 상태는 여기에서 확인하세요.',
    folders: '폴더를 만들어 현장이나 고객별로 프로젝트를 정리해 보세요.',
    'more-boards': '프로젝트 하나에 보드를 여러 개 만들 수 있어요.',
  },
  understood: '확인',
  noMore: '팁 끄기',
};

export default help;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    help: typeof help;
  }
}
